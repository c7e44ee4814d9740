/*
 * Lets the user pick files, folders or a name to save under, in folders that the browser itself
 * can't read. Going to another folder calls `on.list`, and nothing changes on screen until
 * `showListing` receives the new listing and draws it. The listing and the file type determine the
 * visible entries; rows are built and marked by their index among these, so both must stay in
 * step. Chosen entries are kept as bare names and joined with the folder's path when answering.
 * The dialog doesn't close itself: `on.answer` gets the result, or null on cancelling.
 */
import type { FileType, FolderEntry, Listing, Question } from '../protocol.js'
import { button, element } from './elements.js'

type FileQuestion = Extract<Question, { kind: 'open' | 'save' }>

/**
 * The separator is derived from the folder. A root such as `C:\` already ends with one, so `a.txt`
 * gives `C:\a.txt` without a doubled backslash.
 */
const join = (folder: string, name: string) => {
  const separator = folder.includes('\\') ? '\\' : '/'
  return folder.endsWith(separator) ? folder + name : folder + separator + name
}

/**
 * Both sides are lowercased, so `Photo.JPG` fits `jpg`. The dot is part of the comparison: `myjpg`
 * doesn't fit.
 */
const fits = (name: string, { extensions }: FileType) =>
  extensions.includes('*') || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`))

/** A file dialog for the folders of the app's machine. */
export function createFileDialog(
  dialog: HTMLDialogElement,
  question: FileQuestion,
  on: { answer(answer: unknown): void; list(path: string): void; makeFolder(path: string, name: string): void },
) {
  const saving = question.kind === 'save'
  const several = question.kind === 'open' && question.several
  const onlyFolders = question.kind === 'open' && !question.files
  let { listing } = question
  let chosen = new Set<string>(question.kind === 'open' && question.selected ? [question.selected] : [])
  const fileTypes = question.kind === 'open' ? question.types : []
  let type = fileTypes[0]

  dialog.className = 'files'
  const heading = element('h2', '', question.title)
  heading.id = `${dialog.id}-title`
  dialog.setAttribute('aria-labelledby', heading.id)

  const up = button('위로', 'button', () => listing.parent !== null && on.list(listing.parent))
  const home = button('홈', 'button', () => on.list(''))
  const path = element('output', 'path')
  path.setAttribute('aria-label', '지금 폴더')
  const list = element('div', 'list')
  list.setAttribute('role', 'listbox')
  list.setAttribute('aria-label', '파일과 폴더')
  list.setAttribute('aria-multiselectable', String(several))
  list.tabIndex = 0
  const problem = element('p', 'problem')
  problem.setAttribute('role', 'alert')
  const name = element('input', 'name')
  name.setAttribute('aria-label', '파일 이름')
  name.value = question.kind === 'save' ? question.name : ''
  const types = element('select', 'types')
  types.setAttribute('aria-label', '파일 종류')
  types.append(...fileTypes.map((one) => new Option(one.name)), new Option('모든 파일'))
  types.addEventListener('change', () => {
    // The last option, for all files, lies one past the end of `fileTypes`. The lookup then gives
    // undefined, which `shown` takes as no filter.
    type = fileTypes[types.selectedIndex]
    draw()
  })
  const newFolder = element('form', 'new-folder')
  const folderName = element('input')
  folderName.setAttribute('aria-label', '새 폴더 이름')
  folderName.placeholder = '새 폴더 이름'
  const make = element('button', 'button', '만들기')
  newFolder.append(folderName, make)
  newFolder.hidden = true
  newFolder.addEventListener('submit', (event) => {
    // Submitting the form would otherwise make the browser navigate away from the page.
    event.preventDefault()
    on.makeFolder(listing.path, folderName.value)
    newFolder.hidden = true
    folderName.value = ''
  })
  const offersFolder = saving || (question.kind === 'open' && question.newFolder)
  const showNewFolder = button('새 폴더', 'button ghost', () => {
    newFolder.hidden = false
    folderName.focus()
  })

  // Saving answers with one path, opening with an array of paths. With nothing chosen, the current
  // folder itself is the answer if folders are allowed; otherwise nothing happens and the dialog
  // stays.
  const answer = () => {
    if (saving) {
      const wanted = name.value.trim()
      // A separator in the name would make the joined path point into another folder.
      if (!wanted || /[\\/]/.test(wanted)) {
        problem.textContent = '파일 이름을 확인해 주세요. / 와 \\ 는 쓸 수 없어요.'
        return name.focus()
      }
      return on.answer(join(listing.path, wanted))
    }
    if (chosen.size > 0) return on.answer([...chosen].map((one) => join(listing.path, one)))
    if (question.folders) on.answer([listing.path])
  }
  const accept = button(question.button, 'button primary', answer)

  const shown = () =>
    listing.entries.filter((entry) => entry.folder || (!onlyFolders && (!type || fits(entry.name, type))))
  const enter = (entry: FolderEntry) => {
    if (entry.folder) on.list(join(listing.path, entry.name))
    else answer()
  }
  // In a save dialog, or where only files are wanted, a folder can be marked as active and
  // entered, but doesn't become part of the answer.
  const canChoose = (entry: FolderEntry) => (entry.folder ? question.kind === 'open' && question.folders : true)

  /** Where a range begins: the last entry that was chosen without Shift. */
  let start = ''
  const chooseAll = (entries: FolderEntry[]) => {
    chosen = new Set(entries.filter(canChoose).map((one) => one.name))
  }
  const choose = (entry: FolderEntry, { more = false, range = false } = {}) => {
    const entries = shown()
    // Sorted, so that a range works in both directions: from place 5 to a click on 2 gives [2, 5],
    // and the slice takes the four entries 2 to 5. If the start is no longer visible, its -1 sorts
    // first and the range is treated as a plain choice.
    const places = [entries.findIndex((one) => one.name === start), entries.indexOf(entry)].sort((a, b) => a - b)
    if (several && range && places[0]! >= 0) {
      chooseAll(entries.slice(places[0], places[1]! + 1))
      // `start` stays as it is, so the next Shift click spans from the same entry again.
      return mark(entry)
    }
    start = entry.name
    // Where one entry is allowed, this also empties the set for a Ctrl click, which therefore
    // selects and can't deselect.
    if (!more || !several) chosen.clear()
    if (saving && !entry.folder) name.value = entry.name
    if (canChoose(entry)) {
      if (more && chosen.has(entry.name)) chosen.delete(entry.name)
      else chosen.add(entry.name)
    }
    mark(entry)
  }

  let active: FolderEntry | undefined
  // Updates the existing rows instead of redrawing them, which would replace the row between the
  // two clicks of a double click.
  const mark = (entry: FolderEntry | undefined) => {
    active = entry
    const rows = [...list.children] as HTMLElement[]
    shown().forEach((one, index) => {
      const row = rows[index]
      row?.setAttribute('aria-selected', String(chosen.has(one.name)))
      row?.classList.toggle('active', one === entry)
      if (one !== entry || !row) return
      list.setAttribute('aria-activedescendant', row.id)
      row.scrollIntoView({ block: 'nearest' })
    })
    // Opening needs a choice unless the current folder can be the answer. Saving leaves the button
    // enabled, because `answer` checks the name and explains the problem.
    accept.disabled = !saving && chosen.size === 0 && !(question.kind === 'open' && question.folders)
  }

  function draw() {
    path.textContent = listing.path
    path.title = listing.path
    up.disabled = listing.parent === null
    const entries = shown()
    problem.textContent =
      listing.error || (entries.length > 0 ? '' : onlyFolders ? '안에 다른 폴더가 없어요.' : '비어 있어요.')
    list.replaceChildren(
      ...entries.map((entry, index) => {
        const row = element('div', entry.folder ? 'row folder' : 'row', entry.name)
        row.id = `${dialog.id}-${index}`
        row.setAttribute('role', 'option')
        row.addEventListener('click', (event) =>
          choose(entry, { more: event.ctrlKey || event.metaKey, range: event.shiftKey }),
        )
        // The two clicks before this event may have toggled the entry with Ctrl held. Choosing it
        // plainly makes it the sole choice before it is entered.
        row.addEventListener('dblclick', () => {
          choose(entry)
          enter(entry)
        })
        return row
      }),
    )
    mark(entries.find((entry) => chosen.has(entry.name)))
  }

  let typed = { text: '', at: 0 }
  list.addEventListener('keydown', (event) => {
    const entries = shown()
    const here = active ? entries.indexOf(active) : -1
    // With no active entry `here` is -1: ArrowDown gives 0, and ArrowUp gives -2, which is clamped
    // to 0 below. In an empty list the lookup finds nothing.
    const to = { ArrowDown: here + 1, ArrowUp: here - 1, Home: 0, End: entries.length - 1 }[event.key]
    if (to !== undefined) {
      const entry = entries[Math.max(0, Math.min(entries.length - 1, to))]
      if (entry) choose(entry, { range: event.shiftKey })
    } else if (event.key === 'Enter') {
      if (active) enter(active)
      else answer()
    } else if (event.key === 'Backspace') {
      if (listing.parent !== null) on.list(listing.parent)
    } else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
      // Letters typed in quick succession form a prefix: "r" and then "e" within 800 ms search for
      // "re". The time counts from the previous key, and a longer pause starts afresh.
      typed = {
        text: (event.timeStamp - typed.at < 800 ? typed.text : '') + event.key.toLowerCase(),
        at: event.timeStamp,
      }
      const entry = entries.find((one) => one.name.toLowerCase().startsWith(typed.text))
      if (entry) choose(entry)
    } else return
    event.preventDefault()
  })
  dialog.addEventListener('keydown', (event) => {
    // Compares the physical key, because another layout or an input method can report a different
    // character. Text inputs keep their own select-all.
    if (event.code !== 'KeyA' || !(event.ctrlKey || event.metaKey) || event.target instanceof HTMLInputElement) return
    // Otherwise the browser marks the whole dialog's text.
    event.preventDefault()
    if (!several) return
    chooseAll(shown())
    mark(active)
  })
  name.addEventListener('keydown', (event) => {
    // The Enter that confirms an IME composition must not answer the dialog.
    if (event.key === 'Enter' && !event.isComposing) answer()
  })
  dialog.addEventListener('cancel', (event) => {
    // Escape would close the dialog at once; the caller gets null instead and decides about
    // closing.
    event.preventDefault()
    on.answer(null)
  })

  const way = element('div', 'way')
  way.append(up, home, path)
  const row = element('footer')
  if (fileTypes.length > 0) row.append(types)
  if (offersFolder) row.append(showNewFolder)
  row.append(
    element('span', 'space'),
    button('취소', 'button', () => on.answer(null)),
    accept,
  )
  dialog.append(heading, way, ...(saving ? [name] : []), list, problem, newFolder, row)
  draw()

  return {
    focus() {
      if (!saving) return list.focus()
      name.focus()
      // Selects the name without its extension: 6 characters of `report.pdf`. A leading dot, as in
      // `.env`, doesn't count as an extension, so the whole name is selected.
      name.setSelectionRange(0, name.value.lastIndexOf('.') > 0 ? name.value.lastIndexOf('.') : name.value.length)
    },
    showListing(next: Listing) {
      // Names are relative to the folder, so they lose their meaning in another one. A new listing
      // of the same folder keeps the choice.
      if (next.path !== listing.path) chosen = new Set()
      listing = next
      draw()
    },
  }
}
