/*
 * A Windows program path inside `WindowsApps` selects the package's own roaming folder, built from
 * its name and publisher without version and architecture; a path outside it falls back to
 * `APPDATA`.
 */
import { expect, test } from 'vitest'
import { defaultUserDataDir } from './user-data-dir.js'

const env = { APPDATA: 'C:\\Users\\me\\AppData\\Roaming', LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local' }
const real = `${env.LOCALAPPDATA}\\Packages\\Maker.Shop_8wekyb3d8bbwe\\LocalCache\\Roaming`

test.each([
  ['D:\\WindowsApps\\Maker.Shop_0.2.0.0_x64__8wekyb3d8bbwe\\app\\Shop.exe', real],
  ['C:\\Program Files\\Shop\\Shop.exe', env.APPDATA],
])('on Windows, %s keeps its data in %s', (program, folder) => {
  expect(defaultUserDataDir(env, { platform: 'win32', program })).toBe(`${folder}\\wrenfield-desktop`)
})
