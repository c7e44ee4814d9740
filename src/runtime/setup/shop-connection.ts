import { refuse } from '../../shared/result.js'
import type { TaskParts } from '../features/task-parts.js'
import type { SetupWindow } from './setup-window.js'

/** Handles the setup window's requests about the shop: its login view, the connection check and the tool list. */
export function createShopConnection(
  parts: Pick<TaskParts, 'task' | 'runtime' | 'requests' | 'cleanUp' | 'shop' | 'sessions' | 'webApp'>,
  window: SetupWindow,
) {
  const { task, runtime, requests, sessions, webApp } = parts
  const { link } = parts.shop
  const isConnected = () => link.canConnect() && task.state.get().wrenfield.status === 'connected'

  requests.handle('setup.wrenfieldCheck', async () => {
    await link.refreshWrenfieldState()
    const { wrenfield } = task.state.get()
    // The chat page then announces that the tools reconnect by themselves.
    if (wrenfield.error && sessions.current) sessions.reconnectShop()
    return wrenfield
  })

  requests.handle('setup.wrenfieldTools', async () => {
    if (!isConnected()) return refuse('렌필드를 먼저 연결해 주세요.')
    const { startGen } = sessions
    const { tools, isOutdated } = await link.listTools()
    if (isOutdated || startGen !== sessions.startGen || !isConnected()) {
      return refuse('연결이 바뀌었어요. 도구 목록을 다시 조회해 주세요.')
    }
    if (!tools) return refuse('도구 목록을 불러오지 못했어요. 새로고침해 주세요.')
    task.state.set({ wrenfield: { toolCount: tools.length } })
    return { ok: true, tools }
  })

  requests.handle('setup.wrenfieldOpenLogin', () => {
    const wasDisconnected = !link.canConnect()
    link.allow()
    const opened = window.openWrenfieldLoginEmbed(runtime)
    // After the tools were only disconnected, the member is still signed in and no cookie will change.
    if (wasDisconnected) void link.refreshWrenfieldState().then(() => isConnected() && closeLogin())
    return opened
  })

  requests.handle('setup.wrenfieldCloseLogin', () => {
    window.closeWrenfieldLoginEmbed()
    return { ok: true }
  })

  function closeLogin() {
    if (window.hasLoginEmbed(runtime)) window.closeWrenfieldLoginEmbed()
  }
  parts.cleanUp.push(closeLogin)

  return {
    signedIn() {
      if (!window.hasLoginEmbed(runtime)) return
      // First: the home page renews the cookie, which would trigger this handler again.
      closeLogin()
      void webApp.load()
      void link.refreshWrenfieldState()
    },
  }
}
