import { setTimeout as pause } from 'node:timers/promises'
import { withTimeout } from '../base/with-timeout.js'
import type { ShellImage, ShellWebContents } from '../shell/shell.js'

export const SHOT_MAX_WIDTH = 1280
const RETRY_MS = 200
const UNAVAILABLE =
  '창이 가려졌거나 화면이 아직 그려지지 않아 찍지 못했어요. snapshot으로 확인하거나 잠시 뒤 다시 시도해 주세요.'

/**
 * Takes a picture of a view, to whose page the debugger is attached. A hidden view may have no painted frame: with
 * emulated focus its page paints one, and the picture is tried again. An attempt that hangs is abandoned at the deadline.
 * Rejects with the code `capture_unavailable`.
 */
export async function capturePage(page: Pick<ShellWebContents, 'capturePage' | 'debugger'>, timeoutMs = 10_000) {
  const deadline = Date.now() + timeoutMs
  let isWoken = false
  const setPainting = async (enabled: boolean) => {
    isWoken = enabled
    try {
      await page.debugger.sendCommand('Emulation.setFocusEmulationEnabled', { enabled })
    } catch {
      // The page has closed, or its debugger was detached.
    }
  }
  const attempt = async () => page.capturePage()
  try {
    for (;;) {
      const image = await withTimeout(attempt(), deadline - Date.now(), UNAVAILABLE).catch(() => null)
      if (image && !image.isEmpty()) return image
      if (Date.now() + RETRY_MS >= deadline) {
        throw Object.assign(new Error(UNAVAILABLE), { code: 'capture_unavailable' })
      }
      if (!isWoken) void setPainting(true)
      await pause(RETRY_MS)
    }
  } finally {
    if (isWoken) void setPainting(false)
  }
}

/** Scales a picture down to the width that agents receive. */
export const fitToWidth = (image: ShellImage, width = SHOT_MAX_WIDTH) =>
  image.getSize().width > width ? image.resize({ width }) : image
