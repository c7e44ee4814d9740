import { PREPARING } from '../request.js'
import type { Scenario, Step } from './scenario.js'
import { refOf } from './screen-requests.js'

/** Tools have names in Latin letters, so "도구 목록을 보여 줘" stays an ordinary request. */
const TOOL_LINE = /^도구\s+([A-Za-z][\w.-]*)(?:\s+([^\s가-힣].*))?$/

/** The lines at the prompt's end. The app's context precedes them and may quote earlier requests. */
function toolLines(prompt: string) {
  const lines = prompt.split('\n').map((line) => line.trim())
  return lines.slice(lines.findLastIndex((line) => !TOOL_LINE.test(line)) + 1)
}

/** `"ref":"@button 저장"` stands for that element's reference in the latest of the results that lists it. */
const withRefs = (line: string, results: string[]) =>
  line.replace(/"ref": ?"@(\w+) ([^"]+)"/g, (written, role, name) => {
    const ref = results.map((result) => refOf(result, `${role} "${name}"`)).findLast(Boolean)
    return ref ? `"ref":"${ref}"` : written
  })

/** Parses a line into its tool call, or into a sentence about the error. */
function readLine(line: string): Step {
  const [, tool = '', json = '{}'] = TOOL_LINE.exec(line)!
  // These don't count as a step, so the script would call them for ever.
  if (PREPARING.has(tool)) return { say: `${tool} 도구는 직접 부를 수 없어요.` }
  const unreadable = { say: `${tool} 도구의 인자를 읽지 못했어요. JSON 객체를 한 줄로 써 주세요.` }
  try {
    return json.startsWith('{') ? { call: [{ tool, input: JSON.parse(json) }] } : unreadable
  } catch {
    return unreadable
  }
}

/** The fence is longer than any run of backticks in the text. */
function codeBlock(text: string) {
  const longest = (text.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}text\n${text}\n${fence}`
}

/** `도구 <name> <JSON>` calls exactly that tool. Several lines run in sequence; each result is shown in a code block. */
export const TOOL_LINES: Scenario = {
  name: 'tool lines',
  when: new RegExp(TOOL_LINE.source.replace('^', '(?:^|\\n)')),
  steps({ prompt, results }) {
    const calls = toolLines(prompt).map((line, index) => readLine(withRefs(line, results.slice(0, index))))
    const refusal = calls.find((step) => 'say' in step)
    return refusal ? [refusal] : [...calls, { say: ({ results }) => results.map(codeBlock).join('\n\n'), by: 2_000 }]
  },
}
