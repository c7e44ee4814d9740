/*
 * Runs the skill writer, the shops' sync and the review sweep against real files in a temporary
 * folder, with servers and conversations faked in memory. Most checks compare what a call returns
 * with what is then on disk. The sweep's test reads variables that it changes between sweeps, so
 * its steps depend on their order. The last test needs no files, as it calls pure functions.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { TranscriptItem } from '../shared/transcript.js'
import { createReviewSweep } from './review-sweep.js'
import { createShopSkills, type SkillServer } from './shop-skills.js'
import { MANIFEST, writeSkills } from './skill-files.js'
import { trimMessages, usesOf } from './skill-review.js'

let folder: string
// Vitest runs the returned function after each test, so no manifest or state file reaches the next
// one.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'skills-'))
  return () => rmSync(folder, { recursive: true })
})

const skill = (name: string, files = {}) => ({ name, files: { 'SKILL.md': name, ...files } })
/**
 * A dangling link has no stat result and drops out here, as do the manifests. Backslashes become
 * slashes so that the expected paths hold on Windows too.
 */
const filesThere = () =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => !path.endsWith(MANIFEST) && statSync(join(folder, path), { throwIfNoEntry: false })?.isFile())
    .map((path) => path.replaceAll('\\', '/'))
    .sort()

test("skills stay in their folders, and the user's own are never touched", () => {
  const mine = join(folder, '.claude/skills/mine')
  mkdirSync(mine, { recursive: true })
  writeFileSync(join(mine, 'SKILL.md'), 'my own')
  // The link's target doesn't exist. The name still counts as taken, because `writeSkills` looks
  // at the link itself and doesn't follow it.
  symlinkSync(join(folder, 'gone'), join(folder, '.claude/skills/linked'), 'junction')
  // Each path is dropped on its own: `bad` is still written, with just its SKILL.md. The empty
  // path normalizes to `.`, which names no file.
  const escapes = { '../evil': '', 'a/../../evil': '', '..\\evil': '', [join(folder, 'evil')]: '', '': '' }
  const offered = [skill('coupon'), skill('mine'), skill('linked'), skill('bad', escapes), skill('../x')]
  expect(writeSkills(folder, offered)).toEqual({ written: ['coupon', 'bad'], removed: [], skipped: ['mine', 'linked'] })
  expect(filesThere().filter((path) => !path.endsWith('/SKILL.md'))).toEqual([])
  expect(writeSkills(folder, [skill('coupon')]).removed).toEqual(['bad'])
  expect(filesThere()).toEqual([
    '.agents/skills/coupon/SKILL.md',
    '.claude/skills/coupon/SKILL.md',
    '.claude/skills/mine/SKILL.md',
  ])
  expect(readFileSync(join(mine, 'SKILL.md'), 'utf8')).toBe('my own')
})

test("skills written before a failure remain the app's to remove", () => {
  // `a` is written as a file, so creating a folder `a` for `a/b` throws. By then `good` is in the
  // first root, and the manifest saved in `finally` lists it, which lets the next call remove it.
  expect(() => writeSkills(folder, [skill('good'), skill('broken', { a: '', 'a/b': '' })])).toThrow()
  writeSkills(folder, [])
  expect(filesThere()).toEqual([])
})

const open = (listSkills: SkillServer['listSkills']) => {
  const skills = createShopSkills({ folderOf: (id) => join(folder, id), common: join(folder, 'common') })
  return { ...skills, sync: (tenantId: string) => skills.sync({ listSkills }, tenantId) }
}
/** The skills that the agents of a folder have. */
const skillsIn = (name: string) =>
  filesThere().flatMap((path) => (path.startsWith(`${name}/.claude/`) ? path.split('/')[3]! : []))

test("each shop's skills stay in its folder; a late answer, or one after the sign-out, is dropped", async () => {
  const answers: (() => void)[] = []
  // The length is read when an answer is released, not when it is requested: after three requests,
  // every name ends in 3.
  const skills = open(
    (id) => new Promise((resolve) => answers.push(() => resolve({ skills: [skill(`${id}-${answers.length}`)] }))),
  )
  const syncs = [skills.sync('t1'), skills.sync('t2'), skills.sync('t1')]
  for (const answer of answers.toReversed()) answer()
  await Promise.all(syncs)
  expect([skillsIn('t1'), skillsIn('t2')]).toEqual([['t1-3'], ['t2-3']])
  const late = skills.sync('t1')
  // Clearing forgets the newest request, so the pending one no longer matches and returns null
  // without writing.
  skills.clear('t1')
  answers.at(-1)!()
  expect([await late, skillsIn('t1'), skillsIn('t2')]).toEqual([null, [], ['t2-3']])
})

test('a shop keeps its skills while the server is away', async () => {
  let isAway = false
  const skills = open(async (id) => {
    if (isAway) throw new Error('away')
    return { skills: [skill(id)] }
  })
  await skills.sync('t1')
  isAway = true
  expect([await skills.sync('t1'), skillsIn('t1')]).toEqual([null, ['t1']])
})

test('the old folder of all shops has the skills of the one shop that works there, or none', async () => {
  const skills = open(async (id) => ({ skills: [skill(id)] }))
  skills.enterCommon('task 1', 't1')
  await Promise.all([skills.sync('t1'), skills.sync('t2')])
  expect(skillsIn('common')).toEqual(['t1'])
  skills.enterCommon('task 2', 't2')
  expect(skillsIn('common')).toEqual([])
  // Only t2 is left in the common folder, which is refilled from the skills already received,
  // without another request.
  skills.leaveCommon('task 1')
  expect(skillsIn('common')).toEqual(['t2'])
})

test('only new, quiet talk outside projects and private conversations is sent, once', async () => {
  const ids = [
    'unconnected',
    'refused',
    'project',
    'moved',
    'private',
    'busy',
    'pinned',
    'noted',
    'mixed',
    'absent',
    'taken over',
  ]
  const sent: string[] = []
  let turns = 1
  let failure: unknown = null
  const memberOf = (id: string) => ({ absent: 'm2', unconnected: 'm3' })[id] ?? 'm1'
  const unconnected = { reviewSkills: () => Promise.reject(Object.assign(new Error('no'), { code: 'offline' })) }
  const skills = createReviewSweep({
    stateFile: join(folder, 'state.json'),
    skillsOf: () => new Set(),
    serverFor({ memberId }) {
      if (memberId === 'm3') return unconnected
      if (memberId !== 'm1') return null
      return {
        async reviewSkills(body) {
          const { tenantId, messages, newUserTurns } = body as Record<string, unknown> & {
            messages: { text: string }[]
          }
          // A set `failure` hits every conversation of this member; with null, only `refused`
          // fails.
          const code = failure ?? (messages[0]?.text === 'refused' && 413)
          if (code) throw Object.assign(new Error('no'), { code })
          sent.push(`${messages[0]?.text} ${tenantId} ${newUserTurns}/${messages.length}`)
        },
      }
    },
    isPrivate: (id) => id === 'private',
    conversations: {
      list: () =>
        ids.map((id) => ({
          id,
          projectId: id === 'project' ? 'p' : null,
          updatedAt: id === 'busy' ? Date.now() : 1,
        })),
      load: (id) => ({
        items: Array<TranscriptItem>(turns).fill({ id: 'n', kind: 'user', text: id }),
        memberId: memberOf(id),
        // What another member has said before isn't sent.
        ...(id === 'taken over' && { memberFrom: 2 }),
        ...(id === 'pinned' && { tenantId: 't9' }),
      }),
    },
  })
  expect(await skills.sweep()).toBe(0)
  turns = 3
  for (const id of ['pinned', 'noted', 'mixed']) skills.noteTenant(id, 't1')
  skills.noteTenant('mixed', 't2')
  skills.noteProjectTurn('moved')
  // The loop assigns the outer `failure`. The first three codes are temporary and leave the
  // conversations unmarked, the fourth sweep sends them, and the fifth finds nothing new. The 413
  // is permanent, so `refused` is marked without being sent.
  for (failure of ['offline', 429, 500, null, null]) await skills.sweep()
  // The baseline counted 1 turn and there are now 3, hence 2 new of 3 messages. For `taken over`,
  // one message remains after the first two, which also caps the new turns at 1. The record's own
  // t9 wins over the noted t1.
  expect(sent).toEqual(['pinned t9 2/3', 'noted t1 2/3', 'mixed undefined 2/3', 'taken over undefined 1/1'])

  turns = 4
  // An unreadable state leads to a new baseline at 4 turns, so the second sweep has nothing to
  // send either.
  writeFileSync(join(folder, 'state.json'), '{"cut')
  expect([await skills.sweep(), await skills.sweep()]).toEqual([0, 0])
})

test('a review holds the newest messages that fit, and the skills that were used', () => {
  const messages = ['a', 'b', 'c'].map((letter) => ({ role: 'user' as const, text: letter.repeat(10) }))
  // With 15 characters, the newest message takes 10 and the next would make 20, so only one is
  // kept.
  expect([trimMessages(messages, { count: 2 }), trimMessages(messages, { chars: 15 })]).toEqual([
    messages.slice(1),
    messages.slice(2),
  ])
  const inputs = [
    { skill: 'quorlix:coupon' },
    { name: 'other' },
    { command: ['cat', '.agents/skills/report/SKILL.md'] },
    null,
  ]
  const items = [{ kind: 'tools', calls: inputs.map((rawInput) => ({ rawInput })) }]
  // The order is that of use, not that of the known set.
  expect(usesOf(items, new Set(['report', 'coupon', 'unused']))).toEqual(['coupon', 'report'])
})
