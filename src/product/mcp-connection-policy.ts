import type { TokenSource } from '../shared/app-state.js'

/** Whether a task may get the shop's tools, and from which login. */
export function createMcpConnectionPolicy({
  disabled = false,
  onDisabledChange = () => {},
}: {
  disabled?: boolean
  onDisabledChange?: (disabled: boolean) => void
} = {}) {
  let webSessionPinned = false
  function set(value: boolean) {
    disabled = value
    webSessionPinned = false
    onDisabledChange(value)
  }
  return {
    connect: () => set(false),
    disconnect: () => set(true),
    /** A task that ran on its web login never goes on with another login by itself. */
    selectSource(source: TokenSource) {
      if (source === 'web') webSessionPinned = true
    },
    canConnect: () => !disabled,
    canFallbackToOAuth: () => !disabled && !webSessionPinned,
  }
}

/** What to make of a session that has started: without the tools that it was given it is started once more. */
export function mcpStartOutcome({ expected = false, connected = false, retried = false }) {
  if (!expected || connected) return 'ready'
  return retried ? 'degraded' : 'retry'
}
