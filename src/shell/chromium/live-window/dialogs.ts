/*
 * Turns requests for message boxes and for open and save dialogs into questions for the live
 * window, and turns the raw answers into results. Each method hands `questions.ask` a description
 * to draw, the result that means cancelled, and a function that checks the answer and returns
 * undefined for one that doesn't fit. The two file dialogs start from `beginning` and `listFolder`
 * and share `lastFolder`, which moves with each accepted choice. The save dialog also goes through
 * `showMessageBox` before it returns a path that already exists.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { endingOf } from '../../file-ending.js'
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../../shell.js'
import { listFolder } from './folder-listing.js'
import type { Questions } from './questions.js'

/** The initial folder and file name of a dialog. A path that doesn't exist is a proposed file name. */
async function beginning(path: string | undefined, usual: string) {
  // A relative path hangs below the usual folder: `a.txt` with `/home/u` gives `/home/u/a.txt`.
  // Without a path, the usual folder itself is the result.
  const whole = path && isAbsolute(path) ? resolve(path) : join(usual, path ?? '')
  if ((await stat(whole).catch(() => null))?.isDirectory()) return { folder: whole, name: '' }
  // If the parent is gone too, the dialog starts at home but keeps the proposed name.
  return { folder: existsSync(dirname(whole)) ? dirname(whole) : homedir(), name: basename(whole) }
}

const isPath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value)

/** Message boxes and file dialogs, shown in the live window. */
export function createDialogs(questions: Questions) {
  /** Where the user last chose something, for dialogs without a folder of their own. */
  let lastFolder = homedir()

  const showMessageBox = (window: number | null, options: MessageBoxOptions) => {
    const buttons = options.buttons?.length ? options.buttons : ['확인']
    const last = buttons.length - 1
    // Without a `cancelId`, a button labelled like a refusal is the cancel button.
    const no = buttons.findIndex((button) => /^(취소|아니요|아니오|닫기|나중에|cancel|no)$/i.test(button.trim()))
    // An explicit `cancelId` wins, even 0. Without one, `['Save', 'No', 'Help']` gives 1 by its
    // label, and `['A', 'B', 'C']` gives 2, the last.
    const cancelId = options.cancelId ?? (no >= 0 ? no : buttons.length === 1 ? 0 : last)
    return questions.ask(
      window,
      {
        kind: 'message',
        tone: options.type ?? 'none',
        message: options.message,
        detail: options.detail ?? '',
        buttons,
        defaultId: options.defaultId ?? 0,
        cancelId,
      },
      { response: cancelId },
      (answer) => (typeof answer === 'number' && answer in buttons ? { response: answer } : undefined),
      options.signal,
    )
  }

  const showOpenDialog = async (window: number | null, options: OpenDialogOptions) => {
    const wants = new Set(options.properties ?? ['openFile'])
    const { folder, name } = await beginning(options.defaultPath, lastFolder)
    const folders = wants.has('openDirectory')
    const nothing = { canceled: true, filePaths: [] as string[] }
    return questions.ask(
      window,
      {
        kind: 'open',
        title: options.title ?? (folders ? '폴더 선택' : '파일 열기'),
        button: folders ? '선택' : '열기',
        folders,
        files: wants.has('openFile') || !folders,
        several: wants.has('multiSelections'),
        newFolder: wants.has('createDirectory'),
        types: options.filters ?? [],
        listing: await listFolder(folder),
        selected: name,
      },
      nothing,
      (answer) => {
        if (answer === null) return nothing
        if (!Array.isArray(answer) || answer.length === 0 || !answer.every(isPath)) return undefined
        // Reached only by an accepted answer, so cancelling leaves the folder as it was. Of
        // several paths, the first decides.
        lastFolder = dirname(answer[0]!)
        return { canceled: false, filePaths: wants.has('multiSelections') ? answer : answer.slice(0, 1) }
      },
    )
  }

  const showSaveDialog = async (window: number | null, options: SaveDialogOptions) => {
    let path = options.defaultPath
    const ending = endingOf(path ?? '')
    // With `report.pdf` proposed, `notes` becomes `notes.pdf`, while `notes.txt` keeps its own
    // ending.
    const complete = (chosen: string) => (ending && !endingOf(chosen) ? `${chosen}.${ending}` : chosen)
    // Declining to replace a file starts another round from the path just chosen, so its folder
    // and name are offered again.
    while (true) {
      const { folder, name } = await beginning(path, lastFolder)
      const chosen = await questions.ask(
        window,
        {
          kind: 'save',
          title: '저장',
          button: '저장',
          listing: await listFolder(folder),
          name,
        },
        '',
        (answer) => (answer === null ? '' : isPath(answer) ? complete(resolve(answer)) : undefined),
      )
      if (!chosen) return { canceled: true, filePath: '' }
      path = chosen
      lastFolder = dirname(chosen)
      if (!existsSync(chosen)) return { canceled: false, filePath: chosen }
      const { response } = await showMessageBox(window, {
        type: 'warning',
        message: `'${basename(chosen)}' 파일이 이미 있어요. 바꿀까요?`,
        detail: '바꾸면 지금 있는 파일의 내용은 사라져요.',
        buttons: ['바꾸기', '취소'],
        defaultId: 1,
        cancelId: 1,
      })
      // Only the first button replaces the file; cancelling the warning gives 1 and returns to the
      // save dialog.
      if (response === 0) return { canceled: false, filePath: chosen }
    }
  }

  return { showMessageBox, showOpenDialog, showSaveDialog }
}
