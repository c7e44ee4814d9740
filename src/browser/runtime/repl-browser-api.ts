/*
 * Turns calls on `browser` and on tab objects into tool requests, sent through the `request`
 * function it is given. Opening a page resolves with a tab object built from the returned `tabId`,
 * and that object adds the ID to what it sends later. A tab holds no other state, so one made by
 * `getTab` from a known ID works like one that came from `open`.
 */
import { inspect } from 'node:util'

/** Sends a request of the running cell, and resolves with what `pick` takes from the outcome's data. */
export type Request = (
  tool: string,
  args: object,
  pick?: (data: Record<string, unknown>) => unknown,
) => Promise<unknown>

function waitCondition(condition: unknown): object {
  // A string that starts with `#`, `.` or `[` becomes a selector, other strings become text:
  // `#cart` gives `{ selector: '#cart' }`, `Pay` gives `{ text: 'Pay' }`.
  if (typeof condition === 'string') return /^[#.[]/.test(condition) ? { selector: condition } : { text: condition }
  return typeof condition === 'object' && condition !== null ? condition : { code: String(condition) }
}

/** The `browser` object of a cell. Arguments are forwarded unchanged: the host validates them. */
export function createBrowserApi(request: Request) {
  function getTab(tabId: unknown) {
    // The spread comes first, so `tabId` and `action` win over fields of the same name in the
    // caller's options.
    const act = (action: string, args: object = {}) => request('browser_act', { ...args, tabId, action })
    return Object.freeze({
      id: tabId,
      snapshot: (options?: object) => request('browser_snapshot', { ...options, tabId }),
      goto: (url: unknown) => act('navigate', { url }),
      click: (ref: unknown) => act('click', { ref }),
      fill: (ref: unknown, text: unknown) => act('fill', { ref, text }),
      select: (ref: unknown, value: unknown) => act('select', { ref, value }),
      // A single file and a list both arrive as a list: `'a.png'` becomes `['a.png']`.
      upload: (ref: unknown, files: unknown) => act('upload', { ref, files: [files].flat() }),
      press: (key: unknown, ref?: unknown) => act('press', { key, ref: ref ?? undefined }),
      scroll: (deltaY: unknown) => act('scroll', { deltaY }),
      // A function travels as source text wrapped in a call, `() => 1` as `(() => 1)()`, so it
      // can't use the cell's variables.
      evaluate: (code: unknown, options?: object) =>
        act('evaluate', { code: typeof code === 'function' ? `(${code})()` : String(code), ...options }),
      clickText: (text: unknown, options?: object) => act('clickText', { text, ...options }),
      clickAt: (x: unknown, y: unknown) => act('clickAt', { x, y }),
      waitFor: (condition: unknown, options?: object) => act('waitFor', { ...waitCondition(condition), ...options }),
      back: () => act('back'),
      forward: () => act('forward'),
      reload: () => act('reload'),
      screenshot: () => request('browser_screenshot', { tabId }, ({ png }) => png),
      close: () => request('browser_close', { tabId }),
      [inspect.custom]: () => `BrowserTab(${tabId})`,
    })
  }

  return Object.freeze({
    tabs: () => request('browser_tabs', {}, ({ tabs }) => tabs),
    open: (url: unknown) => request('browser_open', { url }, ({ tabId }) => getTab(tabId)),
    getTab,
  })
}
