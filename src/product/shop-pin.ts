import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readWhenFree, writeFileAtomically } from '../base/atomic-file.js'

/** The shop that a conversation works for. Its proxy reads it from a file at every call. */
export interface ShopPin {
  shopName: string | null
  tenantId: string | null
}

/** A shop with its name from the conversation's record or the shop's server. */
export interface NamedShop {
  tenantId: string | null
  name: string | null
}

export const shopPinFile = (folder: string) => join(folder, 'mcp-proxy-shop')

const trimmedOrNull = (value: unknown) => (value === undefined || value === null ? '' : String(value).trim()) || null

/** Returns null when the file is missing or invalid. */
export function readShopPin(file: string): ShopPin | null {
  try {
    const { shopName, tenantId } = JSON.parse(readWhenFree(file).toString())
    return {
      shopName: typeof shopName === 'string' ? trimmedOrNull(shopName) : null,
      tenantId: trimmedOrNull(tenantId),
    }
  } catch {
    return null
  }
}

/** What a shop without a name is called. */
export const unnamedShop = (tenantId: string | null) => `쇼핑몰 ${tenantId}`

/**
 * Returns the file's next content. A conversation keeps its shop whatever the web app shows, and an answer without a
 * shop never erases a known one. A shop always gets a name: without one the proxy would allow every call.
 */
export function nextShopPin(current: ShopPin | null, pinned: NamedShop | null, answer: NamedShop | null): ShopPin {
  const tenantId = pinned?.tenantId ?? answer?.tenantId ?? current?.tenantId ?? null
  const names = [
    pinned?.tenantId ? pinned.name : null,
    answer?.tenantId === tenantId || !pinned?.tenantId ? answer?.name : null,
    current?.tenantId === tenantId ? current?.shopName : null,
  ]
  return { shopName: names.find(Boolean) ?? (tenantId && unnamedShop(tenantId)), tenantId }
}

/**
 * Writes the task's pin after each answer about the member; `pinned` is the shop of the conversation's record. `forget`
 * drops what the file holds.
 */
export function writeShopPin(
  folder: string,
  { pinned, answer, forget = false }: { pinned: NamedShop | null; answer: NamedShop | null; forget?: boolean },
) {
  const file = shopPinFile(folder)
  const current = readShopPin(file)
  const pin = nextShopPin(forget ? null : current, pinned, answer)
  // Skips an unchanged file: a request may be waiting for this, and writing is slow.
  if (!isDeepStrictEqual(pin, current)) writeFileAtomically(file, JSON.stringify(pin))
  return pin
}
