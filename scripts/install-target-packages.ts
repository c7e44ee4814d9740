// Adds the programs of other systems to node_modules, at the lock file's versions: npm installs only this machine's.
// `npm run pack:install -- darwin-arm64 darwin-x64`. The next `npm install` removes them again.
import { join } from 'node:path'
import { readTargets } from './pack.js'
import { nativeFolders } from './packaged-app.js'
import { APP_ROOT, ensure, readJson, runToEnd } from './tooling.js'

export function main(names: string[]) {
  const npm = process.env.npm_execpath
  ensure(npm, 'npm run pack:install 로 실행하세요.')
  const { packages } = readJson(join(APP_ROOT, 'package-lock.json'))
  const wanted = readTargets(names)
    .flatMap(({ platform, arch }) => nativeFolders(platform, arch))
    .filter((name) => name.startsWith('@'))
    .map((name) => {
      const locked = packages[`node_modules/${name}`]
      ensure(locked, `package-lock.json에 ${name} 이 없습니다.`)
      // Codex publishes its programs as versions of one package.
      return locked.name ? `${name}@npm:${locked.name}@${locked.version}` : `${name}@${locked.version}`
    })
  const options = ['--no-save', '--force', '--ignore-scripts', '--no-fund', '--no-audit']
  return runToEnd(process.execPath, [npm, 'install', ...options, ...wanted], { cwd: APP_ROOT })
}
