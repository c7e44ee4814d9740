// Records one vendor's verdicts on a file of cases. The same command continues a run that has stopped.
import { runReviewEval } from '../dist/eval/review/review-eval.js'
import { runTool } from './with-sample-model.mjs'

await runTool(runReviewEval)
