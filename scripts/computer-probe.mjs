// Builds, and checks the computer tools' driver against the real apps of this Mac.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { giveUp, root, setUp } from './setup.mjs'

if (process.platform !== 'darwin') giveUp('컴퓨터 도구는 아직 macOS에서만 돼요.')
const electron = setUp({ electron: true }) ?? giveUp('컴퓨터 도구를 확인하려면 Electron이 필요해요.')
await (await import('./build.mjs')).buildAll()
process.exitCode = spawnSync(electron, [join(root, 'dist/main/computer-probe.js')], { stdio: 'inherit' }).status ?? 1
