/*
 * Turns an input file into two PNG files and a report that tells the agent how to go on with the
 * upload. Input, photo and output paths are checked first, then a script built from the source
 * text of fitText and drawCreative runs in the drawing page. The pictures come back as data
 * addresses and are written to disk here.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { runInDrawingPage } from '../../base/drawing-page.js'
import type { Shell } from '../../shell/shell.js'
import { type CrmCreativeInput, readPhoto, UNREADABLE_PHOTO, validateInput } from './creative-input.js'
import { type Drawing, drawCreative, fitText } from './draw-creative.js'

/**
 * drawCreative has fixed coordinates for this size: its tall box ends at 540 + 470 = 1010, which
 * leaves a margin of 70. Another size needs another layout.
 */
const SIZE = 1080

/** Returns a failure as a value: the platform would replace the message of a thrown error. */
const drawingScript = (input: CrmCreativeInput, photo: Buffer) => `(async () => {
  ${fitText}
  ${drawCreative}
  try {
    const bytes = Uint8Array.fromBase64('${photo.toString('base64')}')
    const photo = await createImageBitmap(new Blob([bytes])).catch(() => null)
    if (!photo) return { error: ${JSON.stringify(UNREADABLE_PHOTO)} }
    const input = ${JSON.stringify(input)}
    const canvas = () => Object.assign(document.createElement('canvas'), { width: ${SIZE}, height: ${SIZE} })
    return { drawings: [0, 1].map((variant) => ${drawCreative.name}(canvas(), photo, input, variant)) }
  } catch (error) {
    return { error: error.message }
  }
})()`

/** Makes two square message pictures from a product photo and confirmed copy. Its errors are meant for the agent. */
export async function renderCrmCreative(shell: Pick<Shell, 'WebContentsView'>, inputFile: string, folder: string) {
  const input = validateInput(JSON.parse(await readFile(inputFile, 'utf8')))
  const photo = await readPhoto(resolve(dirname(inputFile), input.productImage))
  // The order matches the variants: drawing 0 goes to crm-1.png, drawing 1 to crm-2.png.
  const paths = ['crm-1.png', 'crm-2.png'].map((name) => resolve(folder, name))
  // Looked up before drawing, so that a used folder costs no work. The wx flag below still refuses
  // a file that appears in the meantime.
  const taken = paths.find((path) => existsSync(path))
  if (taken) throw new Error(`이미 소재가 있어요. 새 출력 폴더를 사용해주세요 (EEXIST: ${taken})`)

  const outcome = await runInDrawingPage(shell, drawingScript(input, photo))
  const { drawings, error } = outcome as { drawings?: Drawing[]; error?: string }
  if (!drawings) throw new Error(error)
  // Made after the drawing has succeeded, so copy that doesn't fit leaves no empty folder behind.
  await mkdir(folder, { recursive: true })
  const files = []
  for (const [index, { png, checks }] of drawings.entries()) {
    const path = paths[index]!
    // The Base64 data begins after the comma of the data address.
    const data = Buffer.from(png.slice(png.indexOf(',') + 1), 'base64')
    await writeFile(path, data, { flag: 'wx' })
    files.push({ path, width: SIZE, height: SIZE, size_bytes: data.length, checks })
  }
  return {
    completion: 'LOCAL_ONLY',
    files,
    imageSource: input.imageSource,
    evidence: input.evidence,
    upload_request: {
      files: files.map(({ path, size_bytes }) => ({
        file_name: basename(path),
        mime_type: 'image/png',
        size_bytes,
        local_path: path,
      })),
    },
    next_tools: ['request_asset_upload', 'confirm_asset_upload', 'list_ad_assets'],
    note: '로컬 생성 완료, 소재함 업로드 미완료예요. 검수 후 광고세팅자동화 소재함에 업로드하고 등록된 asset_key로 캠페인에 연결해주세요.',
  }
}
