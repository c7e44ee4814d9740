import { expect, test } from 'vitest'
import { applyShopGate } from './shop-gate.js'

test.each([[null], [''], [' ']])('a tenantId of %j never lets the shop of the token through', (tenantId) => {
  const call = { name: 'create_coupon', currentShop: { shopName: '새봄결', tenantId: '7' }, scoped: new Set<string>() }
  for (const named of [{}, { targetShopName: '새봄결' }]) {
    expect(applyShopGate({ ...call, args: { ...named, tenantId } })).toEqual({ args: { ...named, tenantId: '7' } })
  }
})
