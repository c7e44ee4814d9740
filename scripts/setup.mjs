// Sees to it that a fresh checkout has what the app needs: packages, a Chromium and a Korean font.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const CHROMIUM_NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']
const INSTALLED_CHROMIUMS = {
  darwin: ['Google Chrome', 'Chromium'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  win32: [
    `${process.env.ProgramFiles}\\Google\\Chrome\\Application\\chrome.exe`,
    `${process.env.LOCALAPPDATA}\\Google\\Chrome\\Application\\chrome.exe`,
    `${process.env['ProgramFiles(x86)']}\\Microsoft\\Edge\\Application\\msedge.exe`,
  ],
}
const MODULES = join(root, 'node_modules')
const ELECTRON = join(MODULES, 'electron')
const NO_PACKAGES = '패키지를 설치하지 못했어요. 인터넷 연결을 확인하고 다시 실행해 주세요.'
const ELECTRON_DOWNLOAD_MS = 1_800_000
/** Electron's own program for the download, without its stack trace when that fails. */
const DOWNLOAD_ELECTRON = ['-e', 'console.error = () => {}; require(process.argv[1])', join(ELECTRON, 'install.js')]

const isNodeAtLeast = (major, minor) => {
  const [hasMajor, hasMinor] = process.versions.node.split('.').map(Number)
  return hasMajor > major || (hasMajor === major && hasMinor >= minor)
}

/** Exits with a one-line message that says what to do. */
export function giveUp(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** A folder with a home for agent programs, some of which refuse one in the system's temporary folder. */
export function makeHomeFolder(name) {
  const homes = join(root, '.test-homes')
  mkdirSync(homes, { recursive: true })
  const folder = mkdtempSync(join(homes, `${name}-`))
  const removeOnce = () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  function remove() {
    try {
      removeOnce()
    } catch {
      // An agent that outlives the app for a moment has written another file: the retries above don't delete that.
      removeOnce()
    }
  }
  return { folder, remove }
}

function onPath(names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const path = join(folder, name)
      if (folder && existsSync(path)) return path
    }
  }
  return null
}

const run = (command, values, options = {}) =>
  spawnSync(command, values, { cwd: root, stdio: 'inherit', ...options }).status === 0

function runNpm(values, options) {
  const npm = process.env.npm_execpath
  return npm?.endsWith('.js')
    ? run(process.execPath, [npm, ...values], options)
    : run('npm', values, { shell: process.platform === 'win32', ...options })
}

function ensurePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const mark = join(MODULES, '.installed-lock')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return
  console.log('패키지를 설치하고 있어요. 처음에는 1GB쯤 받아서 몇 분 걸려요…')
  // Without a network, `npm install` would try again for many minutes before it fails.
  const isOnline = runNpm(['view', 'fzstd', 'name', '--fetch-retries=1', '--fetch-retry-mintimeout=1000'], {
    stdio: 'ignore',
  })
  if (!isOnline) giveUp(NO_PACKAGES)
  // npm would take half-written packages of an interrupted installation for complete.
  const unfinished = join(MODULES, '.installing')
  if (existsSync(unfinished)) rmSync(MODULES, { recursive: true, force: true })
  mkdirSync(MODULES, { recursive: true })
  writeFileSync(unfinished, '')
  // Until this is done, the packages match no lock file, the last one included.
  rmSync(mark, { force: true })
  // Not `npm ci`: it begins by deleting every package, also under an app that is running.
  const isDone = runNpm(['install', '--no-save', '--no-fund', '--no-audit', '--loglevel=error'], {
    // npm before version 11 knows no `allowScripts`, and would let this package download libraries for graphics cards.
    env: { ...process.env, ONNXRUNTIME_NODE_INSTALL: 'skip' },
  })
  if (!isDone) giveUp(NO_PACKAGES)
  writeFileSync(mark, lock)
  rmSync(unfinished)
}

/** Installs Debian packages if this user is allowed to. Returns true if it succeeded. */
function install(packages) {
  if (process.platform !== 'linux' || !onPath(['apt-get'])) return false
  const root = process.getuid?.() === 0
  if (!root && spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status !== 0) return false
  console.log(`${packages.join(', ')} 설치 중… 몇 분 걸릴 수 있어요.`)
  const apt = (...values) => {
    const command = ['apt-get', '-qq', '-o', 'DPkg::Lock::Timeout=120', ...values]
    return run(root ? command[0] : 'sudo', root ? command.slice(1) : ['-n', ...command], {
      // It prints a line for each package that it can't fetch. The advice after a failure names the command.
      stdio: 'ignore',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
  }
  apt('update')
  // Chromium recommends its sandbox, which only root's runs without.
  return apt('install', '-y', ...(root ? ['--no-install-recommends'] : []), ...packages)
}

/** The browser that the app runs on where Electron's own program isn't there. */
export function findChromium() {
  return (
    process.env.WRENFIELD_CHROMIUM ||
    onPath(CHROMIUM_NAMES) ||
    INSTALLED_CHROMIUMS[process.platform]?.find(existsSync) ||
    null
  )
}

function ensureBrowser() {
  const missing = findChromium() ? [] : ['chromium']
  if (process.platform === 'linux') {
    const fonts = spawnSync('fc-list', [':lang=ko', 'family'], { encoding: 'utf8' })
    // Without this tool, installed fonts can't be detected.
    if (fonts.error) missing.push('fontconfig')
    if (!fonts.stdout?.trim()) missing.push('fonts-noto-cjk')
  }
  if (!missing.length || install(missing)) return
  if (process.platform !== 'linux')
    giveUp('Chrome이나 Chromium이 필요해요. 설치하거나 WRENFIELD_CHROMIUM에 경로를 적어 주세요.')
  const advice = `설치해 주세요: sudo apt-get install ${missing.join(' ')}`
  if (!findChromium()) giveUp(`Chromium이 필요해요. ${advice}`)
  console.warn(`한글 글꼴이 없으면 글자가 네모로 보일 수 있어요. ${advice}`)
}

/** For real repositories and videos. `npm start` uses these programs if they are there, and doesn't wait for them. */
export function ensureTestPrograms() {
  const missing = ['git', 'melt', 'ffmpeg'].filter((name) => !onPath([name]))
  if (process.platform !== 'linux' || !missing.length || install(missing)) return
  console.warn(`테스트에 필요해요. 설치해 주세요: sudo apt-get install ${missing.join(' ')}`)
}

/** Electron's program, when its package could fetch it. */
function findElectron() {
  try {
    const program = join(ELECTRON, 'dist', readFileSync(join(ELECTRON, 'path.txt'), 'utf8'))
    return existsSync(program) ? program : null
  } catch {
    return null
  }
}

/**
 * Electron's npm package doesn't contain the program. On macOS and Windows, this tries once to download it, and again
 * while there is no browser to run on instead. Prints what the app runs on, and why.
 */
function ensureElectron() {
  const isDownloaded = process.platform !== 'linux'
  const standIn = (why) => {
    if (isDownloaded && !findChromium()) giveUp(why)
    console.log(`Electron이 아니라 설치된 Chromium 브라우저로 시작해요. ${why}`)
    return null
  }
  if (process.env.WRENFIELD_CHROMIUM) return standIn('WRENFIELD_CHROMIUM에 브라우저를 적어 두셨어요.')
  if (!findElectron() && isDownloaded) {
    if (!isNodeAtLeast(22, 12)) {
      return standIn(`Electron을 받으려면 Node 22.12 이상을 설치해 주세요. 지금은 ${process.versions.node}이에요.`)
    }
    const failed = join(ELECTRON, '.download-failed')
    if (!existsSync(failed) || !findChromium()) {
      console.log('Electron을 받고 있어요. 100MB가 넘어서 몇 분 걸릴 수 있어요…')
      run(process.execPath, DOWNLOAD_ELECTRON, { timeout: ELECTRON_DOWNLOAD_MS })
      if (!findElectron() && existsSync(ELECTRON)) writeFileSync(failed, '')
    }
  }
  const program = findElectron()
  if (!program && !isDownloaded) return standIn('Linux에서는 Electron을 받지 않아요.')
  if (!program) {
    return standIn(
      'Electron을 받지 못했어요. 인터넷 연결을 확인하고 받아 주세요: node node_modules/electron/install.js',
    )
  }
  console.log('Electron으로 시작해요.')
  return program
}

/**
 * With `electron`, returns Electron's program where it can be had. Otherwise it returns null, and sees to a Chromium
 * unless `browser` is off.
 */
export function setUp({ electron = false, browser = true } = {}) {
  if (!isNodeAtLeast(20, 19)) giveUp(`Node 20.19 이상이 필요해요. 지금은 ${process.versions.node}이에요.`)
  // Linux never downloads Electron, so a missing browser is reported before the long installation.
  const isLinux = process.platform === 'linux'
  if (isLinux && browser && !(electron && findElectron())) ensureBrowser()
  ensurePackages()
  const program = electron ? ensureElectron() : null
  if (!isLinux && !program && browser) ensureBrowser()
  return program
}
