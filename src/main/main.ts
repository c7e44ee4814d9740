import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Shell } from '../shell/shell.js'
import { openPlatform, readStartOptions } from './open-platform.js'
import { startApp } from './start-app.js'

const builtFolder = join(dirname(fileURLToPath(import.meta.url)), '..')
let shell: Shell | null = null

// A terminal that has gone must not end the app in the middle of saving.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

// The first request ends everything in order; whoever asks again doesn't want to wait.
let asked = false
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    if (asked || !shell) process.exit(1)
    asked = true
    shell.app.quit()
  })
}

try {
  shell = await openPlatform(readStartOptions(process.argv.slice(2)), { appFolder: join(builtFolder, '..') })
  await shell.app.whenReady()
  await startApp(shell, { builtFolder })
} catch (error) {
  const message = (error as Error).message
  console.error(message)
  shell?.dialog.showErrorBox('렌필드를 시작하지 못했어요', message)
  if (shell) shell.app.exit(1)
  else process.exit(1)
}
