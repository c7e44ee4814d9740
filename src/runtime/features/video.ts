import { join } from 'node:path'
import { createJobRunner } from '../../media/video/job-runner.js'
import type { Video } from '../../media/video/open-video.js'
import { createVideoToolServer } from '../../media/video/tool-server.js'
import { buildVideoTools } from '../../media/video/video-tools.js'
import { messageOf } from '../../shared/message-of.js'
import { isWrenfieldHost } from '../../shared/web-rules.js'
import type { PageEvent } from '../../shell/page-bridge.js'
import type { Services } from '../services.js'
import type { VideoFeature } from './task-features.js'
import type { TaskParts } from './task-parts.js'

const isWebAppAddress = (url = '') => URL.canParse(url) && isWrenfieldHost(new URL(url).hostname)

/** The web app's view also shows login providers, whose pages must not reach the user's projects. */
const fromWebApp =
  <Answer>(handler: (...values: unknown[]) => Answer) =>
  (event: PageEvent, ...values: unknown[]) => {
    if (!isWebAppAddress(event.senderFrame?.url)) throw new Error('렌필드 화면에서만 쓸 수 있어요.')
    return handler(...values)
  }

/** Runs a task's video jobs, serves its video tools, and handles the requests of the shop's editor page. */
export function addVideo(
  { shell, bridge, userDataDir }: Pick<Services, 'shell' | 'bridge' | 'userDataDir'>,
  { task, requests, cleanUp, webApp }: Pick<TaskParts, 'task' | 'requests' | 'cleanUp' | 'webApp'>,
  video: Video,
): VideoFeature {
  const jobs = createJobRunner({
    onUpdate(snapshot) {
      task.sendToChat('agent.onVideoProgress', snapshot)
      const { page } = webApp
      if (!page.isDestroyed() && isWebAppAddress(page.getURL())) {
        bridge.send(page, 'wrenfieldDesktop.onProgress', snapshot)
      }
    },
  })
  const { tools, api } = buildVideoTools({ ...video, jobs })
  // No agent gets this server.
  const server = createVideoToolServer(tools, {
    version: shell.app.getVersion(),
    logFile: join(userDataDir, 'video-mcp.log'),
  })
  const listening = server
    .listen()
    .catch((error) => console.warn('[video] 도구 서버를 열지 못했어요:', messageOf(error)))
  cleanUp.push(() => listening.then(server.close))
  cleanUp.push(jobs.cancelAll)

  requests.handle('agent.cancelVideoJob', (_event, id) => jobs.cancel(String(id)).catch(() => null))
  requests.handle('wrenfieldDesktop.listProjects', fromWebApp(api.listProjects))
  requests.handle('wrenfieldDesktop.listJobs', fromWebApp(api.jobs))
  requests.handle(
    'wrenfieldDesktop.getProject',
    fromWebApp((id) => api.describeProject(String(id))),
  )
  requests.handle(
    'wrenfieldDesktop.cancel',
    fromWebApp((id) => api.cancel(String(id))),
  )
  requests.handle(
    'wrenfieldDesktop.readRender',
    fromWebApp((id, file, start) => api.readRender(String(id), String(file), Math.max(0, Number(start) || 0))),
  )
  requests.handle(
    'wrenfieldDesktop.render',
    fromWebApp(async (id, preset) => {
      const { job } = await api.startRender({ project_id: String(id), preset: preset === 'preview' ? preset : 'final' })
      // The task may have closed while the project file was read.
      return task.closed ? api.cancel(job.id) : job
    }),
  )
  requests.handle(
    'wrenfieldDesktop.compose',
    fromWebApp(async (id, args) => {
      await api.compose(String(id), Array.isArray(args) ? args.map(String) : [])
      return api.describeProject(String(id))
    }),
  )

  return { cancelAll: jobs.cancelAll }
}
