import { isIP } from 'node:net'

/** By the path alone: the login page carries the admin's address in its query. */
export const isAdminPage = (url: string) =>
  URL.canParse(url) && /^\/(disp\/admin|admin\/php)\//.test(new URL(url).pathname)

/** The login may redirect between the hosts of its own domain only. */
export function isOnSiteOf(loginUrl: string, address: string) {
  if (!URL.canParse(address)) return false
  const [login, { protocol, hostname }] = [new URL(loginUrl), new URL(address)]
  const labels = login.hostname.split('.')
  const site = labels.length > 2 && !isIP(login.hostname) ? labels.slice(1).join('.') : login.hostname
  return protocol === login.protocol && (hostname === site || hostname.endsWith(`.${site}`))
}

/**
 * Whether a page belongs to the shop: its web app, or its Cafe24 admin with the login. Other shops' pages are on
 * Cafe24's hosts, too, but not below the admin's paths.
 */
export function isShopPage(url: string, { webApp, login }: { webApp: string; login: string }): boolean {
  if (!URL.canParse(url)) return false
  const { origin, pathname, port } = new URL(url)
  if (origin === new URL(webApp).origin) return true
  const { origin: loginOrigin, pathname: loginPath, port: loginPort } = new URL(login)
  if (origin === loginOrigin && pathname === loginPath) return true
  return port === loginPort && isOnSiteOf(login, url) && isAdminPage(url)
}
