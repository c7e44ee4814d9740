export type ThemePreference = 'system' | 'light' | 'dark'
export type ResolvedTheme = 'light' | 'dark'
/** "controls" are the app's own pages, "wrenfield" the web app on the left. */
export type ThemeTarget = 'controls' | 'wrenfield'
export type ThemePreferences = Record<ThemeTarget, ThemePreference>

export interface ThemeState extends ThemePreferences {
  controlsResolved: ResolvedTheme
  wrenfieldResolved: ResolvedTheme
}
