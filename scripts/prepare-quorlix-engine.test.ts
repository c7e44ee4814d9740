/*
 * Runs the engine's preparation and the check before packaging against a local server that plays
 * the registry. A small archive is packed and its digest pinned. The refusals come first, while
 * the folder has no vendor directory, then a successful run, then a tampered engine.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { enginePath } from '../src/drivers/quorlix/quorlix-engine.js'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { makeFolder, serveFolder } from '../test/support/release-rig.js'
import { checkQuorlixEngine } from './check-quorlix-engine.js'
import { prepareQuorlixEngine } from './prepare-quorlix-engine.js'
import { hashFile } from './tooling.js'

test('only the pinned archive becomes the engine, and only that engine is packaged', async () => {
  const { folder, put } = makeFolder()
  put('package/bin/opencode', 'the engine')
  // The path repeats the one that prepareQuorlixEngine builds below the registry's address,
  // version included, so it must change with that version.
  const archive = put('opencode-darwin-arm64/-/opencode-darwin-arm64-1.18.18.tgz', '')
  execFileSync('tar', ['-czf', archive, 'package'], { cwd: folder })
  const engineRegistry = await serveFolder(folder)
  const pinned = {
    engineRegistry,
    engineRepository: 'source',
    engineDigest: await hashFile(archive, 'sha512', 'base64'),
  }
  // `changes` comes last, so each refusal below differs from the working settings in one value.
  const prepare = async (changes = {}) => prepareQuorlixEngine(folder, { ...RELEASE_SETTINGS, ...pinned, ...changes })

  await expect(prepare({ engineDigest: '' })).rejects.toThrow('값이 없어요: engineDigest')
  await expect(prepare({ engineDigest: 'other' })).rejects.toThrow('공식 엔진 무결성 검증 실패')
  await expect(prepare({ engineRegistry: `${engineRegistry}/gone` })).rejects.toThrow('내장 엔진 다운로드 실패: 404')
  // No refusal may leave a folder behind that looks like an installed engine.
  expect(existsSync(join(folder, 'vendor'))).toBe(false)

  await prepare()
  expect(readFileSync(enginePath({ appRoot: folder }), 'utf8')).toBe('the engine')
  await checkQuorlixEngine(folder)
  // SOURCE.json keeps the old hash.
  put('vendor/opencode/opencode-engine', 'another')
  await expect(checkQuorlixEngine(folder)).rejects.toThrow('내장 엔진 해시가 출처 기록과 달라')
})
