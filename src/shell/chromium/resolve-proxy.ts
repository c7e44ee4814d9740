/** The proxy that Chromium uses for an address according to the environment, in the format of a PAC script. */
export function resolveProxy(address: string, env: NodeJS.ProcessEnv): string {
  const { protocol, hostname } = new URL(address)
  const setting = (name: string) => env[name] || env[name.toUpperCase()] || ''
  const isExempt = setting('no_proxy')
    .split(/[,;\s]+/)
    .filter(Boolean)
    .map((rule) => rule.replace(/^\*?\./, ''))
    .some((rule) => rule === '*' || hostname === rule || hostname.endsWith(`.${rule}`))
  const named = setting(`${protocol.slice(0, -1)}_proxy`) || setting('all_proxy')
  const proxy = named && !isExempt ? URL.parse(named.includes('://') ? named : `http://${named}`) : null
  if (!proxy) return 'DIRECT'
  const [kind, port] = { 'http:': ['PROXY', 80], 'https:': ['HTTPS', 443] }[proxy.protocol] ?? ['SOCKS5', 1080]
  return `${kind} ${proxy.hostname}:${proxy.port || port}`
}
