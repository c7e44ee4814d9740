import { contextBridge, ipcRenderer } from 'electron'
import { appearance } from '../shared/bridge/appearance.js'
import { type DesktopMarker, wrenfieldDesktop } from '../shared/bridge/web-app.js'
import { messageOf } from '../shared/message-of.js'
import { isWrenfieldHost, WEB_PRELOAD_TAG } from '../shared/web-rules.js'
import { createPageSide } from './page-side.js'
import { createWebTheme } from './web-theme.js'

// Runs in every document of the shop's view, also on a login provider's page: each step checks the host itself.

const PATH_REPORT_MS = 1500

const pageSide = createPageSide(ipcRenderer)
const app = pageSide('wrenfieldDesktop', wrenfieldDesktop)
const isWebApp = () => isWrenfieldHost(location.hostname)
const warn = (text: string) => console.warn(`${WEB_PRELOAD_TAG} ${text}`)

/** Sends a request only from the web app. */
const inWebApp =
  <Values extends unknown[], Answer>(ask: (...values: Values) => Promise<Answer>) =>
  async (...values: Values) => {
    if (!isWebApp()) throw new Error('렌필드 화면에서만 쓸 수 있어요.')
    return ask(...values)
  }

async function readRender(id: string, file: string) {
  const first = await app.readRender(id, file, 0)
  const whole = new Uint8Array(first.size)
  whole.set(first.bytes)
  for (let start = first.bytes.length; start < whole.length; ) {
    const { size, bytes } = await app.readRender(id, file, start)
    if (size !== whole.length || bytes.length === 0) throw new Error('읽는 동안 영상 파일이 바뀌었어요.')
    whole.set(bytes, start)
    start += bytes.length
  }
  return whole
}

const marker: DesktopMarker = {
  bridge: 3,
  openAde: () => {
    if (isWebApp()) app.openAde()
  },
  video: {
    listProjects: inWebApp(() => app.listProjects()),
    getProject: inWebApp((id) => app.getProject(String(id))),
    listJobs: inWebApp(() => app.listJobs()),
    render: inWebApp((id, preset) => app.render(String(id), preset === 'preview' ? preset : 'final')),
    cancel: inWebApp((jobId) => app.cancel(String(jobId))),
    readRender: inWebApp((id, file) => readRender(String(id), String(file))),
    compose: inWebApp((id, values) => app.compose(String(id), Array.isArray(values) ? values.map(String) : [])),
    onProgress: (callback) =>
      app.onProgress((snapshot) => {
        if (isWebApp()) callback(snapshot)
      }),
  },
}

// Without its query, which contains secrets during a sign-in.
console.log(`${WEB_PRELOAD_TAG} ${location.origin}${location.pathname}`)
try {
  contextBridge.exposeInMainWorld('wrenfieldDesktop', marker)
} catch (error) {
  warn(`표식 설치 실패: ${messageOf(error)}`)
}

// Closing would destroy the task's view for good. A browser ignores it too, in a tab that no script has opened.
contextBridge.executeInMainWorld({
  func: () => {
    window.close = () => {}
  },
})

const { get, onChanged } = pageSide('appearance', appearance)
const { applyWebTheme, watchRoot } = createWebTheme(warn)
onChanged(applyWebTheme)
if (isWebApp()) applyWebTheme(get())

let lastPath: string | null = null
function reportPath() {
  if (!isWebApp() || location.pathname === lastPath) return
  lastPath = location.pathname
  app.reportPath({ path: lastPath })
}
setInterval(reportPath, PATH_REPORT_MS)

document.addEventListener('DOMContentLoaded', () => {
  watchRoot()
  reportPath()
})
