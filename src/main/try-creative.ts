// For working on the renderer: prints a result that a person can read.
import { messageOf } from '../shared/message-of.js'
import { startCreativeMode } from './creative-mode.js'

const values = process.argv.slice(2)
try {
  if (values.length < 2) throw new Error('사용법: node dist/main/try-creative.js <입력 JSON> <새 출력 폴더>')
  await startCreativeMode(values, { indent: 2 })
} catch (error) {
  console.error(messageOf(error))
  process.exit(1)
}
