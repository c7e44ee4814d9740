/*
 * Checks how the app's OpenCode settings are laid over the user's own. The table calls
 * `opencodeConfigContent` directly and compares the JSON text, so the order of keys is tested too.
 * The other tests go through `contentOf`, which runs a whole launch on an environment that already
 * holds user settings and returns the merged result, parsed.
 */
import { expect, it } from 'vitest'
import { opencodeConfigContent, opencodeLaunch, REVIEW_DENIED_PERMISSIONS } from './opencode-launch.js'

const skill = { 'skill*': { 'customize-opencode': 'deny' } }
const question = 'deny'

// In the first four rows nothing usable is found, so the app's rules stand alone. In the last, the
// user's `question` is dropped and her "*" stays ahead of the app's rules.
it.each([
  { title: 'no settings', own: undefined, content: { permission: { ...skill, question } } },
  { title: 'broken ones', own: '{"model":', content: { permission: { ...skill, question } } },
  { title: 'a list', own: '[1]', content: { permission: { ...skill, question } } },
  { title: 'rules that are none', own: '{"permission":"allow"}', content: { permission: { ...skill, question } } },
  {
    title: 'the user’s own',
    own: '{"model":"a/b","mcp":{"x":{}},"permission":{"question":"allow","bash":"ask","*":"allow"}}',
    content: { model: 'a/b', mcp: { x: {} }, permission: { bash: 'ask', '*': 'allow', ...skill, question } },
  },
])('lays its settings over $title', ({ own, content }) => {
  // The order counts: the last matching rule applies.
  expect(opencodeConfigContent(own)).toBe(JSON.stringify(content))
})

const contentOf = (own: object, reviewReadOnly: boolean) => {
  const env = { PATH: '/bin', OPENCODE_CONFIG_CONTENT: JSON.stringify(own) }
  const launch = opencodeLaunch(
    { command: '/opt/opencode' },
    env,
    { args: ['acp'], env: {} as never },
    { reviewReadOnly },
  )
  // The launch must build a new environment and leave the caller's as it was.
  expect(env.OPENCODE_CONFIG_CONTENT).toBe(JSON.stringify(own))
  expect(launch).toMatchObject({
    command: '/opt/opencode',
    args: ['acp'],
    env: { PATH: '/bin', OPENCODE_DISABLE_AUTOUPDATE: '1' },
  })
  return JSON.parse(launch.env.OPENCODE_CONFIG_CONTENT!)
}

it('brings the Figma server, unless the user has one', () => {
  expect(contentOf({}, false).mcp).toEqual({ figma: { type: 'remote', url: 'https://mcp.figma.com/mcp' } })
  const own = { mcp: { figma: { type: 'local', command: ['figma'] } } }
  expect(contentOf(own, false).mcp).toEqual(own.mcp)
})

it('lets a review read, whatever the user allows elsewhere', () => {
  const agent = { build: { permission: { bash: 'allow' } } }
  const own = { permission: { bash: 'allow', read: 'ask' }, agent, default_agent: 'build' }
  const denied = Object.fromEntries(REVIEW_DENIED_PERMISSIONS.map((name) => [name, 'deny']))
  const content = contentOf(own, true)
  // `bash` gives way to the denial, while `read` isn't on the denied list and stays "ask". A
  // review gets no `mcp` either, since `toEqual` would report it.
  expect(content).toEqual({
    permission: { read: 'ask', ...skill, ...denied, question },
    agent: { ...agent, 'wrenfield-review': { mode: 'primary', permission: { '*_*': 'deny', ...denied } } },
    default_agent: 'wrenfield-review',
  })
})
