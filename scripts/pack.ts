// Lays out unsigned packages and runs the packaging checks on them:
// `npm run pack -- [all | <platform>-<arch> …] [--without-engine] [--out <folder>]`. Without a target, this machine's.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import type { Configuration } from 'electron-builder'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { measureApp } from './packaged-app.js'
import { type Platform, packagerConfig, runPackager } from './packager-config.js'
import { APP_ROOT, ensure, withTemporaryFolder } from './tooling.js'

const MAC_APP = 'Wrenfield.app/Contents/Resources/app'
/**
 * The keys have the form of THIS_MACHINE. `app` is where the packager lays the app out below the
 * output folder, and measureApp reads it there, so it must follow the packager's own folder names.
 */
const TARGETS: Record<string, { platform: Platform; arch: string; app: string }> = {
  'darwin-arm64': { platform: 'darwin', arch: 'arm64', app: `mac-arm64/${MAC_APP}` },
  'darwin-x64': { platform: 'darwin', arch: 'x64', app: `mac/${MAC_APP}` },
  'win32-x64': { platform: 'win32', arch: 'x64', app: 'win-unpacked/resources/app' },
  'linux-x64': { platform: 'linux', arch: 'x64', app: 'linux-unpacked/resources/app' },
  'linux-arm64': { platform: 'linux', arch: 'arm64', app: 'linux-arm64-unpacked/resources/app' },
}
const THIS_MACHINE = `${process.platform}-${process.arch}`
const PLATFORM_FLAGS = { darwin: '--mac', win32: '--win', linux: '--linux' }

/** What the packager looks for in Electron's program to set the fuses: a marker, a version, a count, the defaults. */
const FUSE_WIRE = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x0810110001'
/**
 * Paths are relative to the folder given as electronDist. The fuse marker stands in the file whose
 * fuses are set: the framework on macOS, the executable elsewhere.
 */
const STAND_INS: Record<Platform, Record<string, string>> = {
  linux: { electron: FUSE_WIRE },
  win32: { 'electron.exe': FUSE_WIRE },
  darwin: {
    'Electron.app/Contents/Info.plist':
      '<?xml version="1.0"?><plist version="1.0"><dict><key>CFBundleName</key><string>Electron</string></dict></plist>',
    'Electron.app/Contents/MacOS/Electron': '',
    'Electron.app/Contents/Resources/stand-in': '',
    'Electron.app/Contents/Frameworks/Electron Helper.app/Contents/MacOS/Electron Helper': '',
    'Electron.app/Contents/Frameworks/Electron Framework.framework/Electron Framework': FUSE_WIRE,
  },
}

export function readTargets(names: string[]) {
  // `all` counts only as the first name, and names after it are ignored. It leaves out
  // linux-arm64, which has to be named.
  const wanted = names[0] === 'all' ? ['darwin-arm64', 'darwin-x64', 'win32-x64', 'linux-x64'] : names
  return (wanted.length ? wanted : [THIS_MACHINE]).map((name) => {
    const target = TARGETS[name]
    // An unknown name throws here, and so does a machine that has no entry when no target is
    // given.
    ensure(target, `대상은 all, ${Object.keys(TARGETS).join(', ')} 중에서 고르세요: ${name}`)
    return { name, ...target }
  })
}

/** Packs around files that only have the names of Electron's. They take no icon, whose converter is a download. */
function aroundStandIn(config: Configuration, platform: Platform, folder: string): Configuration {
  for (const [name, content] of Object.entries(STAND_INS[platform])) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
  return {
    ...config,
    electronDist: folder,
    directories: { ...config.directories, buildResources: folder },
    mac: { ...config.mac, icon: null },
    win: { ...config.win, icon: null, signAndEditExecutable: false },
  }
}

export async function main(args: string[]) {
  const options = { out: { type: 'string' }, 'without-engine': { type: 'boolean' } } as const
  const { values, positionals } = parseArgs({ args, options, allowPositionals: true })
  // A given folder is resolved against the working directory, the default against the app's root.
  const output = values.out ? resolve(values.out) : join(APP_ROOT, 'release')
  const electronDist = join(APP_ROOT, 'node_modules/electron/dist')

  // The targets are all read before the first is packed, so a mistyped name stops the run early.
  // They are packed one after another, and a failure ends the run without trying the rest.
  for (const { name, platform, arch, app } of readTargets(positionals)) {
    const released = packagerConfig(platform, { appId: RELEASE_SETTINGS.appId || 'example.wrenfield.desktop' })
    // Later entries win: the nulls of `--without-engine` replace the hook and resources that
    // packagerConfig adds for macOS, and the `mac` entry turns off the signing and notarizing that
    // a release demands. Without the option, the spread adds nothing.
    const config: Configuration = {
      ...released,
      ...(values['without-engine'] && { beforePack: null, extraResources: null }),
      directories: { output },
      mac: { ...released.mac, identity: null, forceCodeSigning: false, notarize: false },
    }
    const hasElectron = name === THIS_MACHINE && existsSync(electronDist)
    // Setting the fuses breaks Electron's ad-hoc signature, without which Apple Silicon starts nothing.
    const electronFuses = { ...config.electronFuses, resetAdHocDarwinSignature: true }
    const status = await withTemporaryFolder('wrenfield-electron-', (folder) =>
      runPackager(hasElectron ? { ...config, electronDist, electronFuses } : aroundStandIn(config, platform, folder), [
        PLATFORM_FLAGS[platform],
        `--${arch}`,
        '--dir',
      ]),
    )
    ensure(status === 0, `${name} 패키징 실패`)
    const { total, largest } = measureApp(join(output, app))
    console.log(`${join(output, app)}${hasElectron ? '' : ' (Electron 대신 빈 파일)'}`)
    // The total comes first under the target's name, then the largest parts, in whole MiB: 87.6 is
    // printed as 88, padded to six places.
    for (const [part, size] of [[name, total] as const, ...largest])
      console.log(`${size.toFixed(0).padStart(6)} MiB  ${part}`)
  }
}
