import { el } from './element.js'
import { askToLeave } from './parts.js'

export interface Page {
  title: string
  content: Node[]
}

/** The location of a view, with its navigation functions. */
export interface Place {
  id: number
  query: URLSearchParams
  /** Aborted when the user leaves the view. */
  signal: AbortSignal
  go: (path: string) => void
  /** Saves a choice in the URL, so that it survives a reload, and renders the view again. */
  choose: (name: string, value: string) => void
}

export type View = (place: Place) => Promise<Page>

const nothing = () => false
let hasUnsavedWork = nothing
/** Confirms leaving the current page while `check` reports unsaved changes. */
export const guardLeaving = (check: () => boolean) => {
  hasUnsavedWork = check
}

let lastWritten: HTMLElement | null = null

/** Returns true if the page may be left. Asks the user if there are unsaved changes, who else goes on writing. */
export async function mayLeave() {
  if (hasUnsavedWork() && !(await askToLeave())) {
    lastWritten?.focus()
    return false
  }
  hasUnsavedWork = nothing
  return true
}

/** Lists that are scrolled by themselves stay where they were, as far as the next content has them too. */
function replaceContent(main: HTMLElement, content: Node[]) {
  const scrolled = [...main.querySelectorAll('[id]')].map(({ id, scrollTop }) => ({ id, scrollTop }))
  main.replaceChildren(...content)
  for (const { id, scrollTop } of scrolled) {
    if (scrollTop > 0) document.getElementById(id)?.scrollTo(0, scrollTop)
  }
}

/** Shows the view that belongs to the address, and follows links without loading the document again. */
export function createRouter(options: {
  main: HTMLElement
  routes: [path: string, view: View][]
  onShown: (path: string) => void
}) {
  const { main, routes, onShown } = options
  let running = new AbortController()
  let shownPath = ''

  const viewOf = (path: string) => {
    const id = /\/(\d+)(?=\/|$)/.exec(path)?.[1]
    const pattern = id === undefined ? path : path.replace(`/${id}`, '/:id')
    return { id: Number(id), view: routes.find(([route]) => route === pattern)?.[1] }
  }

  function showMessage(title: string, text: string, action: Node) {
    main.replaceChildren(el('div', { class: 'empty tall' }, el('h1', {}, title), el('p', {}, text), action))
  }

  async function show(reason: 'visit' | 'choice' | 'refresh' = 'visit') {
    running.abort()
    running = new AbortController()
    const { signal } = running
    const path = location.pathname
    const { id, view } = viewOf(path)
    const isNew = path !== shownPath
    const isRefresh = reason === 'refresh' && !isNew
    main.ariaBusy = 'true'
    const place: Place = {
      id,
      signal,
      query: new URLSearchParams(location.search),
      go: (to) => void go(to),
      async choose(name, value) {
        if (!(await mayLeave())) return
        const query = new URLSearchParams(location.search)
        query.set(name, value)
        history.replaceState(null, '', `${path}?${query}`)
        await show('choice')
      },
    }
    onShown(path)
    const wasUnsaved = hasUnsavedWork
    hasUnsavedWork = nothing
    try {
      if (!view) {
        document.title = '없는 페이지 · 렌필드'
        showMessage(
          '없는 페이지예요',
          '주소가 바뀌었거나 지워진 페이지예요.',
          el('a', { href: '/dashboard', class: 'button' }, '홈으로'),
        )
        return
      }
      // The page before stays until the next one is ready. Someone may have begun to write in it meanwhile.
      const page = await view(place)
      if (signal.aborted) return
      if (isRefresh && wasUnsaved()) {
        hasUnsavedWork = wasUnsaved
        return
      }
      const focused = reason === 'visit' ? '' : document.activeElement?.id
      document.title = `${page.title} · 렌필드`
      replaceContent(main, page.content)
      if (focused) document.getElementById(focused)?.focus()
      else if (isNew && shownPath !== '') {
        scrollTo(0, 0)
        main.focus({ preventScroll: true })
      }
    } catch (error) {
      if (signal.aborted) return
      if (isRefresh) {
        // What is on the page is still worth more than a message.
        hasUnsavedWork = wasUnsaved
        return
      }
      const text = error instanceof Error ? error.message : String(error)
      showMessage('불러오지 못했어요', text, el('button', { class: 'button', click: () => void show() }, '다시 시도'))
    } finally {
      if (!signal.aborted) {
        main.ariaBusy = 'false'
        shownPath = path
      }
    }
  }

  async function go(path: string) {
    if (!(await mayLeave())) return
    history.pushState(null, '', path)
    await show()
  }

  main.addEventListener('input', ({ target }) => {
    lastWritten = target as HTMLElement
  })
  document.addEventListener('click', (event) => {
    const link = (event.target as Element).closest('a')
    const isPlain = event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey
    if (!link || !isPlain || event.defaultPrevented || link.origin !== location.origin || link.hasAttribute('download'))
      return
    event.preventDefault()
    void go(link.pathname + link.search)
  })
  addEventListener('popstate', async () => {
    const wanted = location.pathname + location.search
    if (hasUnsavedWork()) {
      history.pushState(null, '', shownPath)
      if (!(await mayLeave())) return
      history.replaceState(null, '', wanted)
    }
    await show()
  })
  addEventListener('beforeunload', (event) => {
    if (hasUnsavedWork()) event.preventDefault()
  })

  return {
    show,
    /** Reads the page's data again, unless that would lose something the user is writing. */
    refresh: () => (hasUnsavedWork() ? undefined : show('refresh')),
  }
}
