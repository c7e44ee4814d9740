// Verifies the built Store package, and writes its checksum and a record next to it.
import { once } from 'node:events'
import { closeSync, openSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { XMLParser } from 'fast-xml-parser'
import yauzl, { type Entry, type Options, type ZipFile } from 'yauzl'
import { childProcesses } from '../../src/base/child-processes.js'
import { RELEASE_SETTINGS } from '../../src/shared/product-constants.js'
import { storeProductId } from '../store-release.js'
import {
  APP_ROOT,
  ensure,
  hashFile,
  requireSettings,
  runToEnd,
  sourceVersion,
  TOOL_RUNNER,
  writeJson,
} from '../tooling.js'
import { IDENTITY_SETTINGS, STORE_FOLDER, storeVersion } from './config.js'

const MANIFEST = 'AppxManifest.xml'
const CLOSE_MS = 5_000

async function readPackage(path: string) {
  const archive = await promisify<string, Options, ZipFile>(yauzl.open)(path, { autoClose: false })
  try {
    const entries: Entry[] = []
    archive.on('entry', (entry) => entries.push(entry))
    await once(archive, 'end')
    const manifest = entries.find(({ fileName }) => fileName === MANIFEST)
    ensure(manifest, '매니페스트가 없어요')
    const stream = await new Promise<NodeJS.ReadableStream>((resolve, reject) =>
      archive.openReadStream(manifest, (error, opened) => (error ? reject(error) : resolve(opened))),
    )
    return { names: entries.map(({ fileName }) => fileName), manifest: await text(stream) }
  } finally {
    archive.close()
  }
}

function checkManifest(
  manifest: string,
  version: string,
  settings: Record<(typeof IDENTITY_SETTINGS)[number], string>,
) {
  const parser = new XMLParser({ ignoreAttributes: false, attributeNamePrefix: '', parseTagValue: false })
  const { Identity = {}, Properties = {} } = parser.parse(manifest).Package ?? {}
  const same = (found: unknown, wanted: string) => String(found).toLowerCase() === wanted.toLowerCase()
  const identity = {
    Name: settings.storeIdentityName,
    Publisher: settings.storePublisher,
    ProcessorArchitecture: 'x64',
    Version: version,
  }
  ensure(
    Object.entries(identity).every(([name, wanted]) => same(Identity[name], wanted)),
    '스토어 식별자/버전/아키텍처가 달라요',
  )
  ensure(same(Properties.PublisherDisplayName, settings.storePublisherDisplayName), '게시자 이름이 달라요')
}

async function checkStartup(folder: string, env: NodeJS.ProcessEnv, aliveMs: number) {
  const userData = join(env.RUNNER_TEMP || tmpdir(), 'wrenfield-store-smoke')
  const logs = ['app.stdout.log', 'app.stderr.log'].map((name) => openSync(join(folder, name), 'w'))
  const app = childProcesses.start(join(folder, 'win-unpacked/Wrenfield.exe'), [`--user-data-dir=${userData}`], {
    env,
    stdio: ['ignore', ...logs],
    windowsHide: false,
  })
  for (const log of logs) closeSync(log)
  const exited = once(app, 'exit')
  const exitWithin = (ms: number) => Promise.race([exited, delay(ms, null, { ref: false })])
  const early = await exitWithin(aliveMs)
  ensure(!early, `Windows 앱이 시작 직후 종료됐어요: ${early?.[0] ?? early?.[1]}`)
  console.log('Windows 패키지 앱 시작 후 10초 생존 검사 통과')
  // Without /F, taskkill asks the program's window to close.
  if (process.platform === 'win32') await runToEnd('taskkill', ['/PID', String(app.pid)], { stdio: 'ignore' })
  else app.kill()
  if (!(await exitWithin(CLOSE_MS))) await childProcesses.end(app, 0)
}

const runProbe = (app: string) => runToEnd(process.execPath, [TOOL_RUNNER, 'windows-store/packaged-probe', app])

export async function verifyStorePackage({
  root = APP_ROOT,
  env = process.env,
  settings = RELEASE_SETTINGS,
  probe = runProbe,
  aliveMs = 10_000,
} = {}) {
  ensure(/^\d+\.\d+\.\d+$/.test(storeVersion(root, env)), 'package.json 버전을 확인하세요')
  const version = `${storeVersion(root, env)}.0`
  const storeId = storeProductId(root)
  const folder = join(root, STORE_FOLDER)
  const [name, ...others] = readdirSync(folder).filter((file) => file.endsWith('.appx'))
  ensure(name && !others.length, 'AppX 파일이 정확히 하나가 아니에요')
  const path = join(folder, name)

  const { names, manifest } = await readPackage(path)
  checkManifest(manifest, version, requireSettings(IDENTITY_SETTINGS, settings))
  ensure(names.includes('app/Wrenfield.exe') && names.includes('AppxBlockMap.xml'), '필수 패키지 파일이 없어요')
  ensure(!names.some((entry) => /quorlix-engine\/opencode-engine/i.test(entry)), 'Mac 전용 엔진이 들어갔어요')
  writeFileSync(join(folder, MANIFEST), manifest)

  ensure((await probe(join(folder, 'win-unpacked/resources/app'))) === 0, '번들 에이전트 검증 실패')
  await checkStartup(folder, env, aliveMs)

  const sha256 = await hashFile(path, 'sha256', 'hex')
  writeFileSync(join(folder, 'SHA256SUMS.txt'), `${sha256}  ${name}\n`)
  writeJson(join(folder, 'verification.json'), {
    sourceVersion: sourceVersion(root),
    version,
    storeId,
    sourceCommit: env.GITHUB_SHA ?? '',
    sha256,
    bytes: statSync(path).size,
    manifest: 'passed',
    packagedAgents: 'passed',
    unpackedAppStartup: 'passed',
    customerLoginTested: false,
  })
}

export const main = () => verifyStorePackage()
