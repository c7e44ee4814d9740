/*
 * Runs the release command against shell scripts that play the two tools, then compares the final
 * message and the last tool call with a table. The scripts append their arguments to one shared
 * calls file, so its last line shows how far a run got before it stopped. The final test passes
 * its own exec instead, to look at the Windows command line without starting a process.
 */
import { existsSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { makeFolder } from '../test/support/release-rig.js'
import { run, runStoreRelease } from './store-release.js'

const ID = '9ABCDEFGHIJK'
const GUID = '01234567-89ab-cdef-0123-456789ABCDEF'
/**
 * The client secret doubles as a marker: a failing script prints it to stderr, and release()
 * refuses any output that contains it.
 */
const CREDENTIALS = { tenantId: GUID, sellerId: '12', clientId: GUID, clientSecret: 'hush' }
const CONFIG = {
  projectId: 'project',
  secretId: 'store',
  secretVersion: 4,
  productId: ID,
  credentialKeys: Object.keys(CREDENTIALS),
}
/**
 * No draft and one published submission: the state in which publish is allowed. A situation's app
 * fields replace these one by one.
 */
const APP = { Id: ID, PendingApplicationSubmission: null, LastPublishedApplicationSubmission: { Id: '1' } }
const DRAFT = { app: { PendingApplicationSubmission: { Id: '2' } } }

interface Situation {
  config?: object
  secret?: string
  app?: object
  /**
   * First argument of the tool call that exits with 3. The empty default matches no call.
   */
  failing?: string
}

/** Runs the command with real scripts as fakes of the two tools. */
function release(line: string, { config, secret = JSON.stringify(CREDENTIALS), app, failing = '' }: Situation = {}) {
  const { folder, put } = makeFolder()
  const calls = put('calls', '')
  // The call is recorded and the package copied before the failure branch, so a failing upload
  // still leaves both to inspect.
  const script = (answer: string) => `#!/bin/sh
echo "$*" >> ${calls}
[ "$1" = publish ] && cp "$2" ${folder}/uploaded
[ "$1" = '${failing}' ] && { echo hush >&2; exit 3; }
echo '${answer}'`
  const tools: Record<string, string> = {
    gcloud: put('gcloud', script(secret)),
    msstore: put('msstore', script(JSON.stringify({ ...APP, ...app }))),
  }
  const values = line.split(' ').map((value) => (value.startsWith('App.') ? put(value, 'package') : value))
  const output: string[] = []
  try {
    const log = (text: string) => output.push(text)
    runStoreRelease(values, { config: { ...CONFIG, ...config }, log, run: (tool, given) => run(tools[tool]!, given) })
  } catch (error) {
    // A refusal becomes the last output, where a success message would be. Its cause is added so
    // that the secret check below covers it too.
    output.push(`${error} ${(error as Error).cause}`)
  }
  expect(output.join()).not.toContain('hush')
  const called = readFileSync(calls, 'utf8').split('\n').filter(Boolean)
  const copy = /^publish (\S+)/.exec(called.at(-1) ?? '')?.[1]
  // The temporary copy must be gone after a failed upload as well as after a successful one.
  if (copy) expect([readFileSync(`${folder}/uploaded`, 'utf8'), existsSync(copy)]).toEqual(['package', false])
  // Cuts the random temporary folder: publish /tmp/x/App.msix becomes publish App.msix.
  return { said: output.at(-1), lastCall: called.at(-1)?.replace(/\/\S*\//, '') }
}

const READ_SECRET = 'secrets versions access 4 --secret=store --project=project'
const READ_APP = `apps get ${ID}`

// Skipped on Windows because the fakes need /bin/sh. An undefined last call means that the refusal
// came before any tool ran.
test.skipIf(process.platform === 'win32').each<[string, Situation, string, string | undefined]>([
  ['check', {}, '확인을 통과했어요', READ_APP],
  ['check --submit', {}, '사용법: ', undefined],
  ['publish --submit', {}, '존재하는 AppX 또는 MSIX', undefined],
  ['check', { config: { secretVersion: 'latest' } }, 'latest는 사용할 수 없어요', undefined],
  ['check', { config: { secretId: 'a"&b' } }, '프로젝트·Secret·제품 ID를 확인하세요', undefined],
  ['check', { secret: '{hush' }, '올바른 JSON이어야 해요', READ_SECRET],
  ['check', { secret: JSON.stringify({ ...CREDENTIALS, more: 'x' }) }, '추가 키가 있어요', READ_SECRET],
  ['check', { secret: JSON.stringify({ ...CREDENTIALS, tenantId: 'x' }) }, '형식이 올바르지 않아요', READ_SECRET],
  ['check', { app: { PendingApplicationSubmission: {} } }, '제출 상태를 확인할 수 없어요', READ_APP],
  ['publish App.appx', { app: { LastPublishedApplicationSubmission: null } }, '최초 Store 게시는', READ_APP],
  ['publish App.appx', {}, '초안으로 업로드했어요', `publish App.msix --appId ${ID} --noCommit`],
  ['publish App.AppxBundle --submit', {}, '심사에 제출했어요', `publish App.msixbundle --appId ${ID}`],
  [
    'publish App.MSIX --submit',
    { failing: 'publish' },
    '업로드 실패 (종료 코드 3). msstore',
    `publish App.msix --appId ${ID}`,
  ],
  ['publish App.appx --submit', DRAFT, '기존 Store 초안이 있어', READ_APP],
  ['submit', DRAFT, '새로 업로드하지 않고', `submission publish ${ID}`],
  ['submit', {}, '제출할 기존 초안이 없어요', READ_APP],
])('%s with %j', (line, situation, said, lastCall) => {
  expect(release(line, situation)).toEqual({ said: expect.stringContaining(said), lastCall })
})

test('on Windows gcloud runs through the command interpreter, with its quotes unescaped', () => {
  const exec = vi.fn(() => '')
  run('gcloud', ['secrets', '--project=a'], { platform: 'win32', exec })
  const line = ['/d', '/s', '/c', 'gcloud.cmd "secrets" "--project=a"']
  expect(exec).toHaveBeenCalledWith('cmd.exe', line, expect.objectContaining({ windowsVerbatimArguments: true }))
})
