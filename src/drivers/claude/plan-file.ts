import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { isAbsolute } from 'node:path'

const MAX_PLAN_CHARS = 64 * 1024
/** The maximum size in UTF-8 of that many characters, plus one character to detect a longer text. */
const MAX_PLAN_BYTES = (MAX_PLAN_CHARS + 1) * 3

/** Claude Code writes its plans to Markdown files in a folder of that name. */
const isPlanFile = (path: unknown): path is string =>
  typeof path === 'string' && isAbsolute(path) && /[\\/]plans[\\/][^\\/]+\.md$/.test(path)

const clipPlan = (text: string) => (text.length > MAX_PLAN_CHARS ? `${text.slice(0, MAX_PLAN_CHARS)}\n\n…` : text)

/** The path comes from the model, so only plan files are read, and no more than is shown. */
async function readPlanFile(path: unknown): Promise<string> {
  if (!isPlanFile(path)) return ''
  // Non-blocking: opening a pipe of that name would never return.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(() => null)
  try {
    if (!file || !(await file.stat()).isFile()) return ''
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_PLAN_BYTES), 0, MAX_PLAN_BYTES, 0)
    return clipPlan(buffer.toString('utf8', 0, bytesRead))
  } catch {
    // The card is shown without a text.
    return ''
  } finally {
    await file?.close()
  }
}

type Fields = Readonly<Record<string, unknown>>

/** Stores the plan that Claude wrote last. Its request for approval doesn't repeat the text. */
export function createPlanMemory() {
  let last: { path: string; text: string } | null = null

  return {
    /** Records a tool call that writes a plan file. */
    noteWrite(name: string, { file_path: path, content }: Fields) {
      if (!['Write', 'Edit', 'MultiEdit'].includes(name) || !isPlanFile(path)) return
      // An edit contains only a part. The file is complete when approval is requested.
      last = { path, text: name === 'Write' && typeof content === 'string' ? content : '' }
    },

    /** Returns the text of a plan that waits for approval. */
    async planOf(input: Fields): Promise<string> {
      if (typeof input.plan === 'string' && input.plan) return input.plan
      // The file may still contain an older plan: one answer can both write a plan and request its approval.
      if (last?.text) return clipPlan(last.text)
      return (await readPlanFile(input.planFilePath)) || (await readPlanFile(last?.path))
    },
  }
}
