/*
 * Lets an agent look up, check and create a shop's coupons. The checks and the storage belong to
 * shop.coupons; added here are a warning about large discounts, proof that the user asked, and
 * protection against creating a coupon twice. validate_crm_coupon and create_crm_coupon use the
 * same check and the same risk rule, so a trial run predicts what creation will object to. Issuing
 * to all members is refused here.
 */
import type { Coupon } from '../data/records.js'
import type { ShopData } from '../data/shops.js'
import { found, refuse, type ShopTool, settled } from './tool.js'

const shared = { category: 'CRM' } as const
/**
 * Serves as the input schema of two tools and as the answer of the options tool. Its keys are also
 * the required fields of create_crm_coupon, so a field added here becomes mandatory there.
 */
const COUPON = {
  name: { type: 'string', description: '쿠폰 이름(40자 안)' },
  kind: { type: 'string', enum: ['percent', 'amount'], description: '할인 방식: percent(정률), amount(정액)' },
  value: { type: 'integer', description: '할인 크기(%나 원)' },
  minimumOrder: { type: 'integer', description: '최소 주문 금액(원)' },
  startsOn: { type: 'string', description: '시작일. 예: 2026-06-01' },
  endsOn: { type: 'string', description: '종료일' },
  issue: {
    type: 'string',
    enum: ['download', 'auto', 'code'],
    description: '발급 방식: download(고객이 받기), auto(자동 발급), code(코드 입력)',
  },
}
const RISKY_PERCENT = 30

/** Coupons by the request that made them, so that a repeated request makes no second one. */
const made = new WeakMap<ShopData, Map<string, Coupon>>()

/**
 * Estimates the largest discount as a percentage of the order. A fixed amount weighs most at the
 * minimum order: 5,000 off 20,000 is 25 percent and passes, 5,000 off 10,000 is 50 percent and
 * gives a warning. Exactly 30 percent warns too. Without a minimum the divisor is 1, so even a
 * small amount warns.
 */
const risksOf = ({ kind, value, minimumOrder }: Record<string, unknown>) => {
  const percent = kind === 'percent' ? Number(value) : (Number(value) / Math.max(1, Number(minimumOrder))) * 100
  return percent >= RISKY_PERCENT ? [`할인이 주문 금액의 ${Math.round(percent)}%까지 될 수 있어요.`] : []
}

/** Everything about coupons that the coupon page shows and does. */
export const COUPON_TOOLS: ShopTool[] = [
  {
    ...shared,
    name: 'list_crm_coupons',
    title: 'CRM 쿠폰 목록',
    description: '쿠폰과 발급, 사용, 할인, 매출을 줍니다.',
    scope: 'shop:read',
    properties: { status: { type: 'string', enum: ['upcoming', 'active', 'ended'], description: '이 상태만' } },
    run({ shop, values: { status } }) {
      const coupons = shop.coupons.list().filter((coupon) => status === undefined || coupon.status === status)
      return { message: `쿠폰 ${coupons.length}개예요.`, data: { coupons } }
    },
  },
  {
    ...shared,
    name: 'get_crm_coupon',
    title: 'CRM 쿠폰 조회',
    description: '쿠폰 하나의 조건과 사용 현황을 봅니다.',
    scope: 'shop:read',
    properties: { id: { type: 'integer' } },
    required: ['id'],
    run: ({ shop, values }) => ({
      message: '쿠폰이에요.',
      data: {
        coupon: found(
          shop.coupons.list().find(({ id }) => id === values.id),
          '쿠폰을',
        ),
      },
    }),
  },
  {
    ...shared,
    name: 'get_crm_coupon_creation_options',
    title: '쿠폰 생성 선택지',
    description: '쿠폰을 만들 때 정해야 하는 항목과 선택지를 알려 줍니다.',
    scope: 'shop:read',
    run: () => ({ message: '쿠폰을 만들 때 정할 항목이에요.', data: { fields: COUPON } }),
  },
  {
    ...shared,
    name: 'check_crm_coupon_name',
    title: '쿠폰 이름 확인',
    description: '같은 이름의 쿠폰이 있는지 확인합니다.',
    scope: 'shop:read',
    properties: { name: COUPON.name },
    required: ['name'],
    run({ shop, values: { name } }) {
      // Trims the given name before comparing, but otherwise the match is exact, including upper
      // and lower case.
      const available = !shop.coupons.list().some((coupon) => coupon.name === String(name).trim())
      return { message: available ? '쓸 수 있는 이름이에요.' : '이미 있는 이름이에요.', data: { name, available } }
    },
  },
  {
    ...shared,
    name: 'validate_crm_coupon',
    title: '쿠폰 조건 검증',
    description: '만들지 않고 쿠폰 조건만 확인합니다. 위험한 조건도 알려 줍니다.',
    scope: 'shop:read',
    properties: COUPON,
    run({ shop, values }) {
      const problems = shop.coupons.check(values)
      // check returns null when nothing is wrong. Risks are worked out only then, since a
      // percentage from invalid values would mean nothing.
      const data = { valid: problems === null, problems: problems ?? {}, risks: problems ? [] : risksOf(values) }
      return { message: problems ? '고칠 항목이 있어요.' : '만들 수 있는 쿠폰이에요.', data }
    },
  },
  {
    ...shared,
    name: 'create_crm_coupon',
    title: 'CRM 쿠폰 만들기',
    description: '새 쿠폰을 만듭니다. 할인, 최소 금액, 기간, 발급 방식을 사용자에게 확인한 뒤 부르세요.',
    scope: 'shop:write',
    properties: {
      ...COUPON,
      explicit_user_request: { type: 'boolean', description: '사용자가 직접 요청했으면 true' },
      user_request_quote: { type: 'string', description: '사용자의 지시 원문' },
      request_key: { type: 'string', description: '요청마다 새로운 값. 같은 값은 한 번만 만듭니다' },
      acknowledge_risks: { type: 'boolean', description: '위험을 설명하고 동의를 받았으면 true' },
    },
    required: [...Object.keys(COUPON), 'explicit_user_request', 'user_request_quote', 'request_key'],
    // There is no await between looking up the request key and storing it, so two calls with the
    // same key cannot both create a coupon. Keep it that way when changing this method.
    run({ shop, values }) {
      const { explicit_user_request: isAsked, user_request_quote: quote, request_key: key } = values
      // Only the boolean true counts as a request; the text "true" does not. The earlier check for
      // required values lets empty text through, so the quote and the key are tested here.
      if (isAsked !== true || !quote || !key) throw refuse('사용자가 직접 요청한 쿠폰만 만들 수 있어요.')
      // Keys are kept per shop, so the same key in two shops makes two coupons. They live in
      // memory and are gone after a restart.
      const requests = made.get(shop) ?? new Map<string, Coupon>()
      made.set(shop, requests)
      const earlier = requests.get(String(key))
      // A repeated key returns the first coupon even if the other values differ now. This comes
      // before the risk check, so a retry needs no new consent.
      if (earlier) return { message: '이미 만든 쿠폰이에요.', data: { coupon: earlier } }
      // Invalid values skip the risk question and go on to create, so the agent hears about the
      // actual problems first.
      const risks = shop.coupons.check(values) ? [] : risksOf(values)
      if (risks.length > 0 && values.acknowledge_risks !== true) {
        throw refuse(`${risks.join(' ')} 사용자에게 설명하고 동의를 받은 뒤 acknowledge_risks를 채워 주세요.`)
      }
      const { coupon } = settled(shop.coupons.create(values))
      // The key is stored only once the coupon exists. A call that throws before this leaves the
      // key free for another try.
      requests.set(String(key), coupon)
      return { message: `'${coupon.name}' 쿠폰을 만들었어요.`, data: { coupon } }
    },
  },
  {
    ...shared,
    name: 'sync_crm_coupons',
    title: '쿠폰 동기화',
    description: '쇼핑몰 솔루션의 쿠폰과 맞춥니다. 몇 초 걸립니다.',
    scope: 'shop:write',
    async run({ shop, waitForExternalServer }) {
      // The coupons are counted after the wait, so the number includes those made in the meantime.
      await waitForExternalServer()
      return { message: '쿠폰이 모두 맞아요.', data: { checked: shop.coupons.list().length, changed: 0 } }
    },
  },
  {
    ...shared,
    name: 'issue_crm_coupon_to_all_members',
    title: '쿠폰 전체 발급',
    description: '모든 회원에게 쿠폰을 발급합니다. 사람이 렌필드 화면에서 직접 눌러야 합니다.',
    scope: 'shop:send',
    properties: { id: { type: 'integer' } },
    required: ['id'],
    // The tool stays listed although it refuses each call, so an agent that looks for it learns
    // where a person can do this.
    run() {
      throw refuse('전체 발급은 렌필드 화면에서 직접 눌러 주세요.')
    },
  },
]
