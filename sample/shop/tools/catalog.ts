/*
 * Gathers the hand-written tools and those generated from the three subjects into one map, from
 * which calls are looked up and lists are made. Names must be unique across the sources, because a
 * later tool silently replaces an earlier one of the same name. definitionOf turns an entry into
 * its public form and leaves out its run function.
 */
import { AD_TOOLS } from './ad-tools.js'
import { analysisTools } from './analysis.js'
import { ASSET_TOOLS } from './asset-tools.js'
import { COUPON_TOOLS } from './coupon-tools.js'
import { CRM_TOOLS } from './crm-tools.js'
import { ORDER_TOOLS } from './order-tools.js'
import { SHOP_TOOLS } from './shop-tools.js'
import { MESSAGES, META_ADS, ORDERS } from './subjects.js'
import type { ShopTool } from './tool.js'
import { VIDEO_TOOLS } from './video-tools.js'

/** All tools of the shops, by name. */
export const CATALOG: ReadonlyMap<string, ShopTool> = new Map(
  [
    ...SHOP_TOOLS,
    ...COUPON_TOOLS,
    ...CRM_TOOLS,
    ...ORDER_TOOLS,
    ...AD_TOOLS,
    ...ASSET_TOOLS,
    ...VIDEO_TOOLS,
    ...analysisTools(ORDERS),
    ...analysisTools(META_ADS),
    ...analysisTools(MESSAGES),
  ].map((tool) => [tool.name, tool]),
)

/**
 * Added to each tool's own properties unless needsNoShop is set, so that an agent can pick a shop
 * by name. It is spread last and would replace a property of the same name.
 */
const TARGET_SHOP = { targetShopName: { type: 'string', description: '쇼핑몰 이름.' } }

/** A tool as MCP lists it. */
export const definitionOf = ({ name, title, description, category, scope, ...tool }: ShopTool) => ({
  name,
  title,
  description,
  annotations: {
    readOnlyHint: scope === 'shop:read',
    destructiveHint: scope === 'shop:send',
    openWorldHint: scope === 'shop:send',
  },
  inputSchema: {
    type: 'object',
    properties: { ...tool.properties, ...(tool.needsNoShop ? {} : TARGET_SHOP) },
    ...(tool.required && { required: tool.required }),
  },
  _meta: { category },
})
