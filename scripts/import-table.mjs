// Which folder may use which. Imports within a folder are always allowed, and so are type-only imports, except of main.
const low = ['shared', 'base']
const plain = ['sessions', 'product', 'tasks', 'ade', 'tools', 'hub']
const services = [...low, ...plain, 'media', 'browser', 'drivers', 'accounts']

export const IMPORT_TABLE = {
  shared: [],
  base: ['shared'],
  sample: ['shared'],
  preload: ['shared'],
  renderer: ['shared'],
  shell: low,
  ...Object.fromEntries(plain.map((name) => [name, low])),
  media: [...low, 'tools'],
  updates: low,
  browser: [...low, 'tools'],
  drivers: [...low, 'sessions'],
  accounts: [...low, 'sessions', 'drivers'],
  review: services,
  setup: services,
  runtime: [...services, 'review', 'setup'],
  eval: [...services, 'review', 'setup'],
  main: [...services, 'review', 'setup', 'runtime', 'shell', 'updates'],
}

// Electron itself is loaded in two places: where the platform is chosen, and on the page side of the bridge.
export const ELECTRON_IMPORTERS = ['shell', 'preload']
