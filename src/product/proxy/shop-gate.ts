import { textOr } from '../../shared/read-value.js'
import type { ShopPin } from '../shop-pin.js'
import { localToolError, type ToolResult } from './tool-result.js'

/** Earlier instructions made agents set this when the user had agreed to another shop. It has no effect any more. */
const SHOP_CONFIRM_FLAG = 'shop_confirmed_by_user'

export const SHOP_PARAMETER_RULE = '생략하면 이 대화에 고정한 몰로 실행됩니다. 다른 몰은 이 대화에서 실행하지 마세요.'

/** One of the shop's tools as its server lists it; members that aren't named here pass unchanged. */
export interface CatalogTool {
  name: string
  title?: string
  description?: string
  annotations?: { readOnlyHint?: boolean }
  inputSchema?: { properties?: Record<string, object> }
}

export type Pin = ShopPin & { shopName: string }

/**
 * Adds the rule to the description of every tool with a shop parameter, and collects those tools' names in `scoped`.
 */
export function augmentShopTools(tools: readonly CatalogTool[], scoped: Set<string>): CatalogTool[] {
  return tools.map((tool) => {
    const target = tool.inputSchema?.properties?.targetShopName as { description?: string } | undefined
    if (!target) return tool
    scoped.add(tool.name)
    const description = `${target.description ?? ''} ${SHOP_PARAMETER_RULE}`
    const properties = {
      ...tool.inputSchema!.properties,
      targetShopName: { ...target, description },
      [SHOP_CONFIRM_FLAG]: {
        type: 'boolean',
        description: '이 플래그는 프록시가 걷어내고 무시해요. 다른 몰 지정에는 쓰지 마세요.',
      },
    }
    return { ...tool, inputSchema: { ...tool.inputSchema, properties } }
  })
}

const isScalar = (value: unknown) => typeof value === 'string' || typeof value === 'number'

/** Restricts a call to the conversation's shop: adds the shop's number, and refuses any other shop. */
export function applyShopGate(call: {
  name: string
  args: Record<string, unknown>
  currentShop: Pin | null
  scoped: ReadonlySet<string>
}): { args: Record<string, unknown> } | { error: ToolResult } {
  const { [SHOP_CONFIRM_FLAG]: _ignored, ...args } = call.args
  const { currentShop: pin } = call
  if (!pin) return { args }
  const { targetShopName, tenantId } = args
  const name = textOr(targetShopName, '').trim()
  // A list with the right number must not be accepted as that number: false matches no shop.
  const isGiven = tenantId !== undefined && tenantId !== null
  const tenant = isGiven ? isScalar(tenantId) && String(tenantId).trim() : ''
  if ((tenant === '' || tenant === pin.tenantId) && (name === '' || name === pin.shopName)) {
    // The server would use the token's shop for an empty number.
    const takesShop = call.scoped.has(call.name) || 'tenantId' in args
    if (tenant !== '' || !takesShop) return { args }
    const { tenantId: _empty, ...others } = args
    // A name can belong to several shops of one company.
    return { args: { ...others, ...(pin.tenantId ? { tenantId: pin.tenantId } : { targetShopName: pin.shopName }) } }
  }
  const text = `이 대화는 '${pin.shopName}'(tenantId ${pin.tenantId})에 고정돼 있어요. 다른 몰 작업은 이 대화에서 실행하지 마세요.`
  return { error: localToolError(text) }
}
