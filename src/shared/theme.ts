export const THEME_PREFERENCES = ['system', 'light', 'dark'] as const
export type ThemePreference = (typeof THEME_PREFERENCES)[number]
export type ResolvedTheme = 'light' | 'dark'
/** "controls" are the app's own pages, "wrenfield" the web app on the left. */
export type ThemeTarget = 'controls' | 'wrenfield'
export type ThemePreferences = Record<ThemeTarget, ThemePreference>

export interface ThemeState extends ThemePreferences {
  controlsResolved: ResolvedTheme
  wrenfieldResolved: ResolvedTheme
}

export function resolveThemes(preferences: ThemePreferences, systemDark: boolean): ThemeState {
  const resolve = (preference: ThemePreference): ResolvedTheme =>
    preference === 'system' ? (systemDark ? 'dark' : 'light') : preference
  return {
    ...preferences,
    controlsResolved: resolve(preferences.controls),
    wrenfieldResolved: resolve(preferences.wrenfield),
  }
}

/** The colours of windows and views before and around their pages. */
export function themeColors(theme: ResolvedTheme) {
  return theme === 'dark'
    ? { background: '#18181D', foreground: '#F4F4F7' }
    : { background: '#FFFFFF', foreground: '#171717' }
}
