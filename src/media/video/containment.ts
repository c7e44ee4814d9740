// Restricts the engine to a project's folder. It opens far more than paths: services and protocols as prefixes, files
// that refer to other files, and modules. So only what is known to stay inside is allowed.
import { sep } from 'node:path'
import { McpInputError } from '../../tools/server/tool-results.js'
import { decodeEntities } from './project-file.js'

const words = (text: string) => new Set(text.trim().split(/\s+/))

const SERVICE_OPTIONS = words('-attach -attach-cut -attach-track -attach-clip -filter -link -mixer -transition')
const EDITING_OPTIONS = words(`-audio-track -hide-video -blank -chain -group -join -mix -null-track -hide-track
  -remove -repeat -split -swap -track -video-track -hide-audio`)
/** Producers, then transitions and links, then filters. */
const SERVICES =
  words(`avformat avformat-novalidate blank color colour count framebuffer hold loader noise pango pgm pixbuf
  qimage qtext timewarp tone
  affine composite luma matte mix qtblend timeremap
  audiochannels audioconvert audiolevel audiomap audiospectrum audiowave audiowaveform avcolor_space avcolour_space
  avdeinterlace box_blur boxblur brightness channelcopy channelswap charcoal choppy chroma chroma_hold crop dance
  deinterlace dust dynamic_loudness dynamictext fieldorder freeze gamma grain grayscale greyscale imageconvert invert
  lift_gamma_gain lightshow lines loudness lumakey mask_apply mask_start mirror mono obscure oldfilm panner pillar_echo
  qtcrop rbpitch resample rescale resize sepia shape spot_remover strobe swresample swscale tcolor text threshold timer
  transition typewriter vignette volume watermark wave`)
/** Those filters of FFmpeg that have options for neither files nor commands. */
const AVFILTERS = new Set(
  `acompressor adeclick adelay aecho afade afftdn agate alimiter anlmdn aphaser avgblur bandpass bandreject
    bass bilateral boxblur cas chorus chromahold chromakey colorbalance colorchannelmixer colorcontrast
    colorcorrect colorhold colorize colorkey colorlevels colortemperature compand crop deband deblock deesser
    deflate delogo despill drawbox drawgrid dynaudnorm edgedetect eq equalizer exposure fade fillborders flanger
    gblur gradfun haas hflip highpass highshelf histeq hqdn3d hue huesaturation inflate lagfun lenscorrection
    limiter loudnorm lowpass lowshelf lumakey lut lutrgb lutyuv median monochrome negate nlmeans noise normalize
    pad perspective pixelize rgbashift rotate shear smartblur speechnorm stereotools superequalizer tmix
    transpose treble tremolo unsharp v360 vflip vibrance vibrato vignette yadif zoompan`
    .split(/\s+/)
    .map((name) => `avfilter.${name}`),
)
const ELEMENTS = words(`mlt profile producer chain link playlist entry blank tractor multitrack track filter transition
  property properties`)

/** Shown or stored as they are, never opened. */
const TEXT_PROPERTY = /^(argument|text|title|description|meta\..*)$/
const SERVICE_PROPERTY = /(^|\.)(mlt_service|filter|transition|factory)$/
/** They change the project's folder, load further properties from a file, or let a clip open other files. */
const FORBIDDEN_PROPERTY = /(^|\.)(root|properties|filtergraph|enable_drefs|use_absolute_path)$/
const ABSOLUTE = /(^|[:=|,;?&'"+\s])[\\/]/
const PARENT = /(^|[^\p{L}\p{N}._-])\.\.(?![\p{L}\p{N}.])/u
/** A picture's name is a printf format, which can spell any path. Percentages, numbering and built-in wipes cannot. */
const FORMAT = /%(?!luma\d|[-\d ]*[dx])[-+ #'*$.\d]*[a-z]/i
/** Inline markup, or options behind a question mark for the library that opens the file. */
const EMBEDDED = /<|\?.*[=:]/s
/** Projects, playlists, scripts and drawings, which refer to further files. */
const DOCUMENT =
  /\.(mlt|xml|westley|kdenlive(title)?|melt|inigo|graphics|jfx|jef|kino|story|json|lottie|rawr|tgs|svgz?|html?|qml|m3u8?|mpd|ffconcat|sdp|avs|vpy)($|[?"'\s])/i
/** Also a compressed drawing, and a file that starts with only blanks, whose type can't be determined. */
const DOCUMENT_START = /^(<|#EXTM3U|ffconcat|v=0|%!|%PDF|\s+$)/
const GZIP = Buffer.from([0x1f, 0x8b])

/** Whether a file would make the engine open other files. The engine uses both its name and its first bytes. */
export function refersToOtherFiles(name: string, head: Buffer) {
  if (DOCUMENT.test(name) || head.subarray(0, 2).equals(GZIP)) return true
  // An MP4 begins with a length, which may look like any character.
  if (head[0] === 0 && head.toString('latin1', 4, 8) === 'ftyp') return false
  // Without its byte order mark and zero bytes, text reads the same in every Unicode encoding.
  const text = head.toString('latin1').replaceAll('\0', '')
  return DOCUMENT_START.test(text.replace(/^(\xef\xbb\xbf|\xff\xfe|\xfe\xff)?(\s+(?=\S))?/, ''))
}

const isService = (name: string) => SERVICES.has(name) || AVFILTERS.has(name) || /^frei0r\.\w+$/.test(name)

type Fault = 'absolute' | 'outside' | null

function faultOfValue(value: string): Fault {
  if (ABSOLUTE.test(value)) return 'absolute'
  const prefixes = value.split(':').slice(0, -1)
  const hasUnknownPrefix = prefixes.some((prefix) => /^["'\s]*[a-z]/i.test(prefix) && !isService(prefix))
  return hasUnknownPrefix || [PARENT, FORMAT, DOCUMENT, EMBEDDED].some((rule) => rule.test(value)) ? 'outside' : null
}

const faultOfService = (value: string): Fault =>
  faultOfValue(value) ?? (isService(value.split(':')[0] ?? '') ? null : 'outside')

function faultOfProperty(name: string, value: string): Fault {
  if (TEXT_PROPERTY.test(name)) return null
  if (FORBIDDEN_PROPERTY.test(name)) return 'outside'
  return SERVICE_PROPERTY.test(name) && value ? faultOfService(value) : faultOfValue(value)
}

function faultOfArgument(argument: string, previous = ''): Fault {
  if (SERVICE_OPTIONS.has(previous)) return faultOfService(argument)
  const [, name, value = ''] = /^([\w.-]+)=(.*)$/s.exec(argument) ?? []
  // A chain's operand is a source even when it looks like a property.
  if (name === undefined || previous === '-chain' || value.includes('<?xml')) return faultOfValue(argument)
  return faultOfProperty(name, value)
}

/** Returns the arguments for melt when none of them refers to anything outside the project. */
export function checkComposeArgs(args: unknown): string[] {
  if (!Array.isArray(args) || args.length === 0 || !args.every((argument) => typeof argument === 'string')) {
    throw new McpInputError('args 는 문자열 배열이어야 해요.')
  }
  for (const [index, argument] of args.entries()) {
    if (/^-\D/.test(argument) && !SERVICE_OPTIONS.has(argument) && !EDITING_OPTIONS.has(argument)) {
      throw new McpInputError(`${argument} 는 도구가 정해요. 빼고 주세요.`)
    }
    const fault = faultOfArgument(argument, args[index - 1])
    if (fault === 'absolute') {
      throw new McpInputError(`절대 경로는 쓸 수 없어요: ${argument}. assets/ 아래 상대 경로를 쓰세요.`)
    }
    if (fault) throw new McpInputError(`프로젝트 폴더 밖은 쓸 수 없어요: ${argument}`)
  }
  return args
}

const DECLARATION = /^\ufeff?\s*<\?xml\s+version=.1\.0.(\s+encoding=.utf-8.)?(\s+standalone=.(yes|no).)?\s*\?>/i
/** A comment, an end tag's name, or a start tag's name, attributes and closing slash with the text behind it. */
const MARKUP =
  /\s*(?:<!--(?:-?[^-])*-->|<\/(\w+)\s*>|<(\w+)((?:\s+[\w:.-]+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*)\s*(\/?)>([^<]*))/sy
const ATTRIBUTE = /([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g
/** What the engine writes as the resource of something that has no file. */
const NO_FILE = /^<(producer|playlist|tractor|multitrack)>$/

interface Property {
  name: string
  value: string
  /** The position in the text of the filter that it belongs to. */
  filter?: number
}

/** Every attribute and property of a project file. Throws for markup that could hide one, such as a document type. */
function* propertiesOf(xml: string): Generator<Property> {
  const openFilters: number[] = []
  const text = xml.replace(DECLARATION, '').trimEnd()
  const markup = new RegExp(MARKUP)
  while (markup.lastIndex < text.length) {
    const found = markup.exec(text)
    const [, closed, element, attributeText = '', selfClosing, content = ''] = found ?? []
    const hasValue = element === 'property' && !selfClosing
    const isPlain = found && (!hasValue || text.startsWith('</property', markup.lastIndex))
    if (!isPlain || (element && !ELEMENTS.has(element))) throw new McpInputError('MLT XML 이 아니에요.')
    const attributes = [...attributeText.matchAll(ATTRIBUTE)].map(([, name = '', double, single]): [string, string] => [
      name,
      decodeEntities(double ?? single ?? ''),
    ])
    if (element === 'filter') openFilters.push(markup.lastIndex)
    const [filter] = openFilters
    if (element !== 'property') yield* attributes.map(([name, value]) => ({ name, value, filter }))
    else {
      const { name = '', value = '' } = Object.fromEntries(attributes)
      // The engine appends a property's text to its value attribute.
      yield { name, value: value + (selfClosing ? '' : decodeEntities(content)), filter }
    }
    if (closed === 'filter' || (element === 'filter' && selfClosing)) openFilters.pop()
  }
}

/** Throws unless everything that a normalised project file refers to is in its folder. */
export function checkProjectXml(xml: string, dir: string) {
  const properties = [...propertiesOf(xml)]
  const captions = new Set(
    properties
      .filter(({ name, value }) => SERVICE_PROPERTY.test(name) && /^qtext/.test(value))
      .map(({ filter }) => filter),
  )
  for (const { name, value, filter } of properties) {
    // A caption reads any file as HTML, whose pictures may be anywhere.
    const isHtmlFile = filter !== undefined && captions.has(filter) && /(^|\.)resource$/.test(name) && value !== ''
    const folder = [dir + sep, `${dir.replaceAll(sep, '/')}/`].find((start) => value.startsWith(start)) ?? ''
    if (isHtmlFile || (!NO_FILE.test(value) && faultOfProperty(name, value.slice(folder.length)))) {
      throw new McpInputError(`프로젝트 폴더 밖 파일은 쓸 수 없어요: ${value}. assets/ 상대 경로를 쓰세요.`)
    }
  }
}
