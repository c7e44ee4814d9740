/*
 * Checks the three guards that keep the video engine inside a project's folder: for command
 * arguments, for project XML and for the first bytes of a file. The tables pair an input with part
 * of the expected message, or with null or a boolean, so a refusal for the wrong reason fails as
 * well.
 */
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { checkComposeArgs, checkProjectXml, refersToOtherFiles } from './containment.js'

test('editing arguments and any caption text pass', () => {
  const args =
    `assets/클립_1.mp4 in=0 out=10 color:white timewarp:2.0:assets/a.mp4 -mix 15 -mixer luma -mixer mix:-1 -blank 5
    -filter watermark resource=assets/logo.png transition=composite composite.geometry=0=0%/0%:100%x100%;30=5/5:9x9
    assets/%03d.png -mixer luma:%luma01.pgm
    -filter qtext geometry=60/1350:960x300 fgcolour=#ffffff
    -filter avfilter.boxblur av.lr=5 -filter avfilter.crop av.w=200`.split(/\s+/)
  // Added separately because the split above would break it at its blanks. As the value of
  // `argument` it is only text, so its address, angle bracket and dots pass.
  args.push('argument=SALE: 1+1 <오늘만> https://shop.example/a ... 끝')
  expect(checkComposeArgs(args)).toEqual(args)
})

test.each<[unknown, string]>([
  [[], '문자열 배열'],
  [['a', 1], '문자열 배열'],
  ...['-consumer', '-repository', '-serialise'].map((option): [string[], string] => [[option], '도구가 정해요']),
  ...[
    '/etc/passwd',
    'resource=C:\\x\\logo.png',
    '\\\\host\\a',
    'avformat:/etc/x',
    'file:///x',
    'http://host/a.mp4',
    'resource="/etc/x"',
    '/etc/a=b.png',
  ].map((value): [string[], string] => [[value], '절대 경로']),
  ...[
    '../x.mp4',
    'qimage:../x.png',
    'luma=%../x',
    'tcp:host:80',
    'timewarp:2:concat:a|b',
    'xml:assets/a.bin',
    'assets/a.MLT',
    'resource=assets/a.m3u8',
    'mlt_service=xml',
    'text=<?xml version="1.0"?><mlt/>',
    'assets/a.mov?enable_drefs=1',
    './assets/a.mov?enable_drefs:1',
    'qimage:.%c/x.png',
    '.%.0x./x.png',
    'producer.properties=assets/a.txt',
    'filtergraph=movie=x.png',
  ].map((value): [string[], string] => [[value], '폴더 밖']),
  [['-filter', 'ladspa', 'resource=assets/a.so'], '폴더 밖'],
  [['-filter', 'avfilter.subtitles', 'av.filename=assets/a.ass'], '폴더 밖'],
  [['-filter', 'watermark:/etc/a=b.png'], '절대 경로'],
  [['-chain', 'text=/../../x.png'], '절대 경로'],
])('%j is refused', (args, reason) => {
  expect(() => checkComposeArgs(args)).toThrow(reason)
})

/**
 * `attributes` needs a leading blank, since it directly follows the quoted id.
 */
const producer = (body: string, attributes = '') => `<mlt><producer id="a"${attributes}>${body}</producer></mlt>`
const resource = (value: string) => producer(`<property name="resource">${value}</property>`)

/**
 * `inside` precedes the resource, so a nested filter is already closed when the resource is read.
 * The resource must still count as the outer filter's.
 */
const filter = (service: string, inside = '') =>
  `<filter mlt_service="${service}">${inside}<property name="resource">assets/a.png</property></filter>`

// Values are judged as the engine would read them: `value="."` followed by the text `./x.png`
// makes `../x.png`, and `&#47;` is a slash. Markup that could hide a value is refused as a whole,
// with the other message.
test.each<[string, string | null]>([
  [producer(`<filter mlt_service="qtext"/>${filter('watermark')}`), null],
  [producer(filter('qtext')), '폴더 밖'],
  [producer(filter('qtext', '<filter></filter>')), '폴더 밖'],
  [producer('<filter mlt_service="mask_start" filter="qtext" filter.resource="assets/a.png"/>'), '폴더 밖'],
  [producer('<property name="resource" value=".">./x.png</property>'), '폴더 밖'],
  [producer('<property name="properties">assets/a.txt</property>'), '폴더 밖'],
  [resource('assets/a.png'), null],
  [`<?xml version="1.0" encoding="utf-8"?>\n<!-- 메모 -->${resource('/data/project/assets/a.png')}`, null],
  [resource('/etc/x.png'), '폴더 밖'],
  [resource('/data/project/../other/a.png'), '폴더 밖'],
  [resource('&#47;etc&#x2f;x.png'), '폴더 밖'],
  [producer("<property name='luma'>/etc/x.pgm</property>"), '폴더 밖'],
  [producer('<property name="resource" value="/etc/x.png"/>'), '폴더 밖'],
  [producer('', ' resource="/etc/x.png"'), '폴더 밖'],
  [producer('<property name="mlt_service">lavfi</property>'), '폴더 밖'],
  ["<mlt root='assets'></mlt>", '폴더 밖'],
  [resource('<![CDATA[/etc/x.png]]>'), 'MLT XML'],
  [resource('.<!-- -->./x.png'), 'MLT XML'],
  [`<!DOCTYPE mlt [<!ENTITY x "/etc/x.png">]>${resource('&x;')}`, 'MLT XML'],
  [`<?xml version="1.0" encoding="UTF-7"?>${resource('a')}`, 'MLT XML'],
  ['<mlt><consumer target="a.mp4"/></mlt>', 'MLT XML'],
])('the project file %s: %s', (xml, reason) => {
  // The folder's own path is cut off before the check, so `/data/project/assets/a.png` passes,
  // while `/data/project/../other/a.png` leaves `../other/a.png` and fails.
  const check = () => checkProjectXml(xml, '/data/project')
  if (reason) expect(check).toThrow(reason)
  else expect(check).not.toThrow()
})

// The 60 in the MP4's length is the character `<`, which would look like markup if the zero byte
// and `ftyp` weren't tested first. The comment also has `ftyp` at offset 4, but no zero byte at
// the start.
test.each<[string, Buffer, boolean]>([
  ['a compressed drawing', gzipSync('<svg/>'), true],
  ['a drawing in UTF-16', Buffer.from('\ufeff <svg/>', 'utf16le'), true],
  ['a comment that poses as an MP4', Buffer.from('<!--ftyp--><svg/>'), true],
  ['nothing but blanks', Buffer.alloc(4096, ' '), true],
  ['an MP4 whose first box has 60 bytes', Buffer.from('\0\0\0<ftypisom'), false],
  ['the padding of an MP3', Buffer.alloc(4096), false],
])('a file that begins with %s', (_what, head, refers) => {
  // The name is harmless in each case, so the result depends on the bytes alone.
  expect(refersToOtherFiles('a.png', head)).toBe(refers)
})
