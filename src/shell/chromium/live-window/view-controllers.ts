/*
 * Keeps one controller per view, made of its input dispatcher, its view script connection and its
 * file chooser handler. Each call of `set` opens controllers for new ids, keeps those that exist
 * and disposes of those whose view is gone. Reports travel the other way, scaled by the view's
 * current zoom before they reach `onReport`.
 */
import type { OpenDialogOptions } from '../../shell.js'
import type { DrawnView } from '../surface.js'
import { answerFileChoosers } from './file-choosers.js'
import type { Place, ViewReport } from './protocol.js'
import { createViewInput } from './view-input.js'
import { connectViewScript } from './view-script.js'

interface ViewController {
  input: ReturnType<typeof createViewInput>
  viewScript: ReturnType<typeof connectViewScript>
  dispose(): void
}

/** Converts CSS pixels of a zoomed page to window pixels. */
function inWindowPixels(report: ViewReport, zoom: number): ViewReport {
  // At zoom 1.5 a place at x 100 that is 40 wide moves to x 150 and becomes 60 wide. Reports
  // without a place pass unchanged.
  if (zoom === 1 || !('place' in report)) return report
  const grow = (place: Place | null) =>
    place && { x: place.x * zoom, y: place.y * zoom, width: place.width * zoom, height: place.height * zoom }
  const place = grow(report.place)
  return report.about === 'caret' ? { ...report, place, field: grow(report.field) } : { ...report, place }
}

/** Forwards the user's input to each view's page and receives its reports. */
export function createViewControllers(
  script: string,
  onReport: (view: number, report: ViewReport) => void,
  chooseFiles: (options: OpenDialogOptions) => Promise<{ filePaths: string[] }>,
  focusedView: () => number | null,
) {
  const controllers = new Map<number, ViewController & { view: DrawnView }>()

  const open = (first: DrawnView) => {
    // Read at each call, because `set` stores a newer view object while the input and the script
    // were given the first one. It is 1 until `open` has returned and the entry is stored.
    const zoom = () => controllers.get(first.id)?.view.zoom ?? 1
    const input = createViewInput(first, zoom)
    const viewScript = connectViewScript(
      first,
      script,
      (report) => onReport(first.id, inWindowPixels(report, zoom())),
      focusedView() === first.id,
    )
    const stopChoosers = answerFileChoosers(first, chooseFiles)
    const dispose = () => {
      input.dispose()
      viewScript.dispose()
      stopChoosers()
    }
    return { input, viewScript, dispose }
  }

  return {
    get: (view: number): ViewController | undefined => controllers.get(view),
    /** Updates the set of views. */
    set(views: readonly DrawnView[]) {
      // A known id keeps its controller and gets only the new view; `open` runs just for an
      // unknown id.
      for (const view of views) controllers.set(view.id, { ...(controllers.get(view.id) ?? open(view)), view })
      for (const [id, controller] of controllers) {
        if (views.some((view) => view.id === id)) continue
        controller.dispose()
        controllers.delete(id)
      }
    },
  }
}

export type ViewControllers = ReturnType<typeof createViewControllers>
