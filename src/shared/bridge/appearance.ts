import type { ThemeState } from '../theme.js'
import { event, type PageSide, query } from './operations.js'

/** Lets every page draw its first frame in the right colours. */
export const appearance = {
  get: query<ThemeState>(),
  onChanged: event<ThemeState>(),
}
export type AppearanceBridge = PageSide<typeof appearance>
