// Module hooks that let Node run the tools' TypeScript sources as they are.
import { existsSync, readFileSync } from 'node:fs'
import { transform } from 'esbuild'

export function resolve(name, context, next) {
  if (!context.parentURL?.endsWith('.ts') || !/^\..*\.js$/.test(name)) return next(name, context)
  const source = name.replace(/\.js$/, '.ts')
  return next(existsSync(new URL(source, context.parentURL)) ? source : name, context)
}

export async function load(url, context, next) {
  if (!url.endsWith('.ts')) return next(url, context)
  const { code } = await transform(readFileSync(new URL(url), 'utf8'), { loader: 'ts', target: 'node20' })
  return { format: 'module', source: code, shortCircuit: true }
}
