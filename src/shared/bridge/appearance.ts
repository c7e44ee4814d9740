import type { ThemeState } from '../theme.js'
import { event, query } from './operations.js'

/** Lets every page draw its first frame in the right colours. */
export const appearance = {
  get: query<ThemeState>(),
  onChanged: event<ThemeState>(),
}
