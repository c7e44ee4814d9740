import type { OpenDialogOptions } from '../../shell.js'
import type { DrawnView } from '../surface.js'
import { answerFileChoosers } from './file-choosers.js'
import type { Place, ViewReport } from './protocol.js'
import { createViewInput } from './view-input.js'
import { createViewCompanion } from './view-script.js'

interface Seat {
  input: ReturnType<typeof createViewInput>
  companion: ReturnType<typeof createViewCompanion>
  dispose(): void
}

/** A zoomed page counts in larger pixels than the window. */
function inWindowPixels(report: ViewReport, zoom: number): ViewReport {
  if (zoom === 1 || !('place' in report)) return report
  const grow = (place: Place | null) =>
    place && { x: place.x * zoom, y: place.y * zoom, width: place.width * zoom, height: place.height * zoom }
  const place = grow(report.place)
  return report.about === 'caret' ? { ...report, place, field: grow(report.field) } : { ...report, place }
}

/** For each view, what passes the person's doings on to its page and hears from it. */
export function createSeats(
  script: string,
  onReport: (view: number, report: ViewReport) => void,
  chooseFiles: (options: OpenDialogOptions) => Promise<{ filePaths: string[] }>,
) {
  const seats = new Map<number, Seat & { view: DrawnView }>()

  const open = (first: DrawnView) => {
    const zoom = () => seats.get(first.id)?.view.zoom ?? 1
    const input = createViewInput(first, zoom)
    const companion = createViewCompanion(first, script, (report) => onReport(first.id, inWindowPixels(report, zoom())))
    const stopChoosers = answerFileChoosers(first, chooseFiles)
    const dispose = () => {
      input.dispose()
      companion.dispose()
      stopChoosers()
    }
    return { input, companion, dispose }
  }

  return {
    get: (view: number): Seat | undefined => seats.get(view),
    /** Takes the views as they are now. */
    set(views: readonly DrawnView[]) {
      for (const view of views) seats.set(view.id, { ...(seats.get(view.id) ?? open(view)), view })
      for (const [id, seat] of seats) {
        if (views.some((view) => view.id === id)) continue
        seat.dispose()
        seats.delete(id)
      }
    },
  }
}

export type Seats = ReturnType<typeof createSeats>
