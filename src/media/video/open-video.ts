import { join } from 'node:path'
import { PROJECTS_FOLDER } from '../../shared/video.js'
import { createVideoEngine } from './engine.js'
import { createVideoProjects } from './projects.js'

/** What the video tools of all tasks share. Nothing is read or started before it is used. */
export const openVideo = (userDataDir: string) => ({
  engine: createVideoEngine(userDataDir),
  projects: createVideoProjects(join(userDataDir, PROJECTS_FOLDER)),
})

export type Video = ReturnType<typeof openVideo>
