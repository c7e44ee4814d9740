export const ENGINE_VERSION = '26.11.15'
/** Relative to the app's data folder. */
export const ENGINE_FOLDER = `engines/mlt-${ENGINE_VERSION}`
export const PROJECTS_FOLDER = 'video-projects'
/** With one font, captions look the same on every system. */
export const FONT_FAMILY = 'Pretendard'

export interface VideoEncoder {
  vcodec: string
  /** Further properties of melt's consumer that this preset needs. */
  extra: string[]
}

export const CPU_ENCODER: VideoEncoder = { vcodec: 'libx264', extra: ['preset=veryfast', 'pix_fmt=yuv420p'] }

/** A chunk of a rendered file, and the size of the whole. */
export interface VideoRenderPiece {
  size: number
  bytes: Uint8Array
}

export interface VideoJobSnapshot {
  id: string
  label: string
  projectId?: string
  status: 'running' | 'done' | 'failed' | 'cancelled'
  stage: string
  percent: number
  elapsedSeconds: number
  etaSeconds: number | null
  result?: unknown
  error?: string
}

export interface VideoProjectInfo {
  width: number
  height: number
  fpsNum: number
  fpsDen: number
  frames: number | null
  seconds: number | null
}

export interface VideoSegment {
  clip: string
  frames: number
}

/** Its first and last frame; without a last one it stays until the end. */
export interface VideoCaption {
  text: string
  start: number
  end: number | null
}

export interface VideoRenderFile {
  file: string
  bytes: number
  createdAt: string
  preset: 'preview' | 'final'
}

export interface VideoProjectSummary {
  id: string
  name: string
  aspect: string
  createdAt: string
  info: VideoProjectInfo | null
  segments: VideoSegment[]
  captions: VideoCaption[]
  /** The engine arguments that built the project, while it can still be edited by changing them. */
  recipe: string[] | null
  assets: string[]
  renders: VideoRenderFile[]
}
