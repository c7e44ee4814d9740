// Asks one agent a file of questions about a shop, and writes a scored report. `npm run eval`.
import { once } from 'node:events'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { childProcesses } from '../base/child-processes.js'
import { authorize } from '../product/login/oauth.js'
import { createProxyProcess } from '../product/proxy-process.js'
import { profiledUrl } from '../product/search-profile.js'
import { messageOf } from '../shared/message-of.js'
import { DEFAULT_MCP_URL } from '../shared/product-constants.js'
import { isVendorId } from '../shared/sessions.js'
import { readOptions, runCommand, writeReport } from './command-line.js'
import { loadCoverage, loadQuestions } from './eval-questions.js'
import { type EvalReport, runEval } from './eval-run.js'
import { assertReadOnlyTools, assertWriteEvalTenant, fetchMcpToolList, validateMcpUrl } from './token-checks.js'

function parseArgs(values: readonly string[]) {
  const options = readOptions(values, ['vendor', 'questions', 'output', 'coverage'])
  const { vendor = 'codex', questions, output = 'eval-report.json', coverage } = options
  if (!questions) throw new Error('--questions <질문 파일> 은 필수예요.')
  if (!isVendorId(vendor)) throw new Error(`알 수 없는 벤더: ${vendor} (claude | codex)`)
  return { vendor, questions, output, coverage }
}

/** The address is always an argument of its own, and never meets a shell. */
function browserCommand(platform: NodeJS.Platform, url: string) {
  if (platform === 'win32') return { command: 'rundll32.exe', args: ['url.dll,FileProtocolHandler', url] }
  return { command: platform === 'darwin' ? 'open' : 'xdg-open', args: [url] }
}

async function openBrowser(url: string) {
  const { command, args } = browserCommand(process.platform, url)
  // once rejects if the emitter reports 'error' before 'spawn', so a command that cannot start
  // becomes a readable message. Waiting for 'spawn' means that the browser's exit is not awaited.
  await once(childProcesses.startForUser(command, args), 'spawn').catch(() => {
    throw new Error(`기본 브라우저를 열 수 없어요: ${command}`)
  })
}

/** The token stays in memory. */
async function authorizeReading(mcpUrl: string) {
  console.log('평가용 읽기 전용 OAuth를 브라우저에서 연결해 주세요.')
  // The predicate accepts scopes that end in ":read" and turns down the others.
  return (await authorize(mcpUrl, openBrowser, (scope) => scope.endsWith(':read'))).accessToken
}

/**
 * The token goes to the proxy through its environment, while the agents' own sessions get an empty
 * value for the same variable. The mode is fixed when the proxy starts, so it holds for the whole
 * run.
 */
const startLocalProxy = ({ mcpUrl, token, writeMode }: { mcpUrl: string; token: string; writeMode: boolean }) =>
  createProxyProcess({
    mcpUrl,
    env: { WRENFIELD_MCP_TOKEN: token, WRENFIELD_PROXY_EVAL_MODE: writeMode ? 'write' : 'read' },
  }).start()

/** A run takes long and may cost money: its report is never lost. */
function saveReport(output: string, report: EvalReport) {
  try {
    writeReport(output, report)
  } catch (error) {
    // A fresh temporary folder keeps the file name free of clashes. The error is still thrown
    // after the spare copy is written, so the command fails although the report exists, and the
    // message tells where it lies.
    const spare = join(mkdtempSync(join(tmpdir(), 'wfd-eval-report-')), basename(output))
    writeReport(spare, report)
    throw new Error(`${messageOf(error)}. 리포트는 여기에 두었어요: ${spare}`)
  }
}

const computeExitCode = ({ summary }: EvalReport) => (summary.failed > 0 ? 1 : 0)

await runCommand('평가 러너 오류: ', async (values) => {
  // Whatever can be refused here is refused before any request.
  const { vendor, output, ...files } = parseArgs(values)
  const coverage = loadCoverage(files.coverage)
  const mcpUrl = validateMcpUrl(process.env.WRENFIELD_MCP_URL || DEFAULT_MCP_URL)
  const questions = loadQuestions(files.questions)
  // Creating the folder now shows an output path that cannot be made before the questions are
  // asked, not after.
  mkdirSync(dirname(output), { recursive: true })

  // An empty variable counts as absent because of ||, and the browser login then starts.
  const token = process.env.WRENFIELD_MCP_TOKEN || (await authorizeReading(mcpUrl))
  const tenant = process.env.WRENFIELD_EVAL_WRITE_TENANT
  const tools = await fetchMcpToolList({ mcpUrl, token })
  // A set tenant turns on write mode, and the token must pass assertWriteEvalTenant for it.
  // Without a tenant the tool list itself must pass assertReadOnlyTools. Either check throws
  // before the proxy starts, so no agent is asked anything with a token that failed.
  if (tenant) {
    await assertWriteEvalTenant({ mcpUrl, token }, tenant)
    console.log(`쓰기 평가 모드: ${tenant} 몰 한정, 발송류 금지, dry_run 강제, 허용 목록 밖 쓰기 금지.`)
  } else {
    assertReadOnlyTools(tools)
  }

  const writeMode = Boolean(tenant)
  const entry = await startLocalProxy({ mcpUrl, token, writeMode })
  // An entry with a url gets the address adapted to the vendor; an entry without one is passed on
  // unchanged.
  const mcpServers = ['url' in entry ? { ...entry, url: profiledUrl(vendor, entry.url) } : entry]
  // The token is listed as a secret because answers and error texts may quote it; runEval replaces
  // it throughout the report before returning it.
  const report = await runEval({ vendor, questions, coverage, tools, writeMode, mcpServers, secrets: [token] })
  // Saving comes before the closing lines, so the path printed below is one that was really
  // written.
  saveReport(output, report)
  const { total, passed, failed } = report.summary
  console.log(`총 ${total}개 중 ${passed} 성공, ${failed} 실패. 리포트: ${output}`)
  return computeExitCode(report)
})
