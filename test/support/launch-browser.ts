import { chromium } from 'playwright-core'
import { findChromium } from '../../scripts/setup.mjs'

/**
 * For the environment of a started app: only on Linux does it find the browser by itself. Elsewhere `npm start` would
 * otherwise take Electron.
 */
export const browserEnv: Record<string, string> =
  process.platform === 'linux' ? {} : { WRENFIELD_CHROMIUM: findChromium() ?? '' }

/** The installed Chromium, without the hidden pages that it loads for each window's address bar. */
export const launchBrowser = () =>
  chromium.launch({
    executablePath: findChromium() ?? undefined,
    // Without a locale, files with Korean names can't be dropped.
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
    args: ['--no-sandbox', '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup'],
  })
