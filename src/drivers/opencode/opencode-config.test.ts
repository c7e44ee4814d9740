/*
 * Runs the key store on a real file in a temporary folder that is new for each test, with a
 * reversible scrambling in place of real encryption. Where a test calls `open()` again, it gets a
 * second store on the same file, which shows what has reached the disk and not just the memory of
 * the first.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fileIdentity } from '../../base/change-file.js'
import type { SecretStorage } from '../../base/encrypted-record.js'
import { makeOpencodeConfig } from './opencode-config.js'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'opencode-'))
  file = join(folder, 'opencode-config.bin')
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

const MARK = 'sealed:'
/**
 * XOR with the same value undoes itself, so one function both seals and opens. The mark in front
 * is what lets `decryptString` refuse bytes that were never sealed.
 */
const flip = (text: Buffer) => text.map((byte) => byte ^ 0x5a)
const storage: SecretStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.concat([Buffer.from(MARK), flip(Buffer.from(text))]),
  decryptString(data) {
    if (!data.toString('latin1').startsWith(MARK)) throw new Error('not encrypted')
    return Buffer.from(flip(data.subarray(MARK.length))).toString()
  },
}
const open = (secrets: SecretStorage | null = storage) => makeOpencodeConfig(folder, secrets)
const labels = (store = open()) => store.state().accounts.map(({ label }) => label)

it('keeps keys under aliases, one of them in use', () => {
  const store = open()
  // A key of blanks counts as none, and no file is created for it.
  expect(store.addAccount({ label: '무엇', key: '  ' })).toBeNull()
  expect(existsSync(file)).toBe(false)
  // The two without a label get the first free numbers. Each new account becomes the one in use,
  // so the last key ends up in `env()`.
  for (const label of ['', ' 쇼핑몰 ', undefined]) store.addAccount({ label, key: ` key-${label} ` })
  expect(labels()).toEqual(['계정 1', '쇼핑몰', '계정 2'])
  expect(store.env()).toEqual({ OPENCODE_API_KEY: 'key-undefined' })
  expect(JSON.stringify(store.state())).not.toContain('key-')
  expect(readFileSync(file, 'latin1')).not.toContain('key-')

  const [first, second, third] = store.get().accounts.map(({ id }) => id) as [string, string, string]
  store.activateAccount('unknown')
  store.removeAccount('unknown')
  // Neither unknown id changed anything, so the last one added is still in use.
  expect(open().state().activeId).toBe(third)
  store.removeAccount(third)
  // Removing the account in use passes its role to the first one left.
  expect(store.state().activeId).toBe(first)
  store.activateAccount(second)
  expect(open().activeKey()).toBe('key- 쇼핑몰')
  store.clearKeys()
  expect({ env: open().env(), active: store.activeAccount() }).toEqual({ env: {}, active: null })
})

it('remembers the last login error of a key', () => {
  const store = open()
  const { id } = store.addAccount({ key: 'a' })!.accounts[0]!
  store.markAccountStatus(id, 'expired')
  // Not one of the known statuses, so 'expired' stays.
  store.markAccountStatus(id, 'made up')
  expect(open().state().accounts).toEqual([{ id, label: '계정 1', status: 'expired' }])
  store.clearAccountStatus(id)
  expect(open().state().accounts).toEqual([{ id, label: '계정 1' }])
})

it('reads plain files of earlier versions, and encrypts them', () => {
  // Without an `accounts` list, each plan's key becomes an account. No `activeId` is stored
  // either, so the first account is in use.
  writeFileSync(file, JSON.stringify({ plan: 'zen', goKey: 'go', zenKey: 'zen', binPath: ' /bin/opencode ' }))
  const accounts = [
    { id: 'legacy-go', label: 'OpenCode Go' },
    { id: 'legacy-zen', label: 'OpenCode Zen' },
  ]
  expect(open().state()).toEqual({ accounts, activeId: 'legacy-go', binPath: '/bin/opencode' })
  // Reading the state was enough to replace the plain file with an encrypted one.
  expect(readFileSync(file, 'latin1')).toMatch(/^sealed:/)
  open().activateAccount('legacy-zen')
  expect(open().activeKey()).toBe('zen')
  // Clearing the keys leaves the chosen executable in place.
  expect(open().clearKeys()).toEqual({ accounts: [], activeId: null, binPath: '/bin/opencode' })
})

it.each([
  { title: 'an encrypted file without its storage', secrets: null, bytes: storage.encryptString('{}') },
  { title: 'a damaged file', secrets: storage, bytes: 'not a record' },
  { title: 'what cannot be opened', secrets: storage, bytes: null },
])('never replaces $title', ({ secrets, bytes }) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A folder at the file's path makes opening it fail.
  if (bytes) writeFileSync(file, bytes)
  else mkdirSync(file)
  const before = fileIdentity(file)
  const store = open(secrets)
  expect(store.state()).toMatchObject({ accounts: [], error: expect.stringContaining('읽지 못했어요') })
  expect(() => store.addAccount({ key: 'b' })).toThrow('읽지 못했어요')
  expect(() => store.clearKeys()).toThrow('읽지 못했어요')
  // The same identity as before shows that the refused changes wrote nothing.
  expect(fileIdentity(file)).toBe(before)
  // Once the file is gone, the same store recovers: it looks at the path again on each call.
  rmSync(file, { recursive: true })
  expect(store.addAccount({ key: 'b' })?.accounts).toHaveLength(1)
})

it('keeps keys off the disk when they cannot be encrypted', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const store = open(null)
  store.addAccount({ key: 'a' })
  store.addAccount({ key: 'b' })
  expect(store.activeKey()).toBe('b')
  expect(existsSync(file)).toBe(false)
  // Two keys were added, but the warning is given once per store.
  expect(warn).toHaveBeenCalledOnce()
})

it('takes a removed key out of an old plain file, also without encryption', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  writeFileSync(file, JSON.stringify({ goKey: 'go-key', zenKey: 'zen-key' }))
  const store = open(null)
  store.addAccount({ key: 'new-key' })
  // The file is rewritten with only those of its own keys that are still registered. 'OpenCode
  // Zen' stays, while 'new-key' exists in memory alone, so the store has two accounts and the file
  // one.
  store.removeAccount('legacy-go')
  expect(store.state().accounts).toHaveLength(2)
  expect(readFileSync(file, 'utf8')).not.toMatch(/go-key|new-key/)
  expect(labels(open(null))).toEqual(['OpenCode Zen'])
  store.clearKeys()
  expect(readFileSync(file, 'utf8')).not.toContain('key":"')
})

// Each store reads the file again before a change if its identity differs. So 'b' is added after
// 'a', and 'c' after both, instead of one store overwriting the other's keys.
it('sees what a second running copy of the app has changed', () => {
  const [one, other] = [open(), open()]
  one.addAccount({ key: 'a' })
  other.addAccount({ key: 'b' })
  one.addAccount({ key: 'c' })
  expect(other.get().accounts.map(({ key }) => key)).toEqual(['a', 'b', 'c'])
})
