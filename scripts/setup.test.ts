/*
 * Runs a copy of `setup.mjs` in a child process that pretends to be another computer, and checks
 * the last line it prints. Each case gets a temporary checkout with a stub npm and a stub Electron
 * installer, so nothing is downloaded. The last line is `electron` or `browser` when `setUp`
 * returns, and otherwise the sentence with which it gave up.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'

/**
 * Setup looks for the program at `dist` joined with the text of `path.txt`. Here that leads back
 * to `install.js`, which exists and so counts as Electron.
 */
const DOWNLOADS = `require('fs').writeFileSync(__dirname + '/path.txt', '../install.js')`
/**
 * Prints a stack trace as a failed download would. Setup silences `console.error` for the
 * installer, and the last expectation relies on that.
 */
const FAILS = `Promise.reject(new Error('getaddrinfo ENOTFOUND')).catch((error) => {
  console.error(error.stack)
  process.exit(1)
})`
/** An npm that takes what lies in node_modules for complete. */
const NPM = `
  const { existsSync, mkdirSync, writeFileSync } = require('fs')
  if (process.argv[2] !== 'install' || existsSync('node_modules/electron')) process.exit()
  mkdirSync('node_modules/electron', { recursive: true })
  writeFileSync('node_modules/electron/install.js', ${JSON.stringify(DOWNLOADS)})`

/** Sets up a fresh checkout on a computer of another kind. Returns its last line, and all that it printed. */
function setUpOn({
  platform = 'darwin',
  node = '22.12.0',
  install = DOWNLOADS,
  browser = false,
  packages = 'installed',
}) {
  const root = mkdtempSync(join(tmpdir(), 'setup-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  // The script takes the parent of its own folder as root, so the copy works on the temporary
  // checkout.
  cpSync(fileURLToPath(new URL('setup.mjs', import.meta.url)), join(root, 'scripts/setup.mjs'))
  write('package-lock.json', '{}')
  // The mark equals the hash of the lock file `{}`, so setup skips npm altogether.
  if (packages === 'installed') write('node_modules/.installed-lock', createHash('sha256').update('{}').digest('hex'))
  write('node_modules/electron/install.js', install)
  // Setup must delete `node_modules` on seeing this. If it didn't, the stub npm would find the
  // Electron folder and leave its empty installer in place.
  if (packages === 'interrupted') write('node_modules/.installing', '')
  write('npm.js', NPM)
  // Setup only checks that the file exists and doesn't run it.
  write('bin/chromium', '')
  chmodSync(join(root, 'bin/chromium'), 0o755)
  const script = `
    Object.defineProperty(process, 'platform', { value: '${platform}' })
    Object.defineProperty(process, 'versions', { value: { ...process.versions, node: '${node}' } })
    const { setUp } = await import('${pathToFileURL(join(root, 'scripts/setup.mjs'))}')
    console.log(setUp({ electron: true }) ? 'electron' : 'browser')`
  // The child gets just these variables, so the developer's own PATH and `WRENFIELD_CHROMIUM` have
  // no influence. Since `npm_execpath` ends in `.js`, Node runs the stub directly.
  const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    encoding: 'utf8',
    env: { PATH: browser ? join(root, 'bin') : '', npm_execpath: join(root, 'npm.js') },
  })
  // The error output goes last, so that a final sentence there wins over earlier progress lines.
  const printed = `${stdout}${stderr}`
  return { last: printed.trim().split('\n').at(-1), printed }
}

test.each([
  ['a Mac with nothing but Node', {}, /^electron$/],
  ['Windows with nothing but Node', { platform: 'win32' }, /^electron$/],
  ['a Mac without a network', { install: FAILS }, /^Electron을 받지 못했어요.*install\.js$/],
  ['a Mac with an older Node', { node: '20.19.0' }, /^Electron을 받으려면 Node 22\.12 이상을 설치해 주세요/],
  ['a Mac with a Node that is too old', { node: '18.0.0' }, /^Node 20\.19 이상이 필요해요/],
  ['a Mac with a browser and no network', { install: FAILS, browser: true }, /^browser$/],
  ['a Mac after an interrupted installation', { packages: 'interrupted', install: '' }, /^electron$/],
  // Before the packages, whose installation takes minutes.
  ['Linux without a browser', { platform: 'linux', packages: 'missing' }, /^Chromium이 필요해요.*install chromium/],
])('%s gets the window, or one sentence that says what to do', (_name, computer, expected) => {
  const { last, printed } = setUpOn(computer)
  expect(last).toMatch(expected)
  // Neither a stack trace nor the separate request for a browser may appear anywhere in the
  // output.
  expect(printed).not.toMatch(/Error|Chrome이나/)
})
