import { DEFAULT_MCP_URL } from '../../shared/product-constants.js'
import type { ResultStoreLimits } from './result-store.js'

export interface ProxySettings extends ResultStoreLimits {
  upstreamUrl: string
  tokenFile: string | null
  shopFile: string | null
  logFile: string | null
  /** Null: one client over the standard streams. */
  port: number | null
  /** The secret that HTTP callers must send. Null: any program of this computer may call. */
  secret: string | null
}

/** Reads the settings of the proxy's process; empty ones count as missing. */
export function readProxySettings(env: NodeJS.ProcessEnv): ProxySettings {
  const bytes = (name: string, otherwise: number) => {
    const value = Number(env[name] || otherwise)
    return Number.isFinite(value) ? value : otherwise
  }
  return {
    upstreamUrl: env.WRENFIELD_MCP_URL || DEFAULT_MCP_URL,
    tokenFile: env.WRENFIELD_PROXY_TOKEN_FILE || null,
    shopFile: env.WRENFIELD_PROXY_SHOP_FILE || null,
    logFile: env.WRENFIELD_PROXY_LOG || null,
    port: env.WRENFIELD_PROXY_HTTP_PORT ? Number(env.WRENFIELD_PROXY_HTTP_PORT) : null,
    secret: env.WRENFIELD_PROXY_SECRET || null,
    arrayBytes: bytes('WRENFIELD_PROXY_ARRAY_BYTES', 6_000),
    // Codex cuts the middle out of results above about 40 KB.
    listArrayBytes: bytes('WRENFIELD_PROXY_LIST_ARRAY_BYTES', 36_000),
    lastHandle: Number(env.WRENFIELD_PROXY_LAST_HANDLE) || 0,
    storeBytes: bytes('WRENFIELD_PROXY_STORE_BYTES', 32 * 1024 * 1024),
  }
}
