import { expect, it } from 'vitest'
import type { ToolsItem } from '../transcript.js'
import { browserReference } from './browser-reference.js'
import { createTranscript } from './transcript-model.js'

/** Applies calls, each as [title, name or input, result], and returns what is kept of them. */
function keep(...calls: { title?: string; name?: string; rawInput?: unknown; status?: string; rawOutput?: unknown }[]) {
  const transcript = createTranscript()
  for (const [index, { rawOutput, status = 'completed', ...start }] of calls.entries()) {
    const toolCallId = `c${index}`
    transcript.apply({ sessionUpdate: 'tool_call', toolCallId, ...start } as never)
    transcript.apply({ sessionUpdate: 'tool_call_update', toolCallId, status, rawOutput } as never)
  }
  return { transcript, calls: transcript.items.flatMap((item) => (item as ToolsItem).calls) }
}

it('keeps the pictures that results name, and nothing else of them', () => {
  const [first, second] = ['/tmp/crm output/crm-1.png', '/tmp/crm output/crm-2.png']
  const { calls } = keep(
    { title: 'node make.js', rawOutput: { output: JSON.stringify([first, second, 'secret']), exitCode: 0 } },
    { title: 'ls', rawOutput: [`saved "${second}" and 'C:\\\\a.JPG' //x/y.png "/no/text.txt"`, 'x'.repeat(70_000)] },
    { title: 'many', rawOutput: Array.from({ length: 9 }, (_, index) => `/p/${index}.png`) },
  )
  expect(calls.map(({ artifactPaths }) => artifactPaths)).toEqual([
    [first, second],
    [second, 'C:\\\\a.JPG'],
    ['/p/3.png', '/p/4.png', '/p/5.png', '/p/6.png', '/p/7.png', '/p/8.png'],
  ])
  expect(JSON.stringify(calls)).not.toContain('secret')
})

it('keeps the keys of assets that were really registered', () => {
  const result = '소재 등록 결과\n구조화 결과 JSON:\n{"asset_key":"a/1","failed":{"gcs_key":"b/2"}}'
  const content = [{ type: 'content', content: { type: 'text', text: result } }]
  const { calls } = keep(
    { title: 'mcp__wrenfield__request_asset_upload', rawOutput: content },
    { title: 'mcp__wrenfield__confirm_asset_upload', rawOutput: content },
    { title: 'mcp__wrenfield__confirm_asset_upload', rawOutput: content, status: 'failed' },
    { title: 'mcp__other__confirm_asset_upload', rawOutput: content },
  )
  expect(calls.map(({ assetKeys }) => assetKeys)).toEqual([[], ['a/1'], [], []])
})

it('follows the video jobs of the shop only', () => {
  const job = (jobId: unknown, more = {}) => ({ structuredContent: { job: { jobId, ...more } } })
  const { transcript } = keep(
    {
      name: 'mcp__wrenfield__get_video_job',
      rawOutput: job(7, { status: 'RUNNING', prompt: 'x', model: { label: 'M' } }),
    },
    {
      title: 'mcp.wrenfield.list_video_jobs',
      rawOutput: { structuredContent: { jobs: [{ jobId: 8 }, { jobId: -1 }, null] } },
    },
    {
      title: 'wrenfield_wrenfield_execute_tool',
      rawInput: { name: 'edit_video' },
      rawOutput: job(9, { videoUrl: 'http://x/y' }),
    },
    { title: 'wrenfield_execute_tool', rawInput: { name: 'get_naver_operator_job' }, rawOutput: job(1) },
    { title: 'mcp__other__get_video_job', rawOutput: job(2) },
    { title: 'mcp__wrenfield__get_video_job', rawOutput: job(3), status: 'in_progress' },
    {
      title: 'x',
      rawInput: { server: 'wrenfield', tool: 'get_video_job', arguments: {} },
      rawOutput: job(7, { status: 'DONE' }),
    },
  )
  const states = { 7: { status: 'DONE' }, 8: {}, 9: { videoUrl: null } }
  expect(transcript.videoJobs()).toEqual(states)
  expect([transcript.takeVideoJobChanges(), transcript.takeVideoJobChanges()]).toEqual([['7', '8', '9'], []])
  const reopened = createTranscript(transcript.snapshot())
  expect([reopened.videoJobs(), reopened.takeVideoJobChanges()]).toEqual([states, []])
})

it('keeps the fifty jobs that were heard of last', () => {
  const jobs = (...ids: number[]) => ({
    title: 'mcp__wrenfield__list_video_jobs',
    rawOutput: { structuredContent: { jobs: ids.map((jobId) => ({ jobId })) } },
  })
  const numbers = Array.from({ length: 52 }, (_, index) => index + 1)
  const { transcript } = keep(jobs(...numbers.slice(0, 26)), jobs(...numbers.slice(26)), jobs(3), jobs(53))
  const kept = Object.keys(transcript.videoJobs()).map(Number)
  expect(kept).toEqual([3, ...numbers.slice(4), 53])
})

it.each([
  ['광고 관리', 'https://kim:pass@ads.example.com/a?token=1#x', { title: '광고 관리', hostname: 'ads.example.com' }],
  [
    'ads.example.com/a?token=1',
    'https://ads.example.com/a?token=1',
    { title: 'ads.example.com', hostname: 'ads.example.com' },
  ],
  ['', 'http://shop.example/', { title: '업무 페이지', hostname: 'shop.example' }],
  ['새 탭', 'about:blank', { title: '새 탭', hostname: '' }],
  ['설정', 'about:config', null],
  ['주소 없음', 'nonsense', null],
])('keeps of a page named "%s" no address', (title, url, kept) => {
  const context = { tabId: 't', title, url, scopeRevision: 1 }
  expect(browserReference(context)).toEqual(kept && { tabId: 't', ...kept })
})
