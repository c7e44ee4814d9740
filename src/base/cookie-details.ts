import type { ShellCookie } from '../shell/shell.js'

/** An address to which the cookie is sent. */
export const cookieUrl = ({ secure, domain = '', path = '/' }: ShellCookie) =>
  `${secure ? 'https' : 'http'}://${domain.replace(/^\./, '')}${path}`

/** What writes a cookie into another store as the browser got it, but without its expiry. */
export function cookieDetails(cookie: ShellCookie) {
  const { name, value, domain = '', path = '/', hostOnly, secure, httpOnly, sameSite } = cookie
  return { url: cookieUrl(cookie), name, value, path, secure, httpOnly, sameSite, ...(!hostOnly && { domain }) }
}
