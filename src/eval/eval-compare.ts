// Compares two evaluation reports, and fails when a question has regressed or is missing. `npm run eval:compare`.
import { readOptions, runCommand, writeReport } from './command-line.js'
import {
  brokenCandidateComparison,
  compareReports,
  type EvalComparison,
  readReport,
  summaryLines,
} from './comparison.js'

function parseArgs(values: readonly string[]) {
  const options = readOptions(values, ['baseline', 'candidate', 'output'])
  const { baseline, candidate, output = 'eval/reports/comparison.json' } = options
  if (!baseline) throw new Error('--baseline <리포트> 는 필수예요.')
  if (!candidate) throw new Error('--candidate <리포트> 는 필수예요.')
  return { baseline, candidate, output }
}

const printSummary = (comparison: EvalComparison) => console.log(summaryLines(comparison).join('\n'))
const computeExitCode = ({ summary }: EvalComparison) => (summary.hasRegression ? 1 : 0)

await runCommand('평가 비교기 오류: ', (values) => {
  const { output, ...files } = parseArgs(values)
  // Stays outside the try: when reading the baseline throws, there is nothing to compare against,
  // and brokenCandidateComparison needs the baseline as its first argument.
  const baseline = readReport(files.baseline, 'baseline')
  let comparison: EvalComparison
  try {
    // The candidate is read inside the try, so a candidate that cannot be read or compared still
    // ends in a written report and a printed summary. The exit code then comes from the summary of
    // that replacement comparison.
    comparison = compareReports(baseline, readReport(files.candidate, 'candidate'))
  } catch (error) {
    comparison = brokenCandidateComparison(baseline, error)
  }
  writeReport(output, comparison)
  printSummary(comparison)
  console.log(`비교 리포트: ${output}`)
  return computeExitCode(comparison)
})
