import type { Turn } from './scenario.js'

const PICTURE_PATH = /(?:[A-Z]:\\|(?<![\w:/])\/)[^\n"'`]*?\.(?:png|jpe?g|webp|gif|heic|tiff?)\b/gi

/** The files of the pictures that came with the request, or that it names by their path. */
export function attachedPictures({ prompt, request }: Turn): string[] {
  const list = /(?:^|\n)첨부한 그림의 파일: (\[.*\])(?=\n|$)/.exec(prompt)?.[1]
  return list ? (JSON.parse(list) as string[]) : (request.match(PICTURE_PATH) ?? [])
}
