/*
 * Checks which path other programs should use for a folder. Environment, program path and file
 * existence are passed in, so the cases need neither Windows nor an installed package.
 */
import { expect, test } from 'vitest'
import { storePackagePath } from './store-package-path.js'

const env = { APPDATA: 'C:\\Users\\me\\AppData\\Roaming', LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local' }
const store = 'C:\\Program Files\\WindowsApps\\Maker.Shop_0.2.0.0_x64__8wekyb3d8bbwe\\app\\Shop.exe'
const data = `${env.APPDATA}\\wrenfield-desktop`
const real = `${env.LOCALAPPDATA}\\Packages\\Maker.Shop_8wekyb3d8bbwe\\LocalCache\\Roaming\\wrenfield-desktop`

test.each([
  ["the Store package's data", data, store, true, real],
  ['a folder that Windows has not redirected', data, store, false, data],
  ['a folder elsewhere', 'D:\\shop', store, true, 'D:\\shop'],
  ['an app outside of the Store', data, 'C:\\Shop\\Shop.exe', true, data],
])('other programs find %s', (_case, path, program, exists, expected) => {
  expect(storePackagePath(path, { env, program, exists: () => exists })).toBe(expected)
})
