/*
 * Builds the shell around the pages: section links, shop switch, member menu, an empty main
 * element and the notice line. createFrame replaces the whole body and returns main together with
 * markSection, which highlights the link that belongs to a path. Switching shops and signing out
 * follow the same order: ask mayLeave, write to the server, then load a new page in full.
 */
import type { Account } from '../../data/records.js'
import { el, type IconName, icon } from './element.js'
import { attempt, select } from './parts.js'
import { write } from './requests.js'
import { mayLeave } from './router.js'

/**
 * The order matters beyond the menu. shopSwitch takes the last entry that the address starts with,
 * so a path that extends another must come after it, as /dashboard/meta does after /dashboard.
 */
const SECTIONS: [path: string, name: string, icon: IconName][] = [
  ['/dashboard', '홈', 'home'],
  ['/orders', '주문', 'order'],
  ['/crm/campaigns', '캠페인', 'campaign'],
  ['/crm/coupons', '쿠폰', 'coupon'],
  ['/crm/messages', '메시지', 'message'],
  ['/dashboard/meta', '광고', 'ads'],
  ['/creatives', '소재함', 'picture'],
  ['/video', '영상 편집', 'video'],
  ['/reports', '리포트', 'report'],
]

/** The desktop app chooses the theme itself. */
const isInDesktopApp = 'wrenfieldDesktop' in window

declare const wrenfieldDesktop: { openAde(): void }
/**
 * The global is touched only on a click, because it does not exist outside the desktop app;
 * memberMenu adds the button only there.
 */
const openChangePanel = () => wrenfieldDesktop.openAde()

function switchTheme() {
  const theme = document.documentElement.classList.contains('dark') ? 'light' : 'dark'
  localStorage.setItem('theme', theme)
  // Browsers send storage events only to other documents, so this one is dispatched by hand for
  // listeners in the same page. The function itself changes the stored value, not the class.
  dispatchEvent(new StorageEvent('storage', { key: 'theme', newValue: theme }))
}

function shopSwitch({ tenant, shops }: Account) {
  if (shops.length === 1) return el('b', { class: 'shop' }, tenant.koreanName)
  const control = select(
    'shop',
    shops.map(({ id, koreanName }) => [id, koreanName]),
    tenant.tenantId,
  )
  control.ariaLabel = '쇼핑몰'
  control.className = 'shop'
  const change = attempt(async () => {
    // Read before the select is set back below. If the user stays or the write fails, the select
    // already shows the shop that is still open.
    const shopId = control.value
    // What is unsaved belongs to the shop that is open now.
    control.value = tenant.tenantId
    if (!(await mayLeave())) return
    // A failed write ends here with the notice from attempt, so the page loads anew only after the
    // server has accepted the shop. From /crm/messages/12 it then goes to /crm/messages.
    await write('/api/session/shop', { shopId })
    // Details of one shop mean nothing in the other.
    location.assign(SECTIONS.findLast(([path]) => location.pathname.startsWith(path))?.[0] ?? '/dashboard')
  })
  control.addEventListener('change', change)
  return control
}

function memberMenu({ name, role, email }: Account) {
  const signOut = attempt(async () => {
    if (!(await mayLeave())) return
    await write('/api/auth/sign-out')
    location.assign('/login')
  })
  return [
    el(
      'button',
      { class: 'member', popovertarget: 'member-menu', 'aria-label': `${name} 계정 메뉴` },
      el('span', { class: 'face', 'aria-hidden': 'true' }, name.slice(1)),
      el('span', { class: 'member-name' }, name),
      icon('more'),
    ),
    el(
      'div',
      { id: 'member-menu', popover: 'auto' },
      el('p', {}, el('b', {}, `${name} · ${role}`), email),
      !isInDesktopApp && el('button', { click: switchTheme }, icon('moon'), '화면 테마 바꾸기'),
      isInDesktopApp &&
        el('button', { click: openChangePanel, popovertarget: 'member-menu' }, icon('report'), '개발 도구판'),
      el('button', { click: signOut }, icon('leave'), '로그아웃'),
    ),
  ]
}

/** The frame around every page: sections, shop and member. */
export function createFrame(account: Account) {
  const links = SECTIONS.map(([path, name, picture]) => el('a', { href: path }, icon(picture), el('span', {}, name)))
  // The tabindex of -1 lets script move the focus here without adding a stop for the Tab key.
  const main = el('main', { tabindex: -1, id: 'main' })
  document.body.replaceChildren(
    el(
      'nav',
      { class: 'sections', 'aria-label': '메뉴' },
      el(
        'a',
        { class: 'brand', href: '/dashboard', 'aria-label': '렌필드 홈' },
        el('img', { src: '/assets/theme/wren.svg', alt: '' }),
        el('span', {}, '렌필드'),
      ),
      ...links,
    ),
    el('div', { class: 'top' }, shopSwitch(account), ...memberMenu(account)),
    main,
    el('div', { id: 'notice', role: 'status' }),
  )
  return {
    main,
    markSection(path: string) {
      // The longest match wins: /dashboard/meta fits both /dashboard and itself, and only the
      // latter is marked. The added slash keeps /orders from matching a path such as /orders-old.
      const section = SECTIONS.map(([start]) => start)
        .filter((start) => path === start || path.startsWith(`${start}/`))
        .sort((one, other) => other.length - one.length)[0]
      for (const link of links) {
        // Without a matching section this holds for no link, so the old mark is cleared
        // everywhere.
        if (link.pathname === section) link.ariaCurrent = 'page'
        else link.ariaCurrent = null
      }
    },
  }
}
