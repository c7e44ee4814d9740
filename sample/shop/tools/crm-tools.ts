/*
 * Covers customer groups, message campaigns and customer inquiries. Creating, changing and
 * cancelling a campaign all build a complete input and hand it to plan with a function that stores
 * it, so the three share one dry run. Changing and cancelling first go through changed, which
 * fills the gaps from the stored campaign. The rules for valid input are in shop.campaigns and
 * shop.messages, whose outcomes pass through settled. A reply to an inquiry goes out to a customer
 * and therefore needs the user's explicit request.
 */
import type { CampaignInput } from '../data/records.js'
import { FIELD_NAMES, OPERATOR_NAMES } from '../data/segments.js'
import { CHANNEL_NAMES } from './subjects.js'
import { found, refuse, type ShopTool, settled, type ToolCall } from './tool.js'

const shared = { category: 'CRM' } as const
/**
 * More than a schema: changed takes the list of fields to carry over from these keys. A key added
 * here must therefore also be a field of a campaign, or updates would carry an undefined value for
 * it.
 */
const CAMPAIGN = {
  name: { type: 'string', description: '캠페인 이름(40자 안)' },
  channel: {
    type: 'string',
    enum: Object.keys(CHANNEL_NAMES),
    description: '보낼 방법: alimtalk(알림톡), sms(문자), email(이메일)',
  },
  segmentId: { type: 'string', description: '받을 고객군. list_crm_segments의 id' },
  message: { type: 'string', description: '보낼 글(1,000자 안)' },
  couponId: { type: ['integer', 'null'], description: '함께 보낼 쿠폰' },
  sendAt: { type: ['string', 'null'], description: '보낼 시각(ISO). null이면 초안' },
}
const ID = { id: { type: 'integer', description: '캠페인 번호' } }
const DRY_RUN = { dry_run: { type: 'boolean', description: 'true면 바꾸지 않고 결과만 미리 봅니다' } }

const CONDITION = {
  field: {
    type: 'string',
    enum: Object.keys(FIELD_NAMES),
    description: '조건 항목: order_count(주문 수), total_spent(쓴 금액), days_since_order(마지막 주문 뒤 날수)',
  },
  operator: { type: 'string', enum: Object.keys(OPERATOR_NAMES), description: '비교 방식: gte(이상), lte(이하)' },
  value: { type: 'number', description: '비교할 값' },
}
/**
 * Only the keys of CONDITION are required, so whatever "more" adds is optional. create_crm_segment
 * uses this to nest a list of alternatives, any_of, one level deep inside a condition.
 */
const conditions = (description: string, more: Record<string, object> = {}) => ({
  type: 'array',
  description,
  items: { type: 'object', properties: { ...CONDITION, ...more }, required: Object.keys(CONDITION) },
})

/** Plans a campaign and, unless the call only wants to see the plan, stores it. */
function plan({ shop, values }: ToolCall, input: object, store: () => ReturnType<typeof shop.campaigns.create>) {
  // Only the boolean true asks for a dry run; with a missing value or the text "true", the
  // campaign is stored. The store function is not called on a dry run, so nothing can be written
  // by then.
  if (values.dry_run !== true) {
    const { campaign } = settled(store())
    return { message: `'${campaign.name}' 캠페인을 저장했어요.`, data: { campaign } }
  }
  // Checks a copy, so the input that is returned below keeps its fields as they were built.
  const fields = shop.campaigns.check({ ...input })
  // Sends the problems through settled, as a failed store would, so a dry run and a real one
  // report invalid input in the same way. The lines below count on not being reached in that case.
  if (fields) settled({ ok: false, error: '입력한 내용을 확인해 주세요.', fields })
  const { segmentId } = input as CampaignInput
  // The "!" relies on the check above having refused a segmentId that does not exist.
  const audience = shop.campaigns.segments().find(({ id }) => id === segmentId)!.size
  return {
    message: '아직 저장하지 않았어요. 이대로 저장할 수 있어요.',
    data: { dryRun: true, campaign: input, audience },
  }
}

/** The campaign's own fields, with those that the call changes. */
function changed({ shop, values }: ToolCall): CampaignInput {
  // The id is converted with Number, so the text "12" finds campaign 12.
  const campaign = found(shop.campaigns.get(Number(values.id)), '캠페인을')
  const fields = Object.keys(CAMPAIGN) as (keyof CampaignInput)[]
  // Asks whether the field was sent, not whether it has a value, because null has a meaning here.
  // A call with couponId null removes the coupon, while a call without couponId keeps it. Using ??
  // instead would make it impossible to clear a coupon or a sending time.
  return Object.fromEntries(fields.map((field) => [field, field in values ? values[field] : campaign[field]])) as never
}

/** Messages to groups of customers, and customer inquiries. */
export const CRM_TOOLS: ShopTool[] = [
  {
    ...shared,
    name: 'list_crm_segments',
    title: '고객군 목록',
    description: '메시지를 받을 수 있는 고객군과 인원을 줍니다.',
    scope: 'shop:read',
    run: ({ shop }) => ({ message: '고객군이에요.', data: { segments: shop.campaigns.segments() } }),
  },
  {
    ...shared,
    name: 'create_crm_segment',
    title: 'CRM 고객군 만들기',
    description: '최근 6개월의 주문으로 고객을 골라 고객군으로 저장합니다.',
    scope: 'shop:write',
    properties: {
      name: { type: 'string', description: '고객군 이름(40자 안)' },
      filters: conditions('대상 조건. 모두 맞는 고객만 들어갑니다', {
        any_of: conditions('또는: 이 가운데 하나만 맞아도 됩니다'),
      }),
    },
    required: ['name', 'filters'],
    // The values go on as they came, so the name, the filters and their nested alternatives are
    // judged by createSegment.
    run({ shop, values }) {
      const { segment } = settled(shop.campaigns.createSegment(values))
      return { message: `'${segment.name}' 고객군을 만들었어요.`, data: { segment } }
    },
  },
  {
    ...shared,
    name: 'preview_crm_audience',
    title: '받을 고객 미리 보기',
    description: '고객군 하나의 인원을 미리 봅니다.',
    scope: 'shop:read',
    properties: { segmentId: CAMPAIGN.segmentId },
    required: ['segmentId'],
    run({ shop, values }) {
      // Segment ids are text and are compared without conversion, unlike the campaign numbers
      // elsewhere.
      const segment = shop.campaigns.segments().find(({ id }) => id === values.segmentId)
      // The segment itself is the data here, not wrapped in a named field as in most other tools.
      return { message: '받을 고객이에요.', data: found(segment, '고객군을') }
    },
  },
  {
    ...shared,
    name: 'list_crm_campaigns',
    title: 'CRM 캠페인 목록',
    description: '초안, 예약, 발송한 캠페인과 성과를 줍니다.',
    scope: 'shop:read',
    properties: { status: { type: 'string', enum: ['draft', 'scheduled', 'sent'], description: '이 상태만' } },
    run({ shop, values: { status } }) {
      // Without a status the filter lets everything through, so the list is complete by default.
      const campaigns = shop.campaigns.list().filter((campaign) => status === undefined || campaign.status === status)
      return { message: `캠페인 ${campaigns.length}개예요.`, data: { campaigns } }
    },
  },
  {
    ...shared,
    name: 'list_kakao_campaigns',
    title: '카카오 캠페인 목록',
    description: '알림톡으로 보낸 캠페인을 줍니다.',
    category: '카카오',
    scope: 'shop:read',
    run({ shop }) {
      // The channel is fixed, so this tool takes no values. Its category is set after the shared
      // one is spread and replaces it.
      const campaigns = shop.campaigns.list().filter(({ channel }) => channel === 'alimtalk')
      return { message: `알림톡 캠페인 ${campaigns.length}개예요.`, data: { campaigns } }
    },
  },
  {
    ...shared,
    name: 'get_crm_campaign',
    title: 'CRM 캠페인 조회',
    description: '캠페인 하나의 글과 성과를 봅니다.',
    scope: 'shop:read',
    properties: ID,
    required: ['id'],
    run({ shop, values }) {
      return { message: '캠페인이에요.', data: { campaign: found(shop.campaigns.get(Number(values.id)), '캠페인을') } }
    },
  },
  {
    ...shared,
    name: 'get_crm_campaign_capabilities',
    title: '캠페인 작성 안내',
    description: '캠페인을 쓸 때 정할 항목과 보낼 수 있는 시간을 알려 줍니다.',
    scope: 'shop:read',
    // Returns the schema of the fields itself, so this guide and the inputs of the create and
    // update tools cannot drift apart.
    run: () => ({
      message: '캠페인 작성 안내예요.',
      data: { fields: CAMPAIGN, sendingHours: '광고 메시지는 08시부터 21시 사이에만 보낼 수 있어요.' },
    }),
  },
  {
    ...shared,
    name: 'create_crm_scheduled_campaign',
    title: 'CRM 캠페인 만들기',
    description: '캠페인을 초안이나 예약으로 만듭니다. 먼저 dry_run으로 받을 고객 수를 확인하세요.',
    scope: 'shop:write',
    properties: { ...CAMPAIGN, ...DRY_RUN },
    required: ['name', 'channel', 'segmentId', 'message'],
    run(call) {
      // Picks out the campaign's fields by name, so that dry_run and unknown values do not reach
      // the store. A missing coupon or time becomes null, and a null time makes a draft.
      const { name, channel, segmentId, message, couponId = null, sendAt = null } = call.values
      const input = { name, channel, segmentId, message, couponId, sendAt }
      return plan(call, input, () => call.shop.campaigns.create(input))
    },
  },
  {
    ...shared,
    name: 'update_crm_scheduled_campaign',
    title: 'CRM 캠페인 고치기',
    description: '아직 보내지 않은 캠페인을 고칩니다. 바꿀 항목만 보내세요.',
    scope: 'shop:write',
    properties: { ...ID, ...CAMPAIGN, ...DRY_RUN },
    required: ['id'],
    run(call) {
      // The stored campaign is read on each call and merged before the check. The check thus sees
      // the complete campaign, and a change to one field is also tested against the unchanged
      // ones.
      const input = changed(call)
      return plan(call, input, () => call.shop.campaigns.update(Number(call.values.id), { ...input }))
    },
  },
  {
    ...shared,
    name: 'cancel_crm_scheduled_campaign',
    title: 'CRM 캠페인 예약 취소',
    description: '예약한 캠페인을 초안으로 되돌립니다.',
    scope: 'shop:write',
    properties: { ...ID, ...DRY_RUN },
    required: ['id'],
    run(call) {
      // sendAt is set after the merge, so it ends up null even if the call sends a time. A
      // campaign planned for a certain hour keeps its text, group and coupon and becomes a draft
      // again.
      const input = { ...changed(call), sendAt: null }
      return plan(call, input, () => call.shop.campaigns.update(Number(call.values.id), input))
    },
  },
  {
    ...shared,
    name: 'list_customer_inquiries',
    title: '고객 문의 목록',
    description: '최근 문의를 답장을 기다리는 순서로 줍니다.',
    category: '고객 문의',
    scope: 'shop:read',
    // Keeps the order in which shop.messages lists the inquiries.
    run: ({ shop }) => ({ message: '고객 문의예요.', data: { inquiries: shop.messages.list() } }),
  },
  {
    ...shared,
    name: 'get_customer_inquiry',
    title: '고객 문의 조회',
    description: '문의 하나의 대화와 주문을 봅니다.',
    category: '고객 문의',
    scope: 'shop:read',
    properties: { id: { type: 'integer' } },
    required: ['id'],
    run({ shop, values }) {
      // An inquiry number is converted like a campaign number, so text with digits works too.
      return { message: '문의예요.', data: { inquiry: found(shop.messages.get(Number(values.id)), '문의를') } }
    },
  },
  {
    ...shared,
    name: 'reply_to_customer_inquiry',
    title: '고객 문의 답장',
    description: '고객에게 답장을 보냅니다. 보낼 글을 사용자에게 확인한 뒤 부르세요.',
    category: '고객 문의',
    scope: 'shop:send',
    properties: {
      id: { type: 'integer' },
      text: { type: 'string', description: '답장(1,000자 안)' },
      explicit_user_request: { type: 'boolean', description: '사용자가 직접 요청했으면 true' },
    },
    required: ['id', 'text', 'explicit_user_request'],
    run({ shop, member, values: { id, text, explicit_user_request: isAsked } }) {
      // This comes before the reply because a sent message cannot be taken back here. Only the
      // boolean true is accepted.
      if (isAsked !== true) throw refuse('사용자가 확인한 답장만 보낼 수 있어요.')
      // The sender's name comes from the member behind the token, not from the call, so an agent
      // cannot write under another name. The text is passed on unconverted for reply to judge.
      const { thread } = settled(shop.messages.reply(Number(id), member.name, text))
      return { message: '답장을 보냈어요.', data: { inquiry: thread } }
    },
  },
]
