import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { validateConfiguration } from 'app-builder-lib/out/util/config/config.js'
import { DebugLogger } from 'builder-util'
import { describe, expect, test } from 'vitest'
import { RELEASE_SETTINGS, STORE_COMMAND } from '../../src/shared/product-constants.js'
import { makeFolder } from '../../test/support/release-rig.js'
import { packagerConfig } from '../packager-config.js'
import { APP_ROOT, hashFile, readJson } from '../tooling.js'
import { storeConfig } from './config.js'
import { verifyStorePackage } from './verify.js'

const identity = { storeIdentityName: 'Maker.Wrenfield', storePublisher: 'CN=A', storePublisherDisplayName: 'Maker' }
const settings = { ...RELEASE_SETTINGS, ...identity, appId: 'test.app' }
const manifest = (version: string, publisher = 'MAKER') =>
  `<?xml version="1.0"?><Package><Identity Name="Maker.Wrenfield" Publisher='CN=A' ProcessorArchitecture="x64" Version="${version}"/><Properties><PublisherDisplayName>${publisher}</PublisherDisplayName></Properties></Package>`

/** A ZIP archive of uncompressed entries, without checksums, which the readers here don't verify. */
function zip(entries: Record<string, string>) {
  const [files, directory] = [[] as Buffer[], [] as Buffer[]]
  const header = (size: number, fields: Record<number, number>) => {
    const bytes = Buffer.alloc(size)
    for (const [at, value] of Object.entries(fields)) bytes.writeUInt32LE(value, Number(at))
    return bytes
  }
  for (const [name, text] of Object.entries(entries)) {
    const offset = Buffer.concat(files).length
    directory.push(
      header(46, { 0: 0x02014b50, 20: text.length, 24: text.length, 28: name.length, 42: offset }),
      Buffer.from(name),
    )
    files.push(header(30, { 0: 0x04034b50, 26: name.length }), Buffer.from(name + text))
  }
  const [body, list] = [Buffer.concat(files), Buffer.concat(directory)]
  return Buffer.concat([
    body,
    list,
    header(22, { 0: 0x06054b50, 10: directory.length / 2, 12: list.length, 16: body.length }),
  ])
}

function checkout({ entries = {}, program = 'exec sleep 600', probed = 0, aliveMs = 100 } = {}) {
  const { folder: root, put } = makeFolder()
  put('package.json', { version: '0.5.12' })
  put('config/store-release.json', { productId: '9ABCDEFGHIJK' })
  put('release-store/win-unpacked/Wrenfield.exe', `#!/bin/sh\n${program}`)
  const content = {
    'app/Wrenfield.exe': '',
    'AppxBlockMap.xml': '',
    'AppxManifest.xml': manifest('0.5.13.0'),
    ...entries,
  }
  const file = put('release-store/Wrenfield.appx', zip(content))
  const env = { PATH: process.env.PATH, STORE_VERSION: '0.5.13', GITHUB_SHA: 'abc' }
  return { root, file, env, settings, constants: {}, aliveMs, probe: async () => probed }
}

test("the packager's schema accepts the Store and the macOS configuration", async () => {
  const store = storeConfig(checkout())
  expect(store.extraMetadata).toEqual({ version: '0.5.13', storeProductId: '9ABCDEFGHIJK' })
  const mac = packagerConfig('darwin', { appId: 'test.app', downloadBase: 'https://d.test' })
  for (const config of [store, mac]) await validateConfiguration(config, new DebugLogger(false))
  const extensions = readFileSync(join(APP_ROOT, store.appx!.customExtensionsPath!), 'utf8')
  expect(extensions).toContain(`Alias="${STORE_COMMAND}"`)
})

test.each(['0.5.12.1', '0.5.65536', '0.05.1', '0.5.13\n'])('the Store version %j is refused', (STORE_VERSION) => {
  expect(() => storeConfig({ env: { STORE_VERSION } })).toThrow('세 자리 버전이어야 해요')
})

describe.skipIf(process.platform === 'win32')('the verification', () => {
  test('leaves a record of a sound package', async () => {
    const built = checkout()
    await verifyStorePackage(built)
    expect(readJson(join(built.root, 'release-store/verification.json'))).toMatchObject({
      sourceVersion: '0.5.12',
      version: '0.5.13.0',
      sourceCommit: 'abc',
      sha256: await hashFile(built.file, 'sha256', 'hex'),
    })
  })

  test.each([
    [{ entries: { 'AppxManifest.xml': manifest('0.5.12.0') } }, '스토어 식별자/버전/아키텍처가 달라요'],
    [{ entries: { 'AppxManifest.xml': manifest('0.5.13.0', 'Other') } }, '게시자 이름이 달라요'],
    [{ entries: { 'app/resources/Quorlix-Engine/opencode-engine': '' } }, 'Mac 전용 엔진이 들어갔어요'],
    [{ probed: 1 }, '번들 에이전트 검증 실패'],
    [{ program: 'exit 3', aliveMs: 50_000 }, 'Windows 앱이 시작 직후 종료됐어요: 3'],
  ])('refuses %j', async (flaw, message) => {
    await expect(verifyStorePackage(checkout(flaw))).rejects.toThrow(message)
  })
})
