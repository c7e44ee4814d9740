import { newLongId } from '../../shared/http.js'
import type { Kept } from './kept.js'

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
export function createAssets(kept: Kept, changed: () => void) {
  const uploads = new Map<string, Upload>()
  for (const upload of kept.read<Omit<Upload, 'content'>[]>('assets', [])) {
    const content = Buffer.from(kept.read(`asset-${upload.id}`, ''), 'base64')
    uploads.set(upload.id, { ...upload, content })
  }
  const list = () => [...uploads.values()].filter(({ isRegistered }) => isRegistered)

  function announce(file: Pick<Upload, 'folder' | 'name' | 'type' | 'size'>): Upload {
    const upload = { ...file, id: newLongId(), content: null, isRegistered: false }
    uploads.set(upload.id, upload)
    return upload
  }

  /** Adds a file to the library once all of it has arrived. */
  function register(id: string): Upload | null {
    const upload = uploads.get(id)
    if (!upload?.content || upload.content.length !== upload.size) return null
    upload.isRegistered = true
    kept.write(`asset-${id}`, upload.content.toString('base64'))
    kept.write(
      'assets',
      list().map(({ content, ...entry }) => entry),
    )
    changed()
    return upload
  }

  return {
    announce,
    upload: (id: string) => uploads.get(id),
    register,
    /** Adds a file that the shop itself has made. */
    add(file: Pick<Upload, 'folder' | 'name' | 'type'>, content: Buffer) {
      const upload = announce({ ...file, size: content.length })
      upload.content = content
      register(upload.id)
    },
    list,
  }
}
