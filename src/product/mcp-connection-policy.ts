import type { TokenSource } from '../shared/app-state.js'

/** Decides whether a task may use the shop's tools, and with which login. */
export function createMcpConnectionPolicy({
  disabled = false,
  webSessionPinned = false,
  onDisabledChange = () => {},
}: {
  disabled?: boolean
  /** The task has used its web login before. */
  webSessionPinned?: boolean
  onDisabledChange?: (disabled: boolean) => void
} = {}) {
  function set(value: boolean) {
    disabled = value
    onDisabledChange(value)
  }
  return {
    connect: () => set(false),
    disconnect: () => set(true),
    /** A task that has used its web login never switches to another login by itself. */
    selectSource(source: TokenSource) {
      if (source === 'web') webSessionPinned = true
    },
    /** The user has consented to another login in this task. */
    consented() {
      webSessionPinned = false
    },
    canConnect: () => !disabled,
    canFallbackToOAuth: () => !disabled && !webSessionPinned,
  }
}

/** Evaluates a started session: one that lacks its shop tools is started again once. */
export function mcpStartOutcome({ expected = false, connected = false, retried = false }) {
  if (!expected || connected) return 'ready'
  return retried ? 'degraded' : 'retry'
}
