import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Rectangle, Shell } from '../../shell/shell.js'
import { fitToWidth } from '../capture.js'

export interface DisplayFacilities {
  screen: Pick<Shell['screen'], 'getPrimaryDisplay' | 'getDisplayMatching'>
  desktopCapturer: Shell['desktopCapturer']
}

/** Captures the display that shows a window, or the primary one, and saves the picture for the user alone. */
export async function captureDisplay(
  { screen, desktopCapturer }: DisplayFacilities,
  { window, maxWidth, filePath }: { window: Rectangle | null; maxWidth: number; filePath: string },
) {
  const { id, size, scaleFactor, bounds } = window ? screen.getDisplayMatching(window) : screen.getPrimaryDisplay()
  const sources = await desktopCapturer.getSources({
    types: ['screen'],
    thumbnailSize: { width: Math.round(size.width * scaleFactor), height: Math.round(size.height * scaleFactor) },
  })
  const whole = sources.find((source) => source.display_id === String(id))?.thumbnail
  if (!whole || whole.isEmpty()) throw new Error(`Display ${id} gave no picture`)
  const image = fitToWidth(whole, Math.floor(maxWidth))
  const png = image.toPNG()
  await mkdir(dirname(filePath), { recursive: true })
  await writeFile(filePath, png, { mode: 0o600 })
  const { width, height } = image.getSize()
  return {
    pngBase64: png.toString('base64'),
    width,
    height,
    filePath,
    pointsPerPixel: size.width / width,
    displayId: id,
    origin: { x: bounds.x, y: bounds.y },
  }
}

export type ComputerScreenshot = Awaited<ReturnType<typeof captureDisplay>>
