import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isImageType, MAX_ATTACHMENTS, MAX_INLINE_BYTES, mediaKind, sniffMediaType } from '../../shared/media-rules.js'
import { messageOf } from '../../shared/message-of.js'
import type { ChatAttachment } from '../../shared/prompts.js'
import type { PromptBlock } from '../../shared/sessions.js'

/** Some file systems allow 255 bytes, and a Korean letter has three. */
const LONGEST_NAME = 60

const resourceLink = (path: string, name: unknown): PromptBlock => ({
  type: 'resource_link',
  uri: pathToFileURL(path).href,
  name: typeof name === 'string' && name ? name : basename(path),
})

/** A picture as part of the prompt; null when the bytes are no picture. */
function imageBlock(bytes: Buffer): PromptBlock | null {
  const mimeType = sniffMediaType(bytes)
  return mimeType && isImageType(mimeType) ? { type: 'image', data: bytes.toString('base64'), mimeType } : null
}

/** Saves a pasted picture as a file, for agents that accept pictures only as files. */
async function saveAttachment(folder: string, bytes: Buffer, name: string) {
  const safeName = basename(name.replaceAll('\\', '/')).replace(/[^\w. \-가-힣]/g, '_') || 'attachment'
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, `${Date.now()}-${randomUUID()}-${safeName.slice(-LONGEST_NAME)}`)
  await writeFile(path, bytes, { mode: 0o600 })
  return path
}

/** Converts the user's attachments to prompt blocks. `dropped` names those that can't be sent. */
export async function buildAttachmentBlocks(
  attachments: unknown,
  { supportsImagePrompt, folder }: { supportsImagePrompt: boolean; folder: string },
): Promise<{ blocks: PromptBlock[]; dropped: string[] }> {
  const given = Array.isArray(attachments) ? (attachments as ChatAttachment[]) : []

  async function blockOf(attachment: ChatAttachment): Promise<PromptBlock> {
    if (attachment.kind === 'data') {
      const bytes = Buffer.from(attachment.data, 'base64')
      const image = imageBlock(bytes)
      if (!image) throw new Error('그림이 아닌 붙여넣기예요.')
      if (supportsImagePrompt && bytes.length <= MAX_INLINE_BYTES) return image
      return resourceLink(await saveAttachment(folder, bytes, attachment.name || 'pasted.png'), attachment.name)
    }
    const { path, name } = attachment
    if (typeof path !== 'string' || !isAbsolute(path)) throw new Error('경로가 올바르지 않아요.')
    await access(path, constants.F_OK)
    const canInline = supportsImagePrompt && mediaKind(path) === 'image' && (await stat(path)).size <= MAX_INLINE_BYTES
    return (canInline && imageBlock(await readFile(path))) || resourceLink(path, name)
  }

  const blocks: PromptBlock[] = []
  const dropped = given.slice(MAX_ATTACHMENTS).map(({ name }) => name)
  for (const attachment of given.slice(0, MAX_ATTACHMENTS)) {
    try {
      blocks.push(await blockOf(attachment))
    } catch (error) {
      console.warn('[attachment] 첨부를 싣지 못했어요:', messageOf(error))
      dropped.push(attachment.name)
    }
  }
  return { blocks, dropped }
}
