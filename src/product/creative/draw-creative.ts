/** These functions run in the drawing page, from their source text: they may use each other and nothing else. */
import type { CopyField, CrmCreativeInput } from './creative-input.js'

interface TextMeasure {
  font: string
  measureText(text: string): { width: number }
}

interface Picture {
  width: number
  height: number
}

/** The part of a canvas that is used here; the main process is compiled without the DOM's types. */
interface Canvas extends Picture {
  toDataURL(type: string): string
  getContext(kind: '2d'): TextMeasure & {
    fillStyle: string
    textBaseline: string
    imageSmoothingQuality: string
    fillRect(x: number, y: number, width: number, height: number): void
    fillText(text: string, x: number, y: number): void
    drawImage(picture: Picture, x: number, y: number, width: number, height: number): void
  }
}

export interface Drawing {
  /** A data address. */
  png: string
  checks: { field: CopyField; fontSize: number; lines: number }[]
}

/** Wraps copy at the largest font size at which it fits, and keeps that font set. Copy is never cut or hidden. */
export function fitText(
  ctx: TextMeasure,
  text: string,
  width: number,
  maxLines: number,
  startSize: number,
  minSize: number,
): { lines: string[]; size: number } {
  const fits = (line: string) => ctx.measureText(line).width <= width

  function wrap(mayBreakWords: boolean) {
    const lines: string[] = []
    let line = ''
    for (const character of text.replaceAll('\r\n', '\n')) {
      if (character !== '\n' && fits(line + character)) {
        line += character
        continue
      }
      const isBreak = character === '\n' || character === ' '
      const space = isBreak ? -1 : line.lastIndexOf(' ')
      if (!isBreak && space < 1 && !mayBreakWords) return null
      lines.push(space < 1 ? line : line.slice(0, space))
      line = isBreak ? '' : (space < 1 ? '' : line.slice(space + 1)) + character
      if (!fits(line)) return null
    }
    return line ? [...lines, line] : lines
  }

  // A smaller size reads better than a Korean word that is split between two lines.
  for (const mayBreakWords of /\s/.test(text.trim()) ? [false, true] : [true]) {
    for (let size = startSize; size >= minSize; size -= 2) {
      ctx.font = `${size}px system-ui, "Malgun Gothic", sans-serif`
      const lines = wrap(mayBreakWords)
      if (lines && lines.length <= maxLines) return { lines, size }
    }
  }
  throw new Error('카피가 영역을 넘어요. 문장을 짧게 고쳐주세요')
}

/** Variant 0 puts the copy above a wide photo, variant 1 beside a tall one. The photo is never cropped. */
export function drawCreative(canvas: Canvas, photo: Picture, input: CrmCreativeInput, variant: 0 | 1): Drawing {
  const { background, box, column } = (
    [
      {
        background: '#f4f1eb',
        box: { x: 70, y: 400, width: 940, height: 500 },
        column: { x: 70, width: 940, top: 65, bottom: 370 },
      },
      {
        background: '#eaf2f0',
        box: { x: 540, y: 70, width: 470, height: 830 },
        column: { x: 70, width: 410, top: 100, bottom: 880 },
      },
    ] as const
  )[variant]
  const fields = [
    { field: 'headline', startSize: 64, minSize: 42, maxLines: 2 },
    { field: 'body', startSize: 36, minSize: 28, maxLines: 2 },
    { field: 'price', startSize: 38, minSize: 30, maxLines: 1 },
    { field: 'coupon', startSize: 38, minSize: 30, maxLines: 2 },
  ] as const

  const ctx = canvas.getContext('2d')
  ctx.fillStyle = background
  ctx.fillRect(0, 0, canvas.width, canvas.height)
  const scale = Math.min(box.width / photo.width, box.height / photo.height)
  const [width, height] = [photo.width * scale, photo.height * scale]
  ctx.imageSmoothingQuality = 'high'
  ctx.drawImage(photo, box.x + (box.width - width) / 2, box.y + (box.height - height) / 2, width, height)

  ctx.fillStyle = '#172a26'
  ctx.textBaseline = 'top'
  const checks: Drawing['checks'] = []
  let top: number = column.top
  for (const { field, startSize, minSize, maxLines } of fields) {
    const copy = input[field]
    if (copy === undefined) continue
    const { lines, size } = fitText(ctx, copy, column.width, maxLines, startSize, minSize)
    const lineHeight = size * 1.3
    if (top + lineHeight * lines.length > column.bottom) {
      throw new Error('카피 전체 높이가 영역을 넘어요. 문장을 짧게 고쳐주세요')
    }
    for (const line of lines) {
      ctx.fillText(line, column.x, top)
      top += lineHeight
    }
    checks.push({ field, fontSize: size, lines: lines.length })
    top += 18
  }
  return { png: canvas.toDataURL('image/png'), checks }
}
