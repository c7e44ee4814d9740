// Which folder may use which. Type-only imports are always allowed; so are imports within a folder.
const low = ['shared', 'base']
const services = ['sessions', 'product', 'tasks', 'ade', 'tools', 'browser', 'accounts', 'media']

export const IMPORT_TABLE = {
  shared: [],
  base: ['shared'],
  sample: ['shared'],
  shell: low,
  preload: ['shared'],
  renderer: ['shared'],
  ...Object.fromEntries(services.map((name) => [name, low])),
  drivers: [...low, ...services],
  review: [...low, ...services, 'drivers'],
  setup: [...low, ...services, 'drivers'],
  runtime: [...low, ...services, 'drivers', 'review', 'setup'],
  main: [...low, ...services, 'drivers', 'review', 'setup', 'runtime', 'shell'],
  eval: [...low, ...services, 'drivers', 'review', 'setup'],
}

// Electron itself is loaded in two places: where the platform is chosen, and on the page side of the bridge.
export const ELECTRON_IMPORTERS = ['shell', 'preload']
