import type { VideoJobSnapshot, VideoProjectSummary, VideoRenderPiece } from '../video.js'
import { event, notice, type PageSide, taskRequest } from './operations.js'

const product = ['product'] as const

/** What the shop's web page may ask of the app. The page is remote: nothing else is open to it. */
export const wrenfieldDesktop = {
  openAde: notice<[]>({ from: product }),
  reportPath: notice<[report: { path: string }]>({ from: product }),
  listProjects: taskRequest<[], VideoProjectSummary[]>(product),
  getProject: taskRequest<[id: string], VideoProjectSummary>(product),
  listJobs: taskRequest<[], VideoJobSnapshot[]>(product),
  render: taskRequest<[id: string, preset: 'preview' | 'final'], VideoJobSnapshot>(product),
  cancel: taskRequest<[jobId: string], VideoJobSnapshot>(product),
  /** One piece; the preload puts the file together for the page. */
  readRender: taskRequest<[id: string, file: string, start: number], VideoRenderPiece>(product),
  /** A value that is no list counts as no arguments. */
  compose: taskRequest<[id: string, args: string[]], VideoProjectSummary>(product),
  onProgress: event<VideoJobSnapshot>(),
}

type Side = PageSide<typeof wrenfieldDesktop>
/** The marker by which the web app knows that it runs inside the desktop app. */
export interface DesktopMarker {
  /** The version of this contract. */
  readonly bridge: 3
  readonly openAde: Side['openAde']
  readonly video: Omit<Side, 'openAde' | 'reportPath' | 'readRender'> & {
    readRender(id: string, file: string): Promise<Uint8Array>
  }
}
