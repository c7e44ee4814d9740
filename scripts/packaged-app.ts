import { readdirSync, statSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { pathToFileURL } from 'node:url'
import { PER_PLATFORM } from './packager-config.js'

/** Where the modules that the checks load one by one lie in a packaged app. */
const MODULES = {
  'mcp-proxy': 'product/proxy/mcp-proxy.js',
  'mcp-eval-policy': 'product/mcp-eval-policy.js',
  'vendor-binary': 'sessions/executables/vendor-binary.js',
  'agent-session': 'drivers/create-agent-session.js',
  'claude-sdk-session': 'drivers/claude/claude-sdk-session.js',
  'codex-app-server-session': 'drivers/codex/codex-app-server-session.js',
  acp: 'drivers/acp/acp-session.js',
  'quorlix-engine': 'drivers/quorlix/quorlix-engine.js',
}
const NEVER_PUBLISHED = ['@img/sharp-libvips-win32-x64', 'onnxruntime-node/bin/napi-v6/darwin/x64']

export const modulePath = (app: string, name: keyof typeof MODULES) => join(app, 'dist', MODULES[name])
export const loadModule = <Module>(app: string, name: keyof typeof MODULES): Promise<Module> =>
  import(pathToFileURL(modulePath(app, name)).href)

export function isInside(folder: string, path: string) {
  const way = relative(folder, path)
  return !way.startsWith('..') && !isAbsolute(way)
}

/** The folders below node_modules that hold a target's own programs. */
export const nativeFolders = (platform: string, arch: string) =>
  [
    ...PER_PLATFORM.map((name) => `${name}-${platform}-${arch}`),
    `onnxruntime-node/bin/napi-v6/${platform}/${arch}`,
  ].filter((name) => !NEVER_PUBLISHED.includes(name))

/** Every file below a folder, by its relative path with forward slashes. */
export const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))

/** The size in MiB of a packaged app, and of its five largest parts. */
export function measureApp(app: string) {
  const parts = new Map<string, number>()
  for (const file of filesIn(app)) {
    const part = /^node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(file)?.[1] ?? file.split('/')[0]!
    parts.set(part, (parts.get(part) ?? 0) + statSync(join(app, file)).size / 2 ** 20)
  }
  const total = [...parts.values()].reduce((sum, size) => sum + size)
  return { total, largest: [...parts].sort((a, b) => b[1] - a[1]).slice(0, 5) }
}
