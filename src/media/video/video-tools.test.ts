/*
 * Tests the video tools from the outside: a real MCP client calls a real server, which runs the
 * installed melt and ffmpeg on a project in a temporary folder. Each engine test opens its own
 * setup through `connect`, so no project, job or file is shared between tests. Only downloads are
 * replaced, by a local picture or a 404. Two table tests at the start need no engine and check
 * plain functions.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { describe, expect, onTestFinished, test } from 'vitest'
import { prepareSampleVideo } from '../../../sample/video/prepare-video.js'
import type { ToolResult } from '../../shared/tools.js'
import { inspectionTimes } from './inspect.js'
import { createJobRunner } from './job-runner.js'
import { openVideo } from './open-video.js'
import { describeProbe } from './probe.js'
import { profileText } from './projects.js'
import { createVideoToolServer } from './tool-server.js'
import { buildVideoTools, ENGINE_MISSING } from './video-tools.js'

const words = (text: string) => text.trim().split(/\s+/)

/** The process that renders a project. */
function meltOf(dir: string) {
  // Linux lists the children of the main thread here, as pids separated by spaces.
  const children = words(readFileSync(`/proc/${process.pid}/task/${process.pid}/children`, 'utf8'))
  // The kernel separates arguments with NUL. runMelt puts `-progress2` first and startRender puts
  // the project file next, so this pair identifies the render of this folder.
  return Number(children.find((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`-progress2\0${dir}`)))
}

async function connect({ hasEngine = true } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'video-'))
  if (hasEngine) prepareSampleVideo(home)
  const jobs = createJobRunner()
  // The picture is read at the time of the download, so a test has to create blue.png before it
  // imports an address without `gone`.
  const fetchImpl: typeof fetch = async (url) =>
    String(url).includes('gone')
      ? new Response('', { status: 404 })
      : new Response(readFileSync(join(home, 'blue.png')))
  const { tools, api } = buildVideoTools({ ...openVideo(home), jobs }, { fetchImpl })
  const server = createVideoToolServer(tools, { version: '1.0.0', logFile: join(home, 'log') })
  const { url, secret } = await server.listen()
  const client = new Client({ name: 'test', version: '1.0.0' })
  const requestInit = { headers: { authorization: `Bearer ${secret}` } }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }))
  onTestFinished(async () => {
    // Jobs are cancelled before the folder is removed, since a running render still writes into
    // it.
    await Promise.all([client.close(), server.close(), ...jobs.list().map(({ id }) => jobs.cancel(id))])
    rmSync(home, { recursive: true })
  })

  // Empty until the project exists. Later calls send the current value, and a test can override it
  // because its own values are spread last.
  let project_id = ''
  const callTool = async (name: string, values = {}) =>
    ((await client.callTool({ name: `video_${name}`, arguments: { project_id, ...values } })) as ToolResult).content
  /** The text of a result, or of an input error. */
  const call = (name: string, values = {}) =>
    callTool(name, values).then(
      ([first]) => (first?.type === 'text' ? first.text : ''),
      (error: Error) => error.message,
    )
  const created = await call('project_create', { name: '릴스' })
  // Also checks the reply: if the wording or the default 9:16 size changes, there is no match and
  // the setup throws.
  project_id = /project_id (v-\d{8}-[0-9a-f]{6}), 화면 9:16 \(1080×1920 30fps\)/.exec(created)![1]!
  const dir = join(home, 'video-projects', project_id)
  // Small frames keep the renders short.
  writeFileSync(join(dir, 'profile'), profileText(180, 320))
  const render = async (values = {}) => /작업 ID (\w+)/.exec(await call('render', values))![1]!
  return { home, dir, id: project_id, api, jobs, call, callTool, render }
}

// Without times or a step, 15.5 seconds give six times that lie 15.5/6 apart, rounded to tenths. A
// step of 1 stops after twelve times although the video is longer. With an unknown length, only
// the valid time 3 remains.
test.each([
  [15.5, undefined, undefined, [0, 2.6, 5.2, 7.8, 10.3, 12.9]],
  [15.5, [], 1, [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]],
  [2, undefined, undefined, [0, 0.5, 1, 1.5]],
  [Number.NaN, [-1, 'x', 3], undefined, [3]],
])('looks at %s seconds with the times %j and the step %s', (seconds, times, every, expected) => {
  expect(inspectionTimes(seconds, times, every)).toEqual(expected)
})

test.each([
  [undefined, '1920×1080'],
  [[{}, { rotation: -90 }], '1080×1920'],
  [[{ rotation: 180 }], '1920×1080'],
])('describes a video as it is shown: %j', (sideData, size) => {
  // There is no `format` and no audio stream, so the line has no length and ends with the words
  // for no sound.
  const stream = { codec_type: 'video', width: 1920, height: 1080, r_frame_rate: '30/1', side_data_list: sideData }
  expect(describeProbe('a.mov', { streams: [stream] })).toBe(`a.mov — ${size} 30fps 소리 없음`)
})

// `meltOf` and the last check of the cancel test read /proc, which other systems lack.
describe.skipIf(process.platform !== 'linux')('with the installed melt and ffmpeg', { timeout: 180_000 }, () => {
  test('refuses without an engine before it looks at the arguments', async () => {
    const { call } = await connect({ hasEngine: false })
    // The project id is invalid too, so this answer proves that the engine is checked first.
    expect(await call('import', { project_id: 'nothing' })).toBe(`실패: ${ENGINE_MISSING}`)
    expect(await call('engine_status')).toContain('쓸 수 없어요')
  })

  test('imports, composes, inspects and renders a video with a transition, sound and a caption', async () => {
    const { home, dir, id, api, call, callTool, render } = await connect()
    // No shell is involved and the text is split at whitespace, so no single argument may contain
    // a space.
    const ffmpeg = (text: string) => execFileSync('ffmpeg', words(`-v error ${text}`), { cwd: home })
    ffmpeg('-f lavfi -i color=red:s=180x320:r=30:d=1 -f lavfi -i sine=440:d=1 -pix_fmt yuv420p 클립.mp4')
    ffmpeg('-f lavfi -i color=blue:s=180x320 -frames:v 1 blue.png')
    expect(await call('engine_status')).toContain('엔진 준비됨')
    // The picture is stored as a_20b.png: the percent sign is replaced and the query is dropped.
    const sources = [join(home, '클립.mp4'), 'https://files.example/a%20b.png?key=1']
    expect(await call('import', { sources })).toMatch(
      /^가져왔어요 2개\nassets\/클립.mp4 — 1.0초 180×320 30fps 소리 있음\nassets\/a_20b.png/,
    )

    // Two clips of 20 frames that overlap by 10 make 30 frames, one second at 30 fps. The caption
    // covers frames 0 to 9, which end just before the overlap.
    const args = words(`assets/클립.mp4 in=0 out=19 assets/a_20b.png in=0 out=19 -mix 10 -mixer luma -mixer mix:-1
      -filter qtext family=Pretendard size=60 fgcolour=0xffffffff geometry=0/200:180x100 in=0 out=9`)
    // Pushed separately because `words` would split it at the spaces. The ampersand is escaped in
    // the project XML and has to come back decoded.
    args.push('argument=첫 & 훅')
    expect(await call('compose', { args })).toContain('길이 30프레임(1초), 180×320')
    expect(await api.describeProject(id)).toMatchObject({
      recipe: args,
      captions: [{ text: '첫 & 훅', start: 0, end: 9 }],
    })

    const [text, sheet] = await callTool('inspect', { target: 'project', times: [0, 9] })
    expect(text).toEqual({ type: 'text', text: 'project 화면 2장(왼쪽 위부터): 0초, 9초' })
    // Bytes 16 to 19 of a PNG hold its width.
    expect(sheet?.type === 'image' && Buffer.from(sheet.data, 'base64').readUInt32BE(16)).toBe(540)
    // The clip lasts one second, so the time 5 is dropped. It is a single colour throughout, hence
    // frozen from start to end.
    expect(await call('inspect', { target: 'assets/클립.mp4', times: [5, 0.5] })).toBe(
      'assets/클립.mp4 화면 1장(왼쪽 위부터): 0.5초\n장면 튐: 없음\n멈춘 구간: 0.00~끝초',
    )

    // The second render starts before the first file exists.
    for (const job_id of [await render({ name: '릴스' }), await render({ name: '릴스', preset: 'preview' })]) {
      await expect.poll(() => call('job_wait', { job_id }), { timeout: 120_000 }).toMatch(/^완료 .*"seconds":1,/s)
    }
    expect(readdirSync(join(dir, 'renders')).sort()).toEqual(['릴스-2.mp4', '릴스.mp4'])
    const output = join(dir, 'renders', '릴스.mp4')
    // The backslash keeps ffmpeg from reading the comma as the end of the filter. The result is
    // raw bytes, three for each pixel.
    const pixels = (frame: number) =>
      ffmpeg(`-i ${output} -vf select=eq(n\\,${frame}) -frames:v 1 -f rawvideo -pix_fmt rgb24 -`)
    // Frame 2 lies before the transition, 15 inside it (frames 10 to 19) and 28 after it. The
    // first pixel shows which clips are visible. The caption is found by counting bright green
    // values, which white text has and the red and blue backgrounds lack.
    const seen = [2, 15, 28].map(pixels).map((rgb) => ({
      red: rgb[0]! > 60,
      blue: rgb[2]! > 60,
      caption: rgb.filter((value, at) => at % 3 === 1 && value > 200).length > 200,
    }))
    expect(seen).toEqual([
      { red: true, blue: false, caption: true },
      { red: true, blue: true, caption: false },
      { red: false, blue: true, caption: false },
    ])
    // Silence is 128 in unsigned 8-bit samples, so a value above 133 proves that the tone is
    // there.
    expect(ffmpeg(`-i ${output} -vn -ac 1 -f u8 -`).some((sample) => sample > 133)).toBe(true)
  })

  test('saves and imports nothing that is broken or leads outside', async () => {
    const { home, dir, id, api, call } = await connect()
    expect(await call('project_read', { project_id: '../../etc' })).toContain('project_id 가 올바르지 않아요')
    // Both saves use the same temporary file. The later one has to win with its project and its
    // recipe, as the checks below expect.
    await Promise.all([api.compose(id, ['color:blue', 'out=4']), api.compose(id, ['color:red', 'out=9'])])
    const xml = await call('project_read')
    const missingClip = '<mlt><producer id="a"><property name="resource">assets/gone.mp4</property></producer></mlt>'
    // A playlist with a media extension: it names another local file, so the extension alone must
    // not decide.
    writeFileSync(join(home, 'list.mp4'), '#EXTM3U\nfile:///etc/x.mp4')
    // The same playlist behind an ID3 tag with four bytes of content, so that it is not at the
    // start of the file.
    writeFileSync(join(home, 'tagged.mp3'), 'ID3\x03\0\0\0\0\0\x04note#EXTM3U\nfile:///etc/x.mp4')
    // Answers with -32602 are protocol errors for invalid arguments, which `call` returns as their
    // message. Those that begin with 실패 are ordinary tool results. Without its closing tag the
    // project still looks like MLT to the first check, so only the engine can refuse it.
    for (const [tool, values, reason] of [
      ['compose', { args: ['assets/gone.mp4'] }, /^실패: melt 실패: .*failed to load/i],
      ['project_write', { xml: missingClip }, /^실패: melt 실패/],
      ['project_write', { xml: xml.replace('</mlt>', '') }, /^실패: melt 실패/],
      ['project_write', { xml: xml.replace('>red<', '>/etc/x.png<') }, /-32602.*폴더 밖/],
      ['import', { sources: [join(home, 'list.mp4')] }, /가져올 수 없어요/],
      ['import', { sources: [join(home, 'tagged.mp3')] }, /가져올 수 없어요/],
      ['compose', { args: words('color:red out=9 -filter qtext resource=profile') }, /폴더 밖/],
      ['import', { sources: ['http://files.example/a.png'] }, /https 주소만/],
      ['import', { sources: ['https://files.example/gone.png'] }, /가져오기 실패: HTTP 404/],
      ['inspect', { target: '../../list.mp4' }, /폴더 밖/],
      ['job_wait', { job_id: 'nothing' }, /-32602.*없는 작업/],
    ] as const) {
      expect(await call(tool, values)).toMatch(reason)
    }
    // After all the refusals the project is the same to the last character, and no import has left
    // an asset.
    expect(await call('project_read')).toBe(xml)
    expect(await api.describeProject(id)).toMatchObject({
      recipe: ['color:red', 'out=9'],
      info: { frames: 10 },
      assets: [],
    })
    await expect(api.readRender(id, '../a.mp4', 0)).rejects.toThrow('결과 파일 이름')

    expect(await call('project_write', { xml: xml.replace('>red<', '>green<') })).toContain('바꿨어요')
    expect(readFileSync(join(dir, 'project.mlt.bak'), 'utf8')).toBe(xml)
    // Neither recipe.json nor the temporary project file may remain: the recipe no longer
    // describes a project that was written by hand.
    expect(readdirSync(dir).sort()).toEqual(
      words('assets inspect profile project.json project.mlt project.mlt.bak renders'),
    )
  })

  test('a render that is cancelled or killed is not done, and leaves no file and no process', async () => {
    const { dir, call, render } = await connect()
    // 900001 frames last over eight hours at 30 fps, so the render cannot finish before it is
    // ended.
    await call('compose', { args: ['color:red', 'out=900000'] })
    // After SIGTERM melt can exit with 0 and leave a playable file, which only the comparison with
    // the project's length exposes. SIGKILL leaves no exit code at all.
    for (const [ending, answer] of [
      ['cancel', '멈춘 작업이에요'],
      ['SIGTERM', '작업 실패'],
      ['SIGKILL', '작업 실패'],
    ] as const) {
      const job_id = await render()
      // The partial file lies in a temporary folder directly under the project, whose name is not
      // known here, so each entry is tried.
      const isWriting = () => readdirSync(dir).some((name) => existsSync(join(dir, name, 'render.mp4')))
      await expect.poll(isWriting, { timeout: 60_000 }).toBe(true)
      const pid = meltOf(dir)
      if (ending === 'cancel') expect(await call('job_cancel', { job_id })).toBe('작업 상태: cancelled')
      else process.kill(pid, ending)
      expect(await call('job_wait', { job_id })).toContain(answer)
      // The finished job must leave an empty renders folder, no partial file and no melt process.
      expect([readdirSync(join(dir, 'renders')), isWriting(), existsSync(`/proc/${pid}`)]).toEqual([[], false, false])
    }
  })
})
