import type { AppState } from '../../shared/app-state.js'

/**
 * What the page offers beside the conversation. A part of the app that isn't there reports nothing, and its controls
 * stay away.
 */
export const pageFeatures = (state: AppState) => ({
  projects: state.project !== undefined,
  models: state.models !== undefined,
})

export type PageFeatures = ReturnType<typeof pageFeatures>
