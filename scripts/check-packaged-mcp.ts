// After a package is laid out and before it is signed: everything that the app loads is in it, and works from there.
import { existsSync, readFileSync, realpathSync } from 'node:fs'
import { createRequire, isBuiltin } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { AfterPackContext } from 'electron-builder'
import { messageOf } from '../src/shared/message-of.js'
import { filesIn, isInside, loadModule, modulePath, nativeFolders } from './packaged-app.js'
import { createRun, ensure, TOOL_RUNNER } from './tooling.js'

const NATIVE =
  /^node_modules\/(@[^/]+\/[^/]+-(?:darwin|linux|linuxmusl|win32)-[^/]+|onnxruntime-node\/bin(?:\/[^/]+){3})\//
const IMPORT = /(?:^(?:import|export|\}) [^"\n]*?from |^\} from |^import |\bimport\()"([^"]+)"/gm
const DRIVER_LIBRARIES = { 'Tavoni(무료 모델)': '@agentclientprotocol/sdk', Claude: '@anthropic-ai/claude-agent-sdk' }
/** Below dist/: what the app opens or starts by its path, so that no import names it. */
const OPENED_BY_PATH = [
  'browser/runtime/repl-worker.js',
  'fonts/LICENSE.txt',
  'fonts/Pretendard-Bold.otf',
  'fonts/Pretendard-Regular.otf',
  'media/voice/speech-worker.js',
  'renderer/chat/terminal/xterm.js',
  'renderer/theme/pretendard/pretendard.css',
  'renderer/tray-icon.png',
  'tasks/task-cards-default.json',
  'tools/computer/accessibility-script.js',
]
/** Below the prebuilds of the terminal's package. */
const TERMINAL_PROGRAMS: Record<string, string[]> = {
  darwin: ['pty.node', 'spawn-helper'],
  linux: ['pty.node'],
  win32: ['conpty.node', 'conpty_console_list.node'],
}

interface Target {
  platform: string
  arch: string
}

/** The packager silently omits a program that isn't installed. */
async function checkPrograms(app: string, { platform, arch }: Target) {
  const advice = `node_modules를 지우고 npm install과 npm run pack:install -- ${platform}-${arch} 을 실행하세요`
  const { resolveVendorBinary } = await loadModule<typeof import('../src/sessions/executables/vendor-binary.js')>(
    app,
    'vendor-binary',
  )
  for (const vendor of ['claude', 'codex'] as const) {
    const search = { appRoot: app, platform, arch, env: {}, homedir: '/nonexistent', forceBundled: true }
    const { ok, checkedPaths } = resolveVendorBinary(vendor, search)
    ensure(ok, `${vendor} ${arch} 실행 파일이 앱 패키지에 없어요(${advice}): ${checkedPaths.join(', ')}`)
  }
  const packed = new Set(filesIn(app).flatMap((file) => NATIVE.exec(file)?.[1] ?? []))
  const wanted = nativeFolders(platform, arch)
  for (const name of packed)
    ensure(wanted.includes(name), `${arch} 앱 패키지에 다른 아키텍처 실행 파일이 들어갔어요: ${name}`)
  for (const name of wanted) ensure(packed.has(name), `${arch} 실행 파일이 앱 패키지에 없어요(${advice}): ${name}`)
}

function checkFiles(app: string, { platform, arch }: Target) {
  const system = `${platform}-${arch}`
  const files = [
    ...OPENED_BY_PATH.map((name) => `dist/${name}`),
    'node_modules/@lydell/node-pty/package.json',
    ...TERMINAL_PROGRAMS[platform]!.map(
      (name) => `node_modules/@lydell/node-pty-${system}/prebuilds/${system}/${name}`,
    ),
  ]
  for (const file of files) ensure(existsSync(join(app, file)), `앱 패키지에 포함되지 않았어요: ${file}`)
}

/** Most of the app loads on first use, so a start alone would not reveal a file that the packager has excluded. */
function checkImports(app: string) {
  const programs = filesIn(join(app, 'dist')).filter(
    (file) => file.endsWith('.js') && !/^(renderer|preload)\/|\/page\//.test(file),
  )
  for (const program of programs) {
    const file = join(app, 'dist', program)
    for (const [, name = ''] of readFileSync(file, 'utf8').matchAll(IMPORT)) {
      if (isBuiltin(name) || name === 'electron') continue
      const library = /^(?:@[^/]+\/)?[^/]+/.exec(name)![0]
      const path = name.startsWith('.') ? join(dirname(file), name) : join(app, 'node_modules', library, 'package.json')
      ensure(existsSync(path), `${program} 이(가) 쓰는 모듈이 앱 패키지에 포함되지 않았어요: ${name}`)
    }
  }
}

async function checkPackagedApp(folder: string, target: Target) {
  const app = realpathSync(folder)
  const { resolve } = createRequire(modulePath(app, 'mcp-proxy'))
  resolve(modulePath(app, 'mcp-eval-policy'))
  // Module resolution continues in the parent folders, and the build folder is inside the checkout.
  ensure(isInside(app, resolve('ajv')), '입력 검증 모듈이 앱 패키지에 포함되지 않았어요.')
  await checkPrograms(app, target)
  checkFiles(app, target)

  // The signing secrets stay out of it.
  const env = { PATH: process.env.PATH, WRENFIELD_TEST_APP_DIR: app }
  console.log(await createRun({ env, timeoutMs: 30_000 })(process.execPath, [TOOL_RUNNER, 'check-packaged-proxy']))

  for (const [label, name] of Object.entries(DRIVER_LIBRARIES)) {
    const isPacked = existsSync(join(app, 'node_modules', name, 'package.json'))
    ensure(isPacked, `${label} 드라이버 모듈이 앱 패키지에 포함되지 않았어요: ${name}`)
    await import(pathToFileURL(resolve(name)).href).catch((error) => {
      throw new Error(`${label} 드라이버가 앱 패키지에서 로드되지 않아요: ${messageOf(error)}`)
    })
  }
  ensure(isInside(app, resolve('zod')), '드라이버 모듈이 앱 패키지에 포함되지 않았어요: zod')
  for (const driver of ['claude-sdk-session', 'codex-app-server-session', 'acp'] as const) await loadModule(app, driver)
  checkImports(app)
}

export async function afterPack({ electronPlatformName: platform, arch, appOutDir, packager }: AfterPackContext) {
  const { Arch } = await import('electron-builder')
  await checkPackagedApp(join(packager.getResourcesDir(appOutDir), 'app'), { platform, arch: Arch[arch] })
  if (platform !== 'darwin') return
  // Attributes that downloads bring along hinder signing. Some are protected, and harmless.
  await createRun()('/usr/bin/xattr', ['-cr', join(appOutDir, `${packager.appInfo.productFilename}.app`)]).catch(
    (error) => console.warn('[packaged-mcp] xattr 정리를 건너뛰어요:', messageOf(error)),
  )
}

/** Checks a package that is already laid out. */
export function main([folder, platform = process.platform, arch = process.arch]: string[]) {
  ensure(folder, '사용법: node scripts/run.mjs check-packaged-mcp <패키지의 app 폴더> [플랫폼] [아키텍처]')
  return checkPackagedApp(folder, { platform, arch })
}
