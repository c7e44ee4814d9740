/*
 * Derives both the public addresses and the routes of the sample media from one list of file
 * names, so the two stay in step.
 */
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { LOCAL_SHOP_ALIAS } from '../../src/shared/media-rules.js'

const SCENES = ['scene-1.png', 'scene-2.png', 'scene-3.png']
const VIDEO = 'cream.mp4'

/**
 * The /files/ part must match the route keys below.
 */
const addressOf = (name: string) => `${LOCAL_SHOP_ALIAS}/files/${name}`
export const SCENE_URLS = SCENES.map(addressOf)
export const VIDEO_URL = addressOf(VIDEO)
export const readVideo = () => readFile(new URL(`./files/${VIDEO}`, import.meta.url))

/** Serves the pictures and the video that the sample's video tools return. */
export const VIDEO_FILE_ROUTES = Object.fromEntries(
  [...SCENES, VIDEO].map((name) => [
    `GET /files/${name}`,
    async (_request: IncomingMessage, response: ServerResponse) => {
      const content = await readFile(new URL(`./files/${name}`, import.meta.url))
      // Everything but the video is sent as PNG, so a new scene must be one too.
      response.writeHead(200, { 'content-type': name === VIDEO ? 'video/mp4' : 'image/png' }).end(content)
    },
  ]),
)
