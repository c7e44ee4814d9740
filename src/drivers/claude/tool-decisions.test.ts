/*
 * These tests run tool decisions with a fake user and a fake permission policy, and check what
 * Claude gets back for ordinary tools, questions and plans. The last test uses the plan memory
 * directly, with real files in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { AskRequest, AskResponse, PendingToolCall } from '../../shared/sessions.js'
import { createPlanMemory } from './plan-file.js'
import { createToolDecisions } from './tool-decisions.js'

const folder = mkdtempSync(join(tmpdir(), 'plans-'))
const plansFolder = join(folder, 'plans')
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * `response` is what the user answers to each request; null stands for no answer. The requests and
 * tool calls are recorded, so a test can also check that nobody was asked.
 */
function decisions(response: AskResponse | null = null) {
  const asked: AskRequest[] = []
  const calls: PendingToolCall[] = []
  const plans = createPlanMemory()
  const decide = createToolDecisions(
    {
      askUser: async (request) => {
        asked.push(request)
        return response
      },
      requestPermission: async (call) => {
        calls.push(call)
        // The title of a shell call is its command, which lets the policy refuse just this one.
        return call.title !== 'rm -rf /'
      },
    },
    plans,
  )
  return { decide, plans, asked, calls }
}

it('lets the policy decide about tools, with the files that they touch', async () => {
  const { decide, calls } = decisions()
  const input = { file_path: '/shop/a.md', content: '' }
  expect(await decide('Write', input, { toolUseID: 't1' })).toEqual({ behavior: 'allow', updatedInput: input })
  expect(await decide('Bash', { command: 'rm -rf /' }, { toolUseID: 't2' })).toEqual({
    behavior: 'deny',
    message: '사용자가 이 도구 실행을 허용하지 않았어요.',
  })
  expect(calls[0]).toEqual({
    toolCallId: 't1',
    title: 'Write /shop/a.md',
    kind: 'edit',
    locations: [{ path: '/shop/a.md' }],
    status: 'pending',
    rawInput: input,
  })
})

it('hands the answers to Claude by the words of their questions', async () => {
  const question = { question: '__proto__', options: [{ label: '쿠폰', description: '할인' }, { label: '' }, null] }
  const input = { questions: [question, { question: '남은 것?' }, { header: '질문 없음' }, 'x'], more: 1 }
  // In an object literal, `__proto__: …` would set the prototype. `Object.fromEntries` creates a
  // real property, and the result must keep it as one too.
  const given = Object.fromEntries([['__proto__', ['쿠폰', '직접 쓴 답']]])
  const { decide, asked } = decisions({ answers: given })
  const result = await decide('AskUserQuestion', input)
  expect(result).toEqual({
    behavior: 'allow',
    updatedInput: { ...input, answers: Object.fromEntries([['__proto__', '쿠폰, 직접 쓴 답']]) },
  })
  // The entry without a question and the plain string are dropped, as are the options that are
  // null or have an empty label.
  expect(asked).toMatchObject([
    {
      kind: 'question',
      questions: [
        { id: '__proto__', options: [{ label: '쿠폰', description: '할인' }], allowOther: true, secret: false },
        { id: '남은 것?', header: '', options: [], multiSelect: false },
      ],
    },
  ])

  const refusal = { behavior: 'deny', message: expect.stringContaining('답하지 않았어요') }
  expect(await decisions().decide('AskUserQuestion', input)).toEqual(refusal)
  const none = decisions({ answers: {} })
  expect(await none.decide('AskUserQuestion', { questions: [{}] })).toEqual(refusal)
  // Without a usable question, the refusal comes before the user is asked.
  expect(none.asked).toEqual([])
})

it.each<[AskResponse | null, object]>([
  [{ approved: true }, { behavior: 'allow', updatedInput: { plan: '# 계획' } }],
  [
    { approved: false, feedback: '짧게' },
    { behavior: 'deny', message: '사용자가 계획 수정을 요청했어요: 짧게' },
  ],
  [null, { behavior: 'deny', message: expect.stringContaining('승인하지 않았어요') }],
])('answers a plan with what the user says: %j', async (response, expected) => {
  expect(await decisions(response).decide('ExitPlanMode', { plan: '# 계획' })).toEqual(expected)
})

it('finds the plan that was written last, and reads no other file', async () => {
  mkdirSync(plansFolder, { recursive: true })
  const path = join(plansFolder, 'a.md')
  const secret = join(folder, 'secret.md')
  writeFileSync(path, '옛 계획')
  writeFileSync(secret, '비밀')
  const { plans } = decisions()
  const plan = () => plans.planOf({ planFilePath: secret })

  // `secret.md` lies next to the `plans` folder, not in it, so its path is rejected before the
  // file is opened.
  expect(await plan()).toBe('')
  plans.noteWrite('Write', { file_path: path, content: '새 계획' })
  plans.noteWrite('Write', { file_path: secret, content: '비밀' })
  // The noted text wins over the older one on disk, and the write to `secret.md` has not replaced
  // it.
  expect(await plan()).toBe('새 계획')
  plans.noteWrite('Edit', { file_path: path, new_string: '조각' })
  // An edit contains only a fragment, so the noted text is discarded and the file is read.
  expect(await plan()).toBe('옛 계획')
  writeFileSync(path, '가'.repeat(70_000))
  // Each of these characters takes 3 bytes. The read stops after 65,537 of them, one more than the
  // limit, which is how the cut is noticed.
  const cut = `${'가'.repeat(65_536)}\n\n…`
  expect(await plan()).toBe(cut)
  plans.noteWrite('Write', { file_path: path, content: '가'.repeat(70_000) })
  expect(await plan()).toBe(cut)
  mkdirSync(join(plansFolder, 'folder.md'))
  // The path has the right form, but it is a folder. A new memory is needed, since `plans` would
  // return its noted text first.
  expect(await createPlanMemory().planOf({ planFilePath: join(plansFolder, 'folder.md') })).toBe('')
})
