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

export interface VideoProjectSummary {
  id: string
  name: string
  aspect: string
  createdAt: string
  info: VideoProjectInfo | null
  segments: { clip: string; frames: number }[]
  captions: { text: string; start: number; end: number | null }[]
  /** The engine arguments that built the project, while it can still be edited by changing them. */
  recipe: string[] | null
  assets: string[]
  renders: { file: string; bytes: number; createdAt: string; preset: 'preview' | 'final' }[]
}
