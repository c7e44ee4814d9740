const INHERITED = ['PATH', 'LANG', 'LC_ALL', 'TZ', 'TMPDIR', 'TEMP', 'TMP', 'SystemRoot', 'WINDIR']

/** The environment in which the app's own program runs a script. Nothing else is passed on: it may contain keys. */
export const scriptEnvironment = (): NodeJS.ProcessEnv => ({
  ...Object.fromEntries(INHERITED.filter((name) => process.env[name]).map((name) => [name, process.env[name]])),
  ELECTRON_RUN_AS_NODE: '1',
})
