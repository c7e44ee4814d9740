/*
 * Brings local files and https downloads into a project's assets and returns a text with one line
 * for each. A source is first written to a temporary folder in the project, its leading bytes are
 * checked for references to other files, and only then does it move into the assets and get
 * probed. Sources are handled one after another, and a source that fails ends the run, while the
 * files imported before it stay.
 */
import { createWriteStream } from 'node:fs'
import { copyFile, mkdir, open, stat } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { childProcesses } from '../../base/child-processes.js'
import { renameFile } from '../../base/rename-file.js'
import { McpInputError } from '../../tools/server/tool-results.js'
import { refersToOtherFiles } from './containment.js'
import type { ReadyEngine } from './engine.js'
import { safeName, uniquePath } from './file-names.js'
import { describeProbe, probe } from './probe.js'

const MAX_IMPORT_BYTES = 500 * 1024 * 1024
const HEAD_BYTES = 4096
const ID3_HEADER_BYTES = 10

interface Transfer {
  fetchImpl: typeof fetch
  signal: AbortSignal
}

/** The size that a server announces is not relied on. */
async function downloadCapped(url: string, path: string, { fetchImpl, signal }: Transfer) {
  const { ok, status, body } = await fetchImpl(url, { signal })
  if (!ok || !body) {
    // The unread body of an error response is cancelled to release its connection.
    await body?.cancel()
    throw new Error(`가져오기 실패: HTTP ${status}`)
  }
  async function* capped(chunks: AsyncIterable<Uint8Array>) {
    let bytes = 0
    for await (const chunk of chunks) {
      bytes += chunk.length
      // Checked before the chunk is passed on, so the chunk that crosses the limit is not written.
      // The error also makes the pipeline close the file.
      if (bytes > MAX_IMPORT_BYTES) throw new Error('파일이 500MB 를 넘어요.')
      yield chunk
    }
  }
  await pipeline(capped(body), createWriteStream(path), { signal })
}

/** Writes a source to `path` and returns its suggested name. */
async function fetchSource(source: string, path: string, transfer: Transfer) {
  if (/^https:\/\//i.test(source)) {
    // Only the path gives the name, so a query is left out: `/a/clip.mp4?x=1` becomes `clip.mp4`.
    const { pathname } = new URL(source)
    await downloadCapped(source, path, transfer)
    return safeName(pathname)
  }
  if (!isAbsolute(source)) throw new McpInputError(`로컬 절대 경로나 https 주소만 받아요: ${source}`)
  const facts = await stat(source).catch(() => null)
  if (!facts?.isFile()) throw new McpInputError(`파일이 없어요: ${source}`)
  if (facts.size > MAX_IMPORT_BYTES) throw new McpInputError(`파일이 500MB 를 넘어요: ${source}`)
  await copyFile(source, path)
  return safeName(source)
}

/** The first bytes by which the engine detects a file's format: it skips an ID3 tag, whatever follows. */
async function headOf(path: string) {
  const handle = await open(path)
  async function readAt(position: number) {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, position)
    // Cut to the bytes really read, as the rest of the buffer is zeros. An empty file gives an
    // empty head.
    return buffer.subarray(0, bytesRead)
  }
  try {
    const head = await readAt(0)
    // Fewer than 10 bytes cannot hold a whole tag header, so such a file is judged as it is.
    if (head.length < ID3_HEADER_BYTES || head.toString('latin1', 0, 3) !== 'ID3') return head
    // The size is stored in four bytes of seven bits each. The bytes 0, 0, 2, 1 give 2 * 128 + 1 =
    // 257.
    const tagBytes = head.subarray(6, ID3_HEADER_BYTES).reduce((size, byte) => size * 128 + (byte & 0x7f), 0)
    // The size counts neither the header nor the optional footer, which are 10 bytes each. After a
    // tag of 257 bytes the content starts at 267, or at 277 with a footer.
    const hasFooter = (head.readUInt8(5) & 0x10) !== 0
    return await readAt(tagBytes + ID3_HEADER_BYTES * (hasFooter ? 2 : 1))
  } finally {
    await handle.close()
  }
}

/** A file appears among the assets only when it is whole and the engine may open it. */
async function importSource(dir: string, source: string, transfer: Transfer) {
  // Made inside the project, so that the final rename stays on one file system and the file
  // appears in one step.
  const work = childProcesses.makeTemporaryFolder('.import-', dir)
  try {
    const incoming = join(work.path, 'source')
    const name = await fetchSource(source, incoming, transfer)
    if (refersToOtherFiles(name, await headOf(incoming))) {
      throw new McpInputError(`다른 파일을 불러오는 문서는 가져올 수 없어요: ${source}`)
    }
    await mkdir(join(dir, 'assets'), { recursive: true })
    // There is no `await` between choosing the free name and renaming, so a parallel import gets
    // no turn to choose the same one.
    const path = uniquePath(join(dir, 'assets'), name)
    renameFile(incoming, path)
    return path
  } finally {
    work.remove()
  }
}

/** Copies local files and https addresses into a project's assets, and describes each. */
export async function importSources(engine: ReadyEngine, dir: string, sources: unknown, transfer: Transfer) {
  if (!Array.isArray(sources) || sources.length === 0) throw new McpInputError('sources 가 필요해요.')
  const lines: string[] = []
  for (const source of sources) {
    // Copying a local file does not watch the signal, so a cancel takes effect here, before the
    // next source.
    transfer.signal.throwIfAborted()
    const path = await importSource(dir, String(source), transfer)
    const rel = `assets/${basename(path)}`
    // A file that cannot be probed stays imported, and its line says that it could not be read.
    const facts = await probe(engine, path).catch(() => null)
    lines.push(
      facts ? describeProbe(rel, facts) : `${rel} — 정보를 읽지 못했어요(영상·이미지·소리 파일이 맞는지 확인하세요)`,
    )
  }
  return `가져왔어요 ${lines.length}개\n${lines.join('\n')}`
}
