import { messageOf } from '../shared/message-of.js'
import type { Shell } from '../shell/shell.js'
import { accountTrayTemplate, type TrayActions, type TrayState } from './account-tray-menu.js'

const USAGE_REFRESH_MS = 60_000
const USAGE_RETRY_MS = 5_000
/** Some systems deliver one right click as both kinds of click. */
const CLICK_PAUSE_MS = 200

interface TrayOptions extends TrayActions {
  iconPath: string
  getState(): TrayState
  refresh(): Promise<unknown>
}

/** A Codex account can't be read while its session starts, which takes only a moment. */
const needsUsageRetry = ({ agentAccounts, accountUsage }: TrayState) =>
  agentAccounts.codex.accounts.some(({ id }) =>
    ['unavailable', 'loading'].includes(accountUsage.codex[id]?.status ?? 'loading'),
  )

/** The icon in the menu bar or notification area. Its menu is built for each click. */
export function createAccountTray(
  { Tray, Menu, nativeImage }: Pick<Shell, 'Tray' | 'Menu' | 'nativeImage'>,
  { iconPath, getState, activate, refresh, open }: TrayOptions,
  { platform = process.platform, now = Date.now } = {},
) {
  const image = nativeImage.createFromPath(iconPath)
  if (image.isEmpty()) throw new Error('트레이 아이콘을 불러오지 못했어요.')
  const size = platform === 'darwin' ? 18 : 24
  const tray = new Tray(image.resize({ width: size, height: size }))
  let usageRefreshing = false
  let refreshedAt = Number.NEGATIVE_INFINITY
  let clickedAt = Number.NEGATIVE_INFINITY

  async function refreshOnce() {
    if (usageRefreshing) return
    usageRefreshing = true
    await refresh().catch((error) => console.warn('[account-tray] 사용량을 확인하지 못했어요:', messageOf(error)))
    refreshedAt = now()
    usageRefreshing = false
  }

  function show() {
    if (now() - clickedAt < CLICK_PAUSE_MS) return
    clickedAt = now()
    const state = getState()
    if (now() - refreshedAt >= (needsUsageRetry(state) ? USAGE_RETRY_MS : USAGE_REFRESH_MS)) void refreshOnce()
    const items = accountTrayTemplate({ ...state, usageRefreshing }, { activate, refresh: refreshOnce, open })
    // Opened here instead of attached: with an attached menu some systems emit no click events.
    tray.popUpContextMenu(Menu.buildFromTemplate(items))
  }

  tray.setToolTip('렌필드 계정 및 사용량')
  tray.on('click', show)
  tray.on('right-click', show)
  return { destroy: () => tray.destroy() }
}
