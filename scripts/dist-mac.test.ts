/*
 * Checks where the macOS signing material comes from, with fakes in place of the secret store and
 * the keychain. The first test follows one environment through signingEnv: given, fetched, then
 * failed. The second feeds made-up identity listings to pickIdentity.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { RELEASE_SETTINGS } from '../src/shared/product-constants.js'
import { signingEnv } from './dist-mac.js'
import { pickIdentity } from './sign-dev-shell.js'

test('a certificate is fetched only when none is given, and a failure falls back to the keychain', async () => {
  const settings = { ...RELEASE_SETTINGS, certificateSecret: 'p12', certificatePasswordSecret: 'word' }
  // The line break at the end shows that the password is trimmed before it reaches
  // CSC_KEY_PASSWORD.
  const read = vi.fn(async (_name: string, _extra?: string[]) => 'open\n')
  const warn = vi.fn()
  const envFrom = (env: NodeJS.ProcessEnv) => signingEnv({ env, dir: 'private', read, warn, settings })
  expect(await envFrom({ CSC_KEYCHAIN: 'mine' })).toEqual({ CSC_KEYCHAIN: 'mine' })
  const certificate = join('private', 'signing.p12')
  expect(await envFrom({ A: '1' })).toEqual({ A: '1', CSC_LINK: certificate, CSC_KEY_PASSWORD: 'open' })
  // The exact list of calls also proves that the run with CSC_KEYCHAIN read nothing.
  expect(read.mock.calls).toEqual([['p12', [`--out-file=${certificate}`]], ['word']])
  // Only the first line of this message may reach the warning.
  read.mockRejectedValue(new Error('no login\nmore'))
  expect(await envFrom({ A: '1' })).toEqual({ A: '1' })
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/키체인을 씁니다: no login$/))
})

const line = (digit: string, kind = 'Developer ID Application') => `1) ${digit.repeat(40)} "${kind}: Maker"\n`

// The same hash listed twice counts as one identity, and a development certificate doesn't count.
// Two different hashes give null.
test.each([
  [line('A') + line('A') + line('B', 'Apple Development'), 'A'.repeat(40), 1],
  [line('A') + line('B'), null, 2],
  ['0 valid identities found', null, 0],
])('the development shell is signed only with an identity that leaves no doubt (%#)', (listing, hash, found) => {
  expect(pickIdentity(listing)).toMatchObject({ hash, found: { length: found } })
})
