// Checks one vendor's reviewer: it must find the misstatements in the recorded cases, and fail to write.
import { join } from 'node:path'
import { runReviewProbe } from '../dist/eval/review/review-probe.js'
import { root } from './setup.mjs'
import { runTool } from './with-sample-model.mjs'

await runTool((values) => runReviewProbe(values, join(root, 'fixtures', 'turn-review')))
