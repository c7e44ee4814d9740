/*
 * Handles a shop's advertising images and videos without passing file contents through the tools.
 * An upload takes three steps: request_asset_upload announces each file and returns a shell
 * command, the agent runs that command, and confirm_asset_upload registers the file by the key
 * from the first step. The announced id ties the steps together, as it is both the key and the
 * last part of the upload address.
 */
import { shellWord } from '../../shared/shell-word.js'
import type { Upload } from '../data/assets.js'
import { refuse, type ShopTool } from './tool.js'

const TYPES = ['image/png', 'image/jpeg', 'video/mp4']
const LARGEST_FILE = 30 * 1024 * 1024
const category = '소재'

/**
 * Anything but an array counts as an empty list. Spreading turns a null entry into an empty
 * object, so the callers can destructure each entry without an error.
 */
const entriesOf = (value: unknown) => (Array.isArray(value) ? value.map((entry) => ({ ...entry })) : [])
/**
 * Describes a list whose items need each of the given properties. This only informs the agent,
 * since the check before a run does not look into items; the tools test those themselves.
 */
const filesOf = (properties: Record<string, object>) => ({
  type: 'array',
  items: { type: 'object', properties, required: Object.keys(properties) },
})

/**
 * asset_key has the prefix "asset-", whereas gcs_key is the bare id, so the two cannot be
 * exchanged.
 */
const assetOf = ({ id, folder, name, size }: Upload, origin: string) => ({
  asset_key: `asset-${id}`,
  logical_path: folder,
  file_name: name,
  size_bytes: size,
  public_url: `${origin}/uploads/${id}`,
})

/** The shop's asset library. */
export const ASSET_TOOLS: ShopTool[] = [
  {
    name: 'list_ad_assets',
    title: '소재함 조회',
    description: '소재함에 보관된 이미지와 영상을 asset_key와 함께 조회합니다.',
    category,
    scope: 'shop:read',
    run({ shop, origin }) {
      const assets = shop.assets.list().map((upload) => assetOf(upload, origin))
      return { message: `소재함에 소재가 ${assets.length}개 있어요.`, data: { assets } }
    },
  },
  {
    name: 'request_asset_upload',
    title: '소재 업로드 주소 발급',
    description: '소재함에 올릴 파일마다 업로드 명령을 발급합니다. 명령을 실행한 뒤 confirm_asset_upload로 등록합니다.',
    category,
    scope: 'shop:write',
    properties: {
      logical_path: { type: 'string', description: '소재함 폴더' },
      files: filesOf({
        file_name: { type: 'string' },
        mime_type: { type: 'string', enum: TYPES },
        size_bytes: { type: 'integer' },
        local_path: { type: 'string' },
      }),
    },
    required: ['files'],
    run({ shop, values, origin }) {
      const uploads = entriesOf(values.files).map(
        ({ file_name: name, mime_type: type, size_bytes: size, local_path }) => {
          // The size test is written so that a missing or non-numeric size fails too. The largest
          // size is 30 × 1024 × 1024 = 31,457,280 bytes, and a file of just that size passes.
          if (!name || !TYPES.includes(type) || !(size > 0 && size <= LARGEST_FILE)) {
            throw refuse('30MB 이하의 PNG, JPEG, MP4 파일을 이름과 함께 알려 주세요.')
          }
          const { id } = shop.assets.announce({ folder: String(values.logical_path ?? 'meta-ads'), name, type, size })
          // The path comes from the call and ends up in a shell command, so it must go through
          // shellWord to stay a single word.
          const command = `curl -fsS -T ${shellWord(String(local_path))} ${origin}/uploads/${id}`
          return { file_name: name, gcs_key: id, command }
        },
      )
      return { message: `업로드 주소 ${uploads.length}개를 발급했어요.`, data: { uploads } }
    },
  },
  {
    name: 'confirm_asset_upload',
    title: '소재 등록',
    description: '업로드한 파일을 gcs_key로 소재함에 등록합니다.',
    category,
    scope: 'shop:write',
    properties: { files: filesOf({ gcs_key: { type: 'string' } }) },
    required: ['files'],
    run({ shop, values, origin }) {
      const registered = []
      const failed = []
      for (const { gcs_key } of entriesOf(values.files)) {
        const upload = shop.assets.register(String(gcs_key))
        // A file that cannot be registered is listed with a reason and does not stop the others.
        // The agent has to look at failed, because the message counts only the registered ones.
        if (upload) registered.push(assetOf(upload, origin))
        else failed.push({ gcs_key, reason: '파일이 끝까지 올라오지 않았어요.' })
      }
      return { message: `소재 ${registered.length}개를 등록했어요.`, data: { registered, failed } }
    },
  },
]
