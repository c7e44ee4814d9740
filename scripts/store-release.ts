// Publishes a verified Windows package to the Microsoft Store. No message holds a credential.
import { type ExecFileSyncOptionsWithStringEncoding, execFileSync } from 'node:child_process'
import { constants, copyFileSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { fieldsOf, isRecord } from '../src/shared/read-value.js'
import { APP_ROOT, ensure, readJson } from './tooling.js'

type Fields = Record<string, unknown>
type Exec = (command: string, values: string[], options: ExecFileSyncOptionsWithStringEncoding) => string

const KEYS = ['tenantId', 'sellerId', 'clientId', 'clientSecret']
const GUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
/**
 * Refuses zero, leading zeros and words, so a secret version of latest fails here.
 */
const NUMBER = /^[1-9]\d*$/
/**
 * The captured suffix is reused when the upload copy gets its name.
 */
const PACKAGE = /\.(?:appx|msix)(bundle|upload)?$/i
const PRODUCT_ID = /^[A-Z0-9]{12}$/
const USAGE = '사용법: node scripts/run.mjs store-release check | publish <패키지 파일> [--submit] | submit'

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value)
/**
 * Equal length plus the presence of every key rules out extra names, and duplicates too: four
 * names with one repeated must lack a key.
 */
const areTheKeys = (names: unknown) =>
  Array.isArray(names) && names.length === KEYS.length && KEYS.every((key) => names.includes(key))
const readConfig = (root: string): Fields => readJson(join(root, 'config/store-release.json'))

export function storeProductId(root = APP_ROOT) {
  const { productId } = readConfig(root)
  ensure(matches(productId, PRODUCT_ID), 'config/store-release.json의 productId를 확인하세요.')
  return productId
}

/**
 * Returns the tool's stdout. execFileSync throws on a non-zero exit, with the code in the error's
 * status, which call() below reads.
 */
export function run(
  command: string,
  values: string[],
  { platform = process.platform, exec = execFileSync }: { platform?: string; exec?: Exec } = {},
) {
  // Stdin is closed to the tool, so a prompt cannot wait for an answer. Stderr is piped because
  // execFileSync would otherwise pass it on to the terminal.
  const options: ExecFileSyncOptionsWithStringEncoding = {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    maxBuffer: 10 * 1024 * 1024,
  }
  if (platform !== 'win32' || command !== 'gcloud') return exec(command, values, options)
  // There gcloud is a command script. Only validated settings reach this line, whose quotes must arrive as they are.
  const line = ['gcloud.cmd', ...values.map((value) => `"${value}"`)].join(' ')
  // Without this Node would put backslashes before the inner quotes, which cmd.exe does not
  // understand.
  const verbatim = { ...options, windowsVerbatimArguments: true }
  // With /d no AutoRun command can print into the output, which is parsed as the secret.
  return exec('cmd.exe', ['/d', '/s', '/c', line], verbatim)
}

function readArguments([command = 'check', ...rest]: string[]) {
  if (command !== 'publish') {
    ensure((command === 'check' || command === 'submit') && !rest.length, USAGE)
    // Here submit stands for the --submit flag of publish, so it is false even for the submit
    // command.
    return { command, file: '', submit: false }
  }
  // The flag counts only after the file. In "publish --submit" the flag is taken as the file name
  // and fails the extension check.
  const submit = rest.length === 2 && rest[1] === '--submit'
  ensure(rest.length === 1 || submit, USAGE)
  const file = resolve(rest[0]!)
  // A missing path gives undefined instead of an exception, so it meets the same refusal as a
  // folder or a wrong extension.
  const isPackage = PACKAGE.test(file) && statSync(file, { throwIfNoEntry: false })?.isFile()
  ensure(isPackage, '존재하는 AppX 또는 MSIX 패키지 파일을 지정하세요.')
  return { command, file, submit }
}

/**
 * Narrows the untyped settings to strings. It must run before any tool call, because these values
 * end up on the Windows command line. The version may be the number 4 or the text "4".
 */
function checkConfig({ projectId, secretId, secretVersion, productId, credentialKeys }: Fields) {
  const version = String(secretVersion)
  ensure(NUMBER.test(version), 'Secret 버전은 고정한 양의 숫자여야 해요. latest는 사용할 수 없어요.')
  ensure(
    matches(projectId, /^[a-z][a-z0-9-]{4,28}[a-z0-9]$/) &&
      matches(secretId, /^[\w-]{1,255}$/) &&
      matches(productId, PRODUCT_ID),
    'config/store-release.json의 프로젝트·Secret·제품 ID를 확인하세요.',
  )
  ensure(areTheKeys(credentialKeys), 'Store 인증정보 매니페스트의 필수 키 네 개를 확인하세요.')
  return { projectId, secretId, productId, version }
}

/** The parser's own message would quote the text. */
function parseQuietly(text: string, refusal: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(refusal)
  }
}

function readCredentials(text: string) {
  const stored = parseQuietly(text, 'Store Secret은 올바른 JSON이어야 해요. 원문은 출력하지 않아요.')
  // This comes first because it proves that the value is a record with exactly the four keys.
  // Blank values fail as well.
  ensure(
    isRecord(stored) && areTheKeys(Object.keys(stored)) && KEYS.every((key) => matches(stored[key], /\S/)),
    'Store Secret에 필수 키 누락·빈 값·추가 키가 있어요. 매니페스트와 함께 확인하세요.',
  )
  ensure(
    matches(stored.tenantId, GUID) && matches(stored.clientId, GUID) && matches(stored.sellerId, NUMBER),
    'Store Secret의 Tenant ID·Client ID·Seller ID 형식이 올바르지 않아요.',
  )
  // Gives flag and value pairs in the order of KEYS: --tenantId, its value, --sellerId, 12 and so
  // on.
  return KEYS.flatMap((key) => [`--${key}`, String(stored[key])])
}

function readApp(text: string, productId: string) {
  const app = parseQuietly(text, 'Store 앱 조회 응답이 올바른 JSON이 아니에요. CLI 버전과 제품 ID를 확인하세요.')
  const { Id, PendingApplicationSubmission: draft, LastPublishedApplicationSubmission: last } = fieldsOf(app)
  // Null means that there is no such submission. A missing field is undefined and is refused, so
  // an unexpected answer cannot pass for "no draft".
  const isSubmission = (value: unknown) => value === null || (isRecord(value) && matches(value.Id, /\S/))
  ensure(
    Id === productId && isSubmission(draft) && isSubmission(last),
    'Store 앱 조회 응답의 제품 ID 또는 제출 상태를 확인할 수 없어요.',
  )
  return { hasDraft: draft !== null, isPublished: last !== null }
}

/** The Store's tool only accepts lower-case msix file extensions; an AppX package has the same format. */
function withUploadCopy(file: string, log: (line: string) => void, upload: (copy: string) => void) {
  // A fresh folder lets the copy have its new name without touching the caller's file or meeting
  // another one.
  const folder = mkdtempSync(join(tmpdir(), 'wrenfield-store-'))
  try {
    // App.AppxBundle captures "Bundle" and becomes App.msixbundle. App.appx captures nothing, so
    // kind falls back to empty and gives App.msix.
    const copy = join(
      folder,
      basename(file).replace(PACKAGE, (_, kind = '') => `.msix${kind.toLowerCase()}`),
    )
    // Shares the file's blocks where the file system can, and makes an ordinary copy elsewhere.
    copyFileSync(file, copy, constants.COPYFILE_FICLONE)
    upload(copy)
  } finally {
    // A failed clean-up is only logged. Thrown from here, it would hide the upload's own error or
    // make a finished upload look failed.
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch {
      log(`경고: 임시 패키지 정리가 필요해요: ${folder}`)
    }
  }
}

export function runStoreRelease(
  values: string[],
  options: { config?: Fields; run?: typeof run; log?(line: string): void } = {},
) {
  // Arguments are checked before the configuration is read, so a usage error touches neither
  // settings nor tools.
  const { command, file, submit } = readArguments(values)
  const { config = readConfig(APP_ROOT), run: runCommand = run, log = console.log } = options
  const { projectId, secretId, productId, version } = checkConfig(config)

  // Wraps each tool call so that a failure names its phase and tool. A tool that could not start
  // has no integer status, and the message then omits the exit code.
  function call(phase: string, tool: string, ...toolValues: string[]) {
    try {
      return runCommand(tool, toolValues)
    } catch (error) {
      // All else is dropped: it can hold the arguments, and with them the client secret.
      const status = isRecord(error) && Number.isInteger(error.status) ? ` (종료 코드 ${error.status})` : ''
      throw new Error(`${phase} 실패${status}. ${tool} 설치·로그인·접근 권한을 확인하세요.`)
    }
  }

  const entry = [`--secret=${secretId}`, `--project=${projectId}`]
  // The secret is validated before reconfigure, so a malformed one never reaches the Store tool.
  const credentials = readCredentials(call('Secret 조회', 'gcloud', 'secrets', 'versions', 'access', version, ...entry))
  log(`Secret 검증 통과: ${secretId}, 숫자 버전 ${version}, 필수 키 4개`)
  // Must precede the other msstore calls, which use the account set here.
  call('Store 인증 설정', 'msstore', 'reconfigure', ...credentials)
  const { hasDraft, isPublished } = readApp(call('Store 앱 조회', 'msstore', 'apps', 'get', productId), productId)
  log('Store 인증과 앱 접근 확인을 통과했어요.')
  // Up to here nothing in the Store has changed. Both other commands go through the same checks
  // first.
  if (command === 'check') return

  ensure(isPublished, '최초 Store 게시는 Partner Center에서 완료하세요. 이 명령은 게시된 앱의 업데이트용이에요.')
  if (command === 'submit') {
    ensure(hasDraft, '제출할 기존 초안이 없어요.')
    call('Store 초안 심사 제출', 'msstore', 'submission', 'publish', productId)
    return log('기존 초안을 새로 업로드하지 않고 심사에 제출했어요.')
  }
  // An upload would replace the draft, including manual edits.
  ensure(
    !hasDraft,
    '기존 Store 초안이 있어 신규 업로드를 중단했어요. 내용을 확인한 뒤 npm run store:submit으로 제출하세요.',
  )
  // With --noCommit the upload stays a draft, which a later submit command sends. Until then
  // another publish is refused by the check above.
  withUploadCopy(file, log, (copy) =>
    call('Store 패키지 업로드', 'msstore', 'publish', copy, '--appId', productId, ...(submit ? [] : ['--noCommit'])),
  )
  log(
    submit
      ? '패키지를 심사에 제출했어요. 인증 심사 결과는 Partner Center에서 확인하세요.'
      : '패키지를 초안으로 업로드했어요. 심사에는 제출하지 않았어요.',
  )
}

export const main = (values: string[]) => runStoreRelease(values)
