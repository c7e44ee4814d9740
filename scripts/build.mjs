// Builds to dist/: the main process file by file, pages and preloads as one plain script each.
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, extname, join, relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { root, setUp } from './setup.mjs'

if (!existsSync(join(root, 'node_modules/esbuild'))) setUp({ browser: false })
const { build, stop } = await import('esbuild')
const dist = join(root, 'dist')

const files = (folder) =>
  existsSync(join(root, folder))
    ? readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
    : []
const isScript = (path) => path.endsWith('.ts') && !path.endsWith('.test.ts') && !path.endsWith('.d.ts')

// Main process and sample: dist mirrors the source tree, so that stack traces name the source file.
// Sample pages and everything a browser runs are bundled below.
const isPage = (path) =>
  /^src[\\/](renderer|preload)[\\/]|[\\/](pages|live-window[\\/]page)[\\/]/.test(relative(root, path))
const programs = [...files('src'), ...files('sample')].filter((path) => isScript(path) && !isPage(path))

// A page is a folder with an index.html; its script is the .ts file named after the folder.
const pages = [...files('src'), ...files('sample')].filter((path) => path.endsWith('index.html'))
const pageScripts = pages
  .map((path) => join(dirname(path), `${dirname(path).split(/[\\/]/).at(-1)}.ts`))
  .filter(existsSync)
const sharedScripts = [...files('src'), ...files('sample')].filter((path) =>
  /[\\/](theme[\\/]theme|page[\\/]view-script|terminal[\\/]xterm)\.ts$/.test(path),
)
const preloads = files('src/preload').filter((path) => path.endsWith('-preload.ts'))
const assets = [...files('src'), ...files('sample')].filter(
  (path) => !['.ts', '.md'].includes(extname(path)) && !path.endsWith('.test.ts'),
)

const target = (path) => relative(root, path).replace(/^src[\\/]/, '')
const entries = (paths) => paths.map((path) => ({ in: path, out: target(path).replace(/\.ts$/, '') }))
const common = { logLevel: 'warning', sourcemap: 'linked' }
// Every open page keeps its script as text. Short, and with Korean letters as escapes, it takes a third of the memory.
const bundle = { ...common, bundle: true, target: 'chrome140', minifyWhitespace: true, minifySyntax: true }

function copy(paths, outdir) {
  for (const path of paths) {
    const to = join(outdir, target(path))
    mkdirSync(dirname(to), { recursive: true })
    cpSync(path, to)
  }
}

/** The app's font, cut into parts of which a page reads the few that its text needs. */
function copyFont(outdir) {
  const from = join(root, 'node_modules/pretendard/dist/web/variable')
  const to = join(outdir, 'renderer/theme/pretendard')
  // Without a filter, some versions of Node on Windows fail at folders with Korean names.
  const options = { recursive: true, filter: () => true }
  cpSync(join(from, 'woff2-dynamic-subset'), join(to, 'woff2-dynamic-subset'), options)
  const css = readFileSync(join(from, 'pretendardvariable-dynamic-subset.css'), 'utf8')
  // The files are local: a short wait is better than text that changes its font.
  writeFileSync(join(to, 'pretendard.css'), css.replaceAll('font-display: swap', 'font-display: block'))
}

/** The font that the video engine installs for captions, with its licence. */
function copyCaptionFonts(outdir) {
  const from = join(root, 'node_modules/pretendard/dist')
  for (const file of ['public/static/Pretendard-Regular.otf', 'public/static/Pretendard-Bold.otf', 'LICENSE.txt']) {
    cpSync(join(from, file), join(outdir, 'fonts', file.split('/').at(-1)))
  }
}

/** src/ is built to the top of dist/, so the sample's imports of shared modules need another path. */
function relinkSample(outdir) {
  for (const path of programs.map(target).filter((path) => path.startsWith('sample'))) {
    const built = join(outdir, path.replace(/\.ts$/, '.js'))
    const script = readFileSync(built, 'utf8')
    if (script.includes('../src/shared/')) writeFileSync(built, script.replaceAll('../src/shared/', '../shared/'))
  }
}

/** Builds the pages alone: what a browser needs to show them. */
export async function buildPages(outdir = dist) {
  const entryPoints = entries([...pageScripts, ...sharedScripts])
  const { metafile } = await build({
    ...bundle,
    outdir,
    entryPoints,
    format: 'iife',
    absWorkingDir: root,
    metafile: true,
  })
  // The style sheets that a script imports become one file named like the script, which a copy must not overwrite.
  const bundled = new Set(Object.keys(metafile.inputs).map((path) => join(root, path)))
  copy(
    assets.filter((path) => isPage(path) && !bundled.has(path)),
    outdir,
  )
  copyFont(outdir)
}

/** Builds into a temporary folder and swaps it with dist/, so that an incomplete build is never visible. */
export async function buildAll() {
  const started = performance.now()
  const outdir = `${dist}-${process.pid}`
  const giveUp = () => {
    rmSync(outdir, { recursive: true, force: true, maxRetries: 5 })
    process.exit(130)
  }
  process.once('SIGINT', giveUp)
  await Promise.all([
    build({
      ...common,
      charset: 'utf8',
      outdir,
      entryPoints: entries(programs),
      platform: 'node',
      format: 'esm',
      target: 'node20',
    }),
    build({ ...bundle, outdir, entryPoints: entries(preloads), format: 'cjs', external: ['electron'] }),
    buildPages(outdir),
  ])
  // Otherwise the compiler's process would keep running.
  await stop()
  copy(
    assets.filter((path) => !isPage(path)),
    outdir,
  )
  copyCaptionFonts(outdir)
  relinkSample(outdir)
  const last = `${outdir}-last`
  const { renameFile } = await import(pathToFileURL(join(outdir, 'base/rename-file.js')).href)
  if (existsSync(dist)) renameFile(dist, last)
  renameFile(outdir, dist)
  rmSync(last, { recursive: true, force: true })
  process.off('SIGINT', giveUp)
  return Math.round(performance.now() - started)
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(`built in ${await buildAll()} ms`)
