/*
 * Runs prepareWorkspace on a temporary folder and reads the results back from disk, as an agent
 * would. The first test covers which files are replaced, the others what the instructions say: the
 * chart example, the creative command and the browser advice. The hooks make and remove the folder
 * around each test, so no test sees files of another.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { chartFromJson } from '../renderer/chat/log/chart-card.js'
import { prepareWorkspace } from './agent-workspace.js'
import { creatives } from './instructions/creatives.js'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'agent-workspace-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const instructions = (options?: Parameters<typeof prepareWorkspace>[1]) =>
  readFileSync(join(prepareWorkspace(folder, options), 'AGENTS.md'), 'utf8')

it('replaces its own files and leaves everything else', () => {
  mkdirSync(join(folder, '.claude', 'skills'), { recursive: true })
  writeFileSync(join(folder, '.claude', 'settings.json'), '{"permissions":{"deny":["Bash"]}}')
  writeFileSync(join(folder, 'CLAUDE.md'), '# 손으로 고친 글')
  writeFileSync(join(folder, '메모.md'), '사용자의 메모')

  expect(prepareWorkspace(folder)).toBe(folder)
  const read = (name: string) => readFileSync(join(folder, name), 'utf8')
  expect(readdirSync(folder).sort()).toEqual(['.claude', 'AGENTS.md', 'CLAUDE.md', '메모.md'])
  expect(readdirSync(join(folder, '.claude')).sort()).toEqual(['settings.json', 'skills'])
  // The list of denied tools is gone because the settings are overwritten whole, not merged.
  expect([read('메모.md'), read('.claude/settings.json')]).toEqual(['사용자의 메모', '{}\n'])
  expect(read('CLAUDE.md')).toMatch(/^# 렌필드 에이전트 지침\n/)
  expect(read('AGENTS.md')).toBe(read('CLAUDE.md'))
})

it('teaches charts that the chat draws', () => {
  // The dot matches no line break, so an example is found when its JSON stands on one line, as
  // cardExample writes it.
  const examples = [...instructions().matchAll(/^```chart\n(.*)\n```$/gm)].map(([, json]) => chartFromJson(json))
  expect(examples).toEqual([expect.stringContaining('<figure class="chart">')])
})

it('gives the creative command as JSON, so that a Windows path survives, and has agents wait for it in PowerShell', () => {
  expect(instructions({ creativeCommand: ['C:\\App\\app.exe', '--crm-creative'] })).toContain(
    '\n로컬 합성 실행 인자: ["C:\\\\App\\\\app.exe","--crm-creative"]\n',
  )
  // The platform is passed in, so both answers can be checked on one machine.
  const waits = (platform: NodeJS.Platform) => creatives([], platform).join().includes('`| Out-String`')
  expect([waits('win32'), waits('darwin')]).toEqual([true, false])
})

it.each([
  ['connected', /^- 브라우저 작업에는 davev 도구를 먼저 쓴다/],
  ['cli-missing', /Zizad 설정 › Developers에서 CLI를 설치/],
  ['absent', /^- 앱의 업무 탭은 browser_tabs/],
] as const)('names the browser to begin with when Zizad is %s', (davev, first) => {
  const lines = instructions({ davev }).split('\n')
  // section joins wrapped lines, so the davev advice and its browser_* fallback form one line, and
  // that line comes before the advice on work tabs.
  expect(lines.find((line) => line.includes('browser_'))).toMatch(first)
})
