import { existsSync } from 'node:fs'
import { cp, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { APP_ROOT, resolveVendorBinary, VENDOR_FILES } from '../sessions/executables/vendor-binary.js'
import { compareSemver, parseSemver, SKIP, usableVersions } from '../sessions/executables/versions.js'
import { fieldsOf } from '../shared/read-value.js'
import { installVersion, type UpdateOptions } from './runtime-updates.js'

/**
 * Copies an agent's executable that is shipped with the app to where downloaded ones are. Returns its version, or null
 * when the folder holds one as new.
 */
export async function copyShippedExecutable(
  vendor: keyof typeof VENDOR_FILES,
  { dir, keep, appRoot = APP_ROOT }: Pick<UpdateOptions, 'dir' | 'keep'> & { appRoot?: string },
): Promise<string | null> {
  const shipped = resolveVendorBinary(vendor, { appRoot, env: {}, forceBundled: true })
  if (!shipped.ok) return null
  const packageFile = join(appRoot, 'node_modules', VENDOR_FILES[vendor].packageFolder, 'package.json')
  const about = fieldsOf(JSON.parse(await readFile(packageFile, 'utf8')))
  const version = String(about.claudeCodeVersion ?? about.version)
  const [newest] = usableVersions(await readdir(dir).catch(() => []))
  const isKnown = newest && compareSemver(parseSemver(newest)!, parseSemver(version) ?? [0, 0, 0]) >= 0
  if (isKnown || existsSync(join(dir, SKIP + version))) return null

  // Codex needs the files beside its folder `bin`.
  const { command } = shipped
  const folder = vendor === 'claude' ? dirname(command) : dirname(dirname(dirname(command)))
  await installVersion(vendor, { dir, keep }, version, async (staging) => {
    const copy = join(staging, basename(folder))
    await cp(folder, copy, { recursive: true })
    return { folder: copy, executable: relative(folder, command) }
  })
  return version
}
