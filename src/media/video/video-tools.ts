import { messageOf } from '../../shared/message-of.js'
import type { VideoJobSnapshot, VideoProjectInfo } from '../../shared/video.js'
import { defineTool, type ToolOptions } from '../../tools/server/define-tool.js'
import { failResult, McpInputError } from '../../tools/server/tool-results.js'
import type { VideoEngine } from './engine.js'
import { importSources } from './import-sources.js'
import { inspect, MAX_INSPECT_FRAMES } from './inspect.js'
import { type JobRunner, MAX_WAIT_MS } from './job-runner.js'
import { ASPECTS, readProjectFile, type VideoProjects } from './projects.js'
import { startRender } from './render.js'

export const ENGINE_MISSING =
  '영상 편집 엔진이 아직 준비되지 않았어요. video_engine_status 로 준비를 시작하고 video_job_wait 로 끝날 때까지 기다리세요.'

const TEXT = { type: 'string' }
const NUMBER = { type: 'number' }

type Values = Record<string, unknown>

const infoLine = ({ frames, seconds, width, height }: VideoProjectInfo) =>
  `길이 ${frames ?? '?'}프레임(${seconds ?? '?'}초), ${width}×${height}`

function describeJob({ status, percent, stage, elapsedSeconds, etaSeconds, result, error = '' }: VideoJobSnapshot) {
  if (status === 'done') return `완료 (${elapsedSeconds}초 걸림)\n${JSON.stringify(result)}`
  if (status !== 'running') return failResult(`${status === 'cancelled' ? '멈춘 작업이에요' : '작업 실패'}: ${error}`)
  const left = etaSeconds === null ? '' : `, 약 ${etaSeconds}초 남음`
  return `진행 중 ${percent}% (${stage}), ${elapsedSeconds}초 지남${left}. video_job_wait 를 다시 부르세요.`
}

/** The job runner only throws for an unknown id. */
function asInputError(error: unknown): never {
  throw new McpInputError(messageOf(error))
}

/** One task's video tools, and the operations of them that the shop's editor page may call. */
export function buildVideoTools(
  { engine, jobs, projects }: { engine: VideoEngine; jobs: JobRunner; projects: VideoProjects },
  { fetchImpl = fetch, now = () => new Date() } = {},
) {
  function readyEngine() {
    const status = engine.status()
    if (!status.ready) throw new Error(ENGINE_MISSING)
    return status
  }

  const api = {
    listProjects: projects.listProjects,
    describeProject: projects.describeProject,
    readRender: projects.readRender,
    startRender: async (values: Values) => startRender({ engine: readyEngine(), jobs, projects, now }, values),
    compose: async (id: unknown, args: unknown) => projects.composeProject(readyEngine().melt, id, args),
    cancel: jobs.cancel,
    jobs: jobs.list,
  }

  const tools: ToolOptions[] = [
    {
      name: 'video_engine_status',
      description:
        '영상 편집 엔진(MLT) 준비 상태를 알려 줘요. 없으면 내려받기를 작업으로 시작하고 작업 ID를 돌려줘요(약 200MB, 한 번만).',
      readOnly: true,
      async run() {
        const status = engine.status()
        if (status.ready) {
          return `엔진 준비됨: MLT ${status.version}, 인코더 ${status.encoder.vcodec}, 자막 글꼴 ${status.fontFamily}`
        }
        if (!status.supported) return failResult('이 컴퓨터(OS·CPU)에서는 영상 편집 엔진을 쓸 수 없어요.')
        const { id } = jobs.start('영상 편집 엔진 준비', async (onProgress, signal) => {
          await engine.install({ onProgress, signal })
          const { version, encoder } = readyEngine()
          return { version, encoder: encoder.vcodec }
        })
        return `엔진을 준비하기 시작했어요. 작업 ID ${id}. video_job_wait 로 끝날 때까지 기다리세요.`
      },
    },
    {
      name: 'video_project_create',
      description:
        '새 영상 프로젝트 폴더를 만들어요. aspect 는 9:16(릴스·쇼츠)·16:9·1:1·4:5 중 하나예요. project_id 를 돌려줘요.',
      properties: {
        name: { ...TEXT, description: '알아보기 쉬운 이름' },
        aspect: { ...TEXT, enum: [...ASPECTS.keys()] },
      },
      required: ['name'],
      async run({ name, aspect = '9:16' }) {
        const { id, dir, width, height } = await projects.createProject(String(name ?? ''), String(aspect))
        return `프로젝트를 만들었어요. project_id ${id}, 화면 ${aspect} (${width}×${height} 30fps)\n폴더: ${dir}`
      },
    },
    {
      name: 'video_import',
      description:
        '클립·이미지·음악을 프로젝트 assets/ 로 가져와요. sources 에는 로컬 파일 절대 경로나 https 주소(힉스필드 결과 등)를 넣어요. 길이·해상도·fps·소리 유무를 돌려줘요.',
      properties: { project_id: TEXT, sources: { type: 'array', items: TEXT, minItems: 1, maxItems: 20 } },
      required: ['project_id', 'sources'],
      run: ({ project_id, sources }, signal) =>
        importSources(readyEngine(), projects.projectDir(project_id), sources, { fetchImpl, signal }),
    },
    {
      name: 'video_compose',
      description:
        'melt 명령 인자 배열로 프로젝트 파일(project.mlt)을 만들어요. 화면 크기·fps는 프로젝트 설정을 따라요. -consumer·-profile 은 넣지 마세요. 클립은 assets/ 상대 경로로 써요.',
      properties: { project_id: TEXT, args: { type: 'array', items: TEXT, minItems: 1 } },
      required: ['project_id', 'args'],
      run: async ({ project_id, args }) =>
        `project.mlt 를 만들었어요. ${infoLine(await api.compose(project_id, args))}. video_inspect 로 확인하세요.`,
    },
    {
      name: 'video_project_read',
      description: '프로젝트 파일 project.mlt 원문(MLT XML)을 읽어요.',
      readOnly: true,
      properties: { project_id: TEXT },
      required: ['project_id'],
      async run({ project_id }) {
        readyEngine()
        return (await readProjectFile(projects.projectDir(project_id))).xml
      },
    },
    {
      name: 'video_project_write',
      description:
        '고친 MLT XML 로 project.mlt 를 바꿔요. 엔진으로 열어 보고 깨졌으면 저장하지 않아요. 이전 파일은 project.mlt.bak 에 남아요.',
      properties: { project_id: TEXT, xml: TEXT },
      required: ['project_id', 'xml'],
      run: async ({ project_id, xml }) =>
        `project.mlt 를 바꿨어요. ${infoLine(await projects.writeProject(readyEngine().melt, project_id, xml))}.`,
    },
    {
      name: 'video_inspect',
      description:
        '여러 시각의 화면을 한 장으로 모아 보여 줘요. target 이 project 면 편집 결과, assets/파일명이면 원본 클립이에요. 원본 클립은 장면 튐·멈춘 구간도 찾아 줘요. times(초) 대신 every(초 간격)를 줄 수 있어요.',
      readOnly: true,
      properties: {
        project_id: TEXT,
        target: { ...TEXT, description: 'project 또는 assets/파일명' },
        times: { type: 'array', items: NUMBER, maxItems: MAX_INSPECT_FRAMES },
        every: NUMBER,
      },
      required: ['project_id', 'target'],
      run: (values, signal) => inspect(readyEngine(), projects.projectDir(values.project_id), values, signal),
    },
    {
      name: 'video_render',
      description:
        'project.mlt 를 mp4 로 렌더링하는 작업을 시작하고 작업 ID를 바로 돌려줘요. preset 은 preview(절반 해상도) 또는 final(원래 해상도). 이 컴퓨터의 하드웨어 인코더를 써요.',
      properties: {
        project_id: TEXT,
        preset: { ...TEXT, enum: ['preview', 'final'] },
        name: { ...TEXT, description: '결과 파일 이름(확장자 없이)' },
      },
      required: ['project_id'],
      async run(values) {
        const { job, info } = await api.startRender(values)
        return `렌더링을 시작했어요. 작업 ID ${job.id}. 예상 길이 ${info.seconds ?? '?'}초. video_job_wait 로 끝날 때까지 기다리세요.`
      },
    },
    {
      name: 'video_job_wait',
      description: `작업이 끝나거나 최대 ${MAX_WAIT_MS / 1000}초가 지날 때까지 기다렸다가 상태를 돌려줘요. 끝나지 않았으면 다시 부르세요.`,
      readOnly: true,
      properties: { job_id: TEXT, timeout_seconds: NUMBER },
      required: ['job_id'],
      run: ({ job_id, timeout_seconds }, signal) =>
        jobs
          .wait(String(job_id), Number(timeout_seconds) * 1000 || MAX_WAIT_MS, signal)
          .then(describeJob, asInputError),
    },
    {
      name: 'video_job_cancel',
      description: '작업을 멈춰요.',
      properties: { job_id: TEXT },
      required: ['job_id'],
      run: ({ job_id }) => jobs.cancel(String(job_id)).then(({ status }) => `작업 상태: ${status}`, asInputError),
    },
  ]

  return { tools: tools.map(defineTool), api }
}
