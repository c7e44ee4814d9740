import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { MenuItem, Shell } from '../shell/shell.js'
import { createAccountTray } from './account-tray.js'
import type { TrayState } from './account-tray-menu.js'
import { emptyUsage, usageOf } from './usage-record.js'

const weekly = usageOf([
  { limitId: 'codex', limitName: null, durationMinutes: 10_080, usedPercent: 27, resetsAt: null },
])

function openTray() {
  const state: TrayState = {
    opencode: {
      accounts: [
        { id: 'a', label: '팀 &\n하나' },
        { id: 'b', label: '팀 둘' },
      ],
      activeId: 'a',
    },
    agentAccounts: {
      codex: { accounts: [{ id: 'default', label: '기본' }], activeId: 'default' },
      claude: { accounts: [], activeId: null, unsupported: true },
    },
    accountUsage: { claude: {}, opencode: {}, codex: { default: emptyUsage('unavailable') } },
    accountChangePending: [],
  }
  const menus: MenuItem[][] = []
  const icon = Object.assign(new EventEmitter(), { setToolTip() {}, popUpContextMenu: menus.push.bind(menus) })
  const shell = {
    Tray: new Proxy(class {}, { construct: () => icon }),
    Menu: { buildFromTemplate: (items: MenuItem[]) => items },
    nativeImage: { createFromPath: () => ({ isEmpty: () => false, resize: () => ({}) }) },
  } as unknown as Shell
  const actions = { activate: vi.fn(), refresh: vi.fn(async () => {}), open: vi.fn() }
  let time = 0
  createAccountTray(shell, { iconPath: '', getState: () => state, ...actions }, { now: () => time })
  async function clickAt(moment: number, kind = 'click') {
    time = moment
    icon.emit(kind)
    await new Promise(setImmediate)
    return menus.at(-1)!
  }
  return { state, menus, clickAt, ...actions }
}

test('the menu lists every account with its usage, and switches to the one that is chosen', async () => {
  const { state, clickAt, activate } = openTray()
  state.accountUsage.codex.default = { ...weekly, checkedAt: new Date(2030, 9, 30, 15, 5).getTime() }
  state.accountChangePending = [{ vendor: 'codex' }, { vendor: 'codex' }]
  const menu = await clickAt(0)
  expect(menu.map(({ label = '—', checked }) => (checked ? `✓ ${label}` : label))).toEqual([
    ...['OpenCode', '✓ 팀 && 하나', '    사용량 확인 중…', '팀 둘', '    사용량 확인 중…', '—'],
    ...['Claude', '이 컴퓨터의 Claude 로그인', '    사용량 확인 중…', '—'],
    ...['Codex', '현재 작업을 마친 뒤 선택한 계정이 적용돼요', '✓ 기본', '    주간: 27% 사용됨'],
    ...[
      '    확인: 10. 30. 오후 3:05',
      '—',
      '사용량 확인 중… 다시 열면 최신값이 보여요',
      '사용량 새로고침',
      '계정 설정 열기',
    ],
  ])
  menu.find(({ label }) => label === '팀 둘')?.click?.()
  expect(activate).toHaveBeenCalledWith('opencode', 'b')
})

test('opening refreshes after a minute, sooner while a Codex value is missing; a double click opens once', async () => {
  const { state, menus, clickAt, refresh } = openTray()
  const refreshesAfter = async (moment: number) => (await clickAt(moment)) && refresh.mock.calls.length
  await clickAt(0, 'right-click')
  expect([await refreshesAfter(0), menus.length]).toEqual([1, 1])
  expect([await refreshesAfter(4_700), await refreshesAfter(5_000)]).toEqual([1, 2])
  state.accountUsage.codex.default = weekly
  expect([await refreshesAfter(64_700), await refreshesAfter(65_000)]).toEqual([2, 3])
})
