import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { decodeText } from '../../base/decode-text.js'
import { isLongPage } from '../../base/drawing-page.js'
import {
  isImageType,
  MAX_ATTACHMENTS,
  MAX_IMAGE_BYTES,
  MAX_INLINE_BYTES,
  mediaKind,
  sniffMediaType,
} from '../../shared/media-rules.js'
import { messageOf } from '../../shared/message-of.js'
import { pictureSize } from '../../shared/picture-size.js'
import type { ChatAttachment } from '../../shared/prompts.js'
import type { ImageContent, PromptBlock } from '../../shared/sessions.js'

/** Some file systems allow 255 bytes, and a Korean letter has three. */
const LONGEST_NAME = 60
/** A larger picture is converted: each later request carries it again. */
const LARGEST_UNCHANGED = 500_000
/** Services refuse a conversation with many pictures when one of them has a longer side. */
const LONGEST_SIDE = 2_000
/** Some models take no others, and refuse every later request of the conversation, too. */
const UNCHANGED_FORMATS: readonly (string | null)[] = ['image/png', 'image/jpeg']

export interface AttachmentOptions {
  supportsImagePrompt: boolean
  /** Where pasted pictures, and copies that the agent can read better, are saved. */
  folder: string
  /** Converts a picture for the model, a long one in several pieces; none when it can't be read. */
  convert(picture: Buffer): Promise<Buffer[]>
}

interface SentAttachment {
  blocks: PromptBlock[]
  /** Its file, if it is a picture. */
  picture?: string
}

export interface SentAttachments {
  blocks: PromptBlock[]
  /** The files of the pictures among them: a picture in the prompt has no name and no path. */
  pictures: string[]
  /** Why the others can't be sent, as sentences for the user. */
  refusals: string[]
}

/**
 * OpenCode puts a linked file into each of its requests, and stands still for minutes if it is large. So one is only
 * named: the agent reads what it needs.
 */
function fileBlock(path: string, name: string, size: number): PromptBlock {
  const uri = pathToFileURL(path).href
  if (size <= MAX_INLINE_BYTES) return { type: 'resource_link', uri, name }
  return {
    type: 'text',
    text: `[@${name}](${uri}) (큰 파일이니 통째로 열지 말고 명령으로 필요한 부분만 꺼내 읽으세요.)`,
  }
}

const imageBlock = (picture: Buffer, path: string): ImageContent => ({
  type: 'image',
  data: picture.toString('base64'),
  mimeType: sniffMediaType(picture)!,
  path,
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
  const refusals = new Set<string>()
  const refuse = (sentence: string): SentAttachment => {
    refusals.add(sentence)
    return { blocks: [] }
  }

  /** Returns a picture as parts of the prompt; none when it can only be sent as a file. */
  async function pictureBlocks(picture: Buffer, path: string, name: string): Promise<PromptBlock[]> {
    if (!supportsImagePrompt) return []
    const size = pictureSize(picture) ?? [0, 0]
    const isSmall = picture.length <= LARGEST_UNCHANGED && Math.max(...size) <= LONGEST_SIDE && !isLongPage(...size)
    // The note of a camera may say that the picture lies on its side.
    const isPlain = UNCHANGED_FORMATS.includes(sniffMediaType(picture)) && !picture.includes('Exif\0')
    if (isSmall && isPlain) return [imageBlock(picture, path)]
    const blocks: PromptBlock[] = []
    for (const piece of await convert(picture))
      blocks.push(imageBlock(piece, await saveAttachment(folder, piece, 'preview.jpg')))
    if (blocks.length > 1) {
      const text = `[다음 그림 ${blocks.length}장은 '${name}' 그림 하나를 위에서 아래로 나눈 것이에요. 이어지는 곳은 조금 겹쳐요.]`
      blocks.unshift({ type: 'text', text })
    }
    return blocks
  }

  /** Returns a text that isn't in UTF-8 as a copy that is: agents would read it without its Korean. */
  async function textBlocks(bytes: Buffer, path: string, name: string): Promise<PromptBlock[]> {
    const text = isUtf8(bytes) ? null : decodeText(bytes)
    // Some PDFs are nearly all text.
    if (text === null || text.includes('\0') || text.startsWith('%PDF')) return []
    const copy = Buffer.from(text)
    const note = `['${name}' 파일은 UTF-8로 바꾼 사본이에요. 원본: ${path}]`
    return [{ type: 'text', text: note }, fileBlock(await saveAttachment(folder, copy, name), name, copy.length)]
  }

  async function read(attachment: ChatAttachment): Promise<SentAttachment> {
    const pasted = attachment.kind === 'data' ? Buffer.from(attachment.data, 'base64') : null
    if (pasted && !isImageType(sniffMediaType(pasted))) return refuse('붙여넣은 것은 그림이 아니에요.')
    const path =
      attachment.kind === 'path'
        ? attachment.path
        : await saveAttachment(folder, pasted!, attachment.name || 'pasted.png')
    const name = attachment.name || basename(path)
    const file = isAbsolute(path) ? await stat(path).catch(() => null) : null
    if (!file) return refuse(`첨부한 '${name}' 파일을 찾지 못했어요.`)

    const bytes = pasted ?? (file.isFile() && file.size <= MAX_IMAGE_BYTES ? await readFile(path) : null)
    const isPicture = pasted || (mediaKind(path) === 'image' && (!bytes || isImageType(sniffMediaType(bytes))))
    const blocks = bytes ? await (isPicture ? pictureBlocks : textBlocks)(bytes, path, name) : []
    return {
      blocks: blocks.length > 0 ? blocks : [fileBlock(path, name, file.size)],
      ...(isPicture && { picture: path }),
    }
  }

  const results = await Promise.all(
    given.slice(0, MAX_ATTACHMENTS).map((attachment) =>
      read(attachment).catch((error) => {
        console.warn('[attachment] 첨부를 싣지 못했어요:', messageOf(error))
        return refuse(`첨부한 '${attachment.name}' 파일을 읽지 못했어요.`)
      }),
    ),
  )
  if (given.length > MAX_ATTACHMENTS) refuse(`첨부는 한 번에 ${MAX_ATTACHMENTS}개까지 보낼 수 있어요.`)
  return {
    blocks: results.flatMap(({ blocks }) => blocks),
    pictures: results.flatMap(({ picture }) => picture ?? []),
    refusals: [...refusals],
  }
}
