// Proves the real speech models: downloads them, speaks a Korean sentence, transcribes it and compares.
// `npm run voice:check -- <folder>` stores the models there instead of the project's cache.
import { join, resolve } from 'node:path'
import { root, setUp } from './setup.mjs'

setUp({ browser: false })
await (await import('./build.mjs')).buildAll()
const { createVoice } = await import('../dist/media/voice/voice.js')
const { checkVoice } = await import('../dist/media/voice/voice-check.js')

const userDataDir = resolve(process.argv[2] ?? join(root, 'node_modules/.cache/voice-check'))
const workerPath = join(root, 'dist/media/voice/speech-worker.js')
const voice = createVoice({ userDataDir, workerPath, hubUrl: process.env.WRENFIELD_MODEL_HUB_URL || null })
console.log(`models in ${userDataDir}`)
try {
  process.exitCode = (await checkVoice(voice, '지난주 매출과 가장 많이 팔린 상품을 알려 주세요.')) ? 0 : 1
} catch (error) {
  console.error(`FAIL ${error.message} ${error.cause?.message ?? ''}`)
  process.exitCode = 1
} finally {
  voice.dispose()
}
