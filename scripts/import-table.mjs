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

// Words that mean "whichever task is on screen" or "whichever login there is", and the files and folders that may use
// them. Everything else belongs to a task, a member, a shop or a folder, and is asked for there.
const windowParts = ['src/main/tasks/', 'src/main/window/', 'src/main/menu.ts', 'src/main/start-app.ts']
const settings = ['accounts-tray', 'setup', 'setup-window'].map((name) => `src/main/features/${name}.ts`)

export const OWNER_TABLE = {
  activeRuntime: [...windowParts, ...settings, 'src/main/shop-cookie.ts'],
  defaultSession: [
    'src/shell/',
    'src/main/main.ts',
    'src/main/start-app.ts',
    'src/main/shop-cookie.ts',
    'src/media/open-media.ts',
    'src/runtime/shop/shared-login.ts',
  ],
  // Diagnostics are the installation's, and any signed-in member may send them.
  shopCookie: ['src/main/shop-cookie.ts', 'src/main/features/diagnostics.ts'],
  createTalvern: ['src/hub/', 'src/runtime/shop/member-shops.ts', 'sample/'],
  createTokenStore: ['src/hub/', 'src/runtime/shop/member-shops.ts'],
  commonWorkspace: ['src/product/', 'src/runtime/shop/task-shop.ts', 'src/main/features/skills.ts'],
}
