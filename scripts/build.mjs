// Builds to dist/: the main process file by file, pages and preloads as one plain script each.
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, extname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const dist = join(root, 'dist')

const files = (folder) =>
  existsSync(join(root, folder))
    ? readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
    : []
const isScript = (path) => path.endsWith('.ts') && !path.endsWith('.test.ts') && !path.endsWith('.d.ts')

// Main process and sample: dist mirrors the source tree, so that a stack line names its file.
// Sample pages and everything a browser runs are bundled below.
const isPage = (path) => /[\\/](renderer|preload|pages)[\\/]/.test(relative(root, path))
const programs = [...files('src'), ...files('sample')].filter((path) => isScript(path) && !isPage(path))

// A page is a folder with an index.html; its script is the .ts file named after the folder.
const pages = [...files('src/renderer'), ...files('sample')].filter((path) => path.endsWith('index.html'))
const pageScripts = pages
  .map((path) => join(dirname(path), `${dirname(path).split(/[\\/]/).at(-1)}.ts`))
  .filter(existsSync)
const sharedScripts = files('src/renderer').filter((path) => /[\\/]theme[\\/]theme\.ts$/.test(path))
const preloads = files('src/preload').filter((path) => path.endsWith('-preload.ts'))
const assets = [...files('src'), ...files('sample')].filter(
  (path) => !['.ts', '.md'].includes(extname(path)) && !path.endsWith('.test.ts'),
)

const target = (path) => relative(root, path).replace(/^src[\\/]/, '')

export async function buildAll() {
  const started = performance.now()
  rmSync(dist, { recursive: true, force: true })
  const shared = { outdir: dist, logLevel: 'warning', sourcemap: 'linked', charset: 'utf8' }
  const bundle = { ...shared, bundle: true, target: 'chrome140' }
  const entries = (paths) => paths.map((path) => ({ in: path, out: target(path).replace(/\.ts$/, '') }))
  await Promise.all([
    build({ ...shared, entryPoints: entries(programs), platform: 'node', format: 'esm', target: 'node20' }),
    build({ ...bundle, entryPoints: entries([...pageScripts, ...sharedScripts]), format: 'iife' }),
    build({ ...bundle, entryPoints: entries(preloads), format: 'cjs', external: ['electron'] }),
  ])
  for (const path of assets) {
    const to = join(dist, target(path))
    mkdirSync(dirname(to), { recursive: true })
    cpSync(path, to)
  }
  return Math.round(performance.now() - started)
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(`built in ${await buildAll()} ms`)
