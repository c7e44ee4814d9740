/*
 * Checks that applyShopGate pins calls to shop 7, and leaves tools without a shop parameter alone.
 */
import { expect, test } from 'vitest'
import { applyShopGate } from './shop-gate.js'

const currentShop = { shopName: '새봄결', tenantId: '7' }

test.each([[null], [''], [' ']])('a tenantId of %j never lets the shop of the token through', (tenantId) => {
  // `scoped` is empty, so the number is added only because the arguments contain a tenantId
  // member.
  const call = { name: 'create_coupon', currentShop, scoped: new Set<string>() }
  for (const named of [{}, { targetShopName: '새봄결' }]) {
    expect(applyShopGate({ ...call, args: { ...named, tenantId } })).toEqual({ args: { ...named, tenantId: '7' } })
  }
})

test('a tool that takes no shop gets none', () => {
  const args = { targetShopName: '새봄결' }
  expect(applyShopGate({ name: 'get_guide', args, currentShop, scoped: new Set() })).toEqual({ args })
})
