import { randomUUID } from 'node:crypto'
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isImageType, MAX_ATTACHMENTS, MAX_INLINE_BYTES, mediaKind, sniffMediaType } from '../../shared/media-rules.js'
import { messageOf } from '../../shared/message-of.js'
import type { ChatAttachment } from '../../shared/prompts.js'
import type { PromptBlock } from '../../shared/sessions.js'

/** Some file systems allow 255 bytes, and a Korean letter has three. */
const LONGEST_NAME = 60
/** The formats that every model reads. */
const MODEL_FORMATS: readonly (string | null)[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

export interface AttachmentOptions {
  supportsImagePrompt: boolean
  /** Where pasted pictures are saved. */
  folder: string
  /** Converts a picture of another format; null when it can't be read. */
  convert(picture: Buffer): Promise<Buffer | null>
}

export interface SentAttachments {
  blocks: PromptBlock[]
  /** The files of the pictures among them: a picture in the prompt has no name and no path. */
  pictures: string[]
  /** Why the others can't be sent, as sentences for the user. */
  refusals: string[]
}

const resourceLink = (path: string, name: unknown): PromptBlock => ({
  type: 'resource_link',
  uri: pathToFileURL(path).href,
  name: typeof name === 'string' && name ? name : basename(path),
})

/** Saves a pasted picture, so that the agent can also upload it or work with it. */
async function saveAttachment(folder: string, bytes: Buffer, name: string) {
  const safeName = basename(name.replaceAll('\\', '/')).replace(/[^\w. \-가-힣]/g, '_') || 'attachment'
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, `${Date.now()}-${randomUUID()}-${safeName.slice(-LONGEST_NAME)}`)
  await writeFile(path, bytes, { mode: 0o600 })
  return path
}

/** Converts the user's attachments to prompt blocks. */
export async function buildAttachmentBlocks(
  attachments: unknown,
  { supportsImagePrompt, folder, convert }: AttachmentOptions,
): Promise<SentAttachments> {
  const given = Array.isArray(attachments) ? (attachments as ChatAttachment[]) : []
  const sent: SentAttachments = { blocks: [], pictures: [], refusals: [] }
  const refuse = (sentence: string) => {
    if (!sent.refusals.includes(sentence)) sent.refusals.push(sentence)
  }

  /** Returns a picture as a part of the prompt; null when it can only be sent as a file. */
  async function imageBlock(bytes: Buffer): Promise<PromptBlock | null> {
    if (!supportsImagePrompt || bytes.length > MAX_INLINE_BYTES) return null
    const isReadable = MODEL_FORMATS.includes(sniffMediaType(bytes))
    const picture = isReadable ? bytes : await convert(bytes)
    if (!picture || picture.length > MAX_INLINE_BYTES) return null
    return { type: 'image', data: picture.toString('base64'), mimeType: sniffMediaType(picture)! }
  }

  async function add(attachment: ChatAttachment) {
    const { name } = attachment
    if (attachment.kind === 'data') {
      const bytes = Buffer.from(attachment.data, 'base64')
      if (!isImageType(sniffMediaType(bytes))) return refuse('붙여넣은 것은 그림이 아니에요.')
      const path = await saveAttachment(folder, bytes, name || 'pasted.png')
      sent.blocks.push((await imageBlock(bytes)) ?? resourceLink(path, name))
      sent.pictures.push(path)
      return
    }
    const { path } = attachment
    const file = isAbsolute(path) ? await stat(path).catch(() => null) : null
    if (!file) return refuse(`첨부한 '${name || basename(path)}' 파일을 찾지 못했어요.`)
    const mayBePicture = mediaKind(path) === 'image'
    const bytes = mayBePicture && file.size <= MAX_INLINE_BYTES ? await readFile(path) : null
    const isPicture = bytes ? isImageType(sniffMediaType(bytes)) : mayBePicture
    sent.blocks.push((bytes && isPicture && (await imageBlock(bytes))) || resourceLink(path, name))
    if (isPicture) sent.pictures.push(path)
  }

  for (const attachment of given.slice(0, MAX_ATTACHMENTS)) {
    try {
      await add(attachment)
    } catch (error) {
      console.warn('[attachment] 첨부를 싣지 못했어요:', messageOf(error))
      refuse(`첨부한 '${attachment.name}' 파일을 읽지 못했어요.`)
    }
  }
  if (given.length > MAX_ATTACHMENTS) refuse(`첨부는 한 번에 ${MAX_ATTACHMENTS}개까지 보낼 수 있어요.`)
  return sent
}
