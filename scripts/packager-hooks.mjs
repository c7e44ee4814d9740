// The packager loads its hooks by path, in a process of its own.
import { register } from 'node:module'

register('./typescript-hooks.mjs', import.meta.url)

export const beforePack = async () => (await import('./check-quorlix-engine.ts')).checkQuorlixEngine()
export const afterPack = async (context) => (await import('./check-packaged-mcp.ts')).afterPack(context)
