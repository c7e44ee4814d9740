import { expect, it } from 'vitest'
import {
  FIGMA_MCP_URL,
  figmaFileKeyOf,
  figmaViewTarget,
  isFigmaMcpUrl,
  mentionsFigma,
  waitForConnected,
} from './figma-mcp.js'

const fileKey = 'AbCdEf0123456789'
const page = `https://www.figma.com/file/${fileKey}`
const call = (title: string, rawInput: unknown, sessionUpdate = 'tool_call') => ({ sessionUpdate, title, rawInput })
const code = (text: string) => call('execute', { code: text })

it.each([
  [
    call('mcp__figma__get_design', { fileKey, nodeId: '12:34' }),
    { fileKey, nodeId: '12:34', url: `${page}?node-id=12-34` },
  ],
  [call('mcp.figma.get', { server: 'figma', arguments: { fileKey } }), { fileKey, nodeId: null, url: page }],
  [call('figma_get', { file_key: fileKey, node_id: 'x' }, 'tool_call_update'), { fileKey, nodeId: 'x', url: page }],
  [
    code(`await tools.figma.get({ fileKey: "${fileKey}", node_id : '1:2' })`),
    { fileKey, nodeId: '1:2', url: `${page}?node-id=1-2` },
  ],
  [code(`await tools.figma.get({ fileKey: key })`), null],
  [code(`await tools.browser.open({ fileKey: "${fileKey}" })`), null],
  [call('Bash', { fileKey }), null],
  [call('mcp__figma__get_design', { fileKey: '../../settings' }), null],
  [call('figma', { fileKey }, 'agent_message_chunk'), null],
  [call('figma', null), null],
])('finds the file that a call works on: %j', (update, target) => {
  expect(figmaViewTarget(update)).toEqual(target)
})

it('knows one file by all its pages, on its own host only', () => {
  const addresses = [
    `https://www.figma.com/board/${fileKey}/Name?node-id=1-2`,
    `https://figma.com/design/${fileKey}`,
    `https://figma.com.example.com/design/${fileKey}`,
    `https://notfigma.com/design/${fileKey}`,
    'https://figma.com/design/short',
    'figma',
  ]
  expect(addresses.map(figmaFileKeyOf)).toEqual([fileKey, fileKey, null, null, null, null])
})

it('tells its address and talk about it from others', () => {
  const urls = [FIGMA_MCP_URL, ` ${FIGMA_MCP_URL.toUpperCase()}/ `, `${FIGMA_MCP_URL}//`, `${FIGMA_MCP_URL}/../x`, null]
  expect(urls.map(isFigmaMcpUrl)).toEqual([true, true, false, false, false])
  const texts = [
    '피그잼 카드 옮겨줘',
    'Figma 파일 열어줘',
    'https://www.figma.com/board/x',
    '광고 성과 알려줘',
    'configmap',
  ]
  expect(texts.map(mentionsFigma)).toEqual([true, true, true, false, false])
})

it('waits for a login until it is there, or nobody waits', async () => {
  const statuses = ['failed', 'needs-auth', 'connected'] as const
  let checks = 0
  const check = () => {
    const status = statuses[checks++]
    if (!status || status === 'failed') throw new Error('연결이 끊겼어요')
    return status
  }
  expect(await waitForConnected(check as () => 'connected', { intervalMs: 1 })).toBe(true)

  const stop = new AbortController()
  const waiting = waitForConnected(() => 'needs-auth', { signal: stop.signal, onTick: () => stop.abort() })
  expect(await waiting).toBe(false)
  expect(await waitForConnected(() => 'connected', { signal: stop.signal })).toBe(false)
  expect(await waitForConnected(() => 'pending', { intervalMs: 1, timeoutMs: 5 })).toBe(false)
})
