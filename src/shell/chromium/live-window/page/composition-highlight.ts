import type { Place } from '../protocol.js'

/** The background colour that Chromium gives to composed text. */
const GROUND = [255, 221, 85] as const
const NEAR = 12

/**
 * Removes the yellow background that Chromium draws behind an IME composition that is dispatched through DevTools.
 * Native composition is only underlined, and on a dark page the yellow would make the text unreadable.
 */
export function removeCompositionHighlight(picture: ImageBitmap, field: Place, color: string): ImageBitmap {
  const pen = new OffscreenCanvas(picture.width, picture.height).getContext('2d', { willReadFrequently: true })
  const left = Math.max(0, Math.floor(field.x))
  const top = Math.max(0, Math.floor(field.y))
  const width = Math.min(picture.width - left, Math.ceil(field.width))
  const height = Math.min(picture.height - top, Math.ceil(field.height))
  if (!pen || width <= 0 || height <= 0) return picture
  pen.drawImage(picture, 0, 0)
  const part = pen.getImageData(left, top, width, height)
  const { data } = part
  const at = (x: number, y: number) => (y * width + x) * 4
  const isGround = (index: number) => GROUND.every((value, one) => Math.abs((data[index + one] ?? 0) - value) < NEAR)

  const box = { left: width, top: height, right: -1, bottom: -1 }
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isGround(at(x, y))) continue
      box.left = Math.min(box.left, x)
      box.right = Math.max(box.right, x)
      box.top = Math.min(box.top, y)
      box.bottom = Math.max(box.bottom, y)
    }
  }
  if (box.right < 0) return picture

  const ink = (/\d+, \d+, \d+/.exec(color)?.[0] ?? '0, 0, 0').split(', ').map(Number)
  // The gap above a line has the field's own background colour.
  const above = at(box.left, Math.max(0, box.top - 2))
  const paper = [...data.slice(above, above + 3)]
  const spread = GROUND.map((value, one) => (ink[one] ?? 0) - value)
  const clearest = spread.reduce((best, value, one) => (Math.abs(value) > Math.abs(spread[best] ?? 0) ? one : best), 0)
  for (let y = box.top; y <= box.bottom; y++) {
    for (let x = box.left; x <= box.right; x++) {
      const index = at(x, y)
      const share = ((data[index + clearest] ?? 0) - (GROUND[clearest] ?? 0)) / (spread[clearest] || 1)
      const covered = Math.min(1, Math.max(0, share))
      for (const one of [0, 1, 2]) {
        const ground = paper[one] ?? 0
        data[index + one] = ground + ((ink[one] ?? 0) - ground) * covered
      }
    }
  }
  pen.putImageData(part, left, top)
  const calm = pen.canvas.transferToImageBitmap()
  picture.close()
  return calm
}
