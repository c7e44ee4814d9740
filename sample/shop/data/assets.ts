import { newLongId } from '../../shared/http.js'

export interface Upload {
  id: string
  folder: string
  name: string
  type: string
  /** As it was announced. */
  size: number
  /** Null until the file has arrived. */
  content: Buffer | null
  isRegistered: boolean
}

/** A shop's library of pictures and videos. A file is announced, uploaded, and then registered. */
export function createAssets() {
  const uploads = new Map<string, Upload>()
  return {
    announce(file: Pick<Upload, 'folder' | 'name' | 'type' | 'size'>): Upload {
      const upload = { ...file, id: newLongId(), content: null, isRegistered: false }
      uploads.set(upload.id, upload)
      return upload
    },
    upload: (id: string) => uploads.get(id),
    list: () => [...uploads.values()].filter(({ isRegistered }) => isRegistered),
  }
}
