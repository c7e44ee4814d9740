/*
 * Plays two runs of the app over one temporary folder, to check which session cookies are saved,
 * how they lie on disk and which are set again. Each run has a fake cookie store, whose changes
 * the test emits by hand. Only `storagePath` connects the runs, and each test gets a new one.
 */
import { EventEmitter } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { secretStorage } from '../../test/support/secret-storage.js'
import type { ShellCookie, ShellCookies } from '../shell/shell.js'
import { keepSessionCookies } from './browser-session-cookies.js'

let storagePath: string
beforeEach(() => {
  storagePath = mkdtempSync(join(tmpdir(), 'cookies-'))
})
afterEach(() => rmSync(storagePath, { recursive: true }))

const cookie = (name: string, more: Partial<ShellCookie> = {}): ShellCookie => ({
  ...{ name, value: `${name}-value`, domain: '.mall.test', path: '/', secure: true, session: true, sameSite: 'lax' },
  ...more,
})

/**
 * `held` are the cookies that the session has from the start, and `set` collects what the keeper
 * puts back into it.
 */
function startSession(held: ShellCookie[] = []) {
  const set: object[] = []
  const events = Object.assign(new EventEmitter(), { get: async () => held, set: async (one: object) => set.push(one) })
  const change = (one: ShellCookie, removed = false) => events.emit('changed', {}, one, 'explicit', removed)
  return { storagePath, cookies: events as unknown as ShellCookies, set, change }
}

// `early` is taken from the cookies already there, `lasting` is left out as it has an expiry date,
// and `held` is not restored over the newer value. A save before `ready` must leave the file as it
// is, or a run that ends early would lose the saved cookies. The host-only cookie returns without
// a domain, and its `secure: false` gives an `http` address.
test('session cookies come back in the next run, and lie encrypted between', async () => {
  const first = startSession([cookie('early')])
  const keeper = keepSessionCookies(first, secretStorage)
  expect(keepSessionCookies(first, secretStorage)).toBe(keeper)
  await keeper.ready
  first.change(cookie('own', { domain: 'admin.mall.test', hostOnly: true, path: '/login', secure: false }))
  first.change(cookie('lasting', { session: false, expirationDate: 2e9 }))
  first.change(cookie('removed'))
  first.change(cookie('removed'), true)
  first.change(cookie('held'))
  keeper.save()
  const file = join(storagePath, 'quorlix-session-cookies.bin')
  expect(readFileSync(file, 'latin1')).not.toContain('value')
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)

  const second = startSession([cookie('held', { value: 'newer' })])
  const next = keepSessionCookies(second, secretStorage)
  const before = readFileSync(file)
  next.save()
  expect(readFileSync(file)).toEqual(before)
  await next.ready
  const common = { sameSite: 'lax', path: '/', secure: true }
  expect(second.set).toEqual([
    { ...common, url: 'https://mall.test/', name: 'early', value: 'early-value', domain: '.mall.test' },
    { ...common, url: 'http://admin.mall.test/login', name: 'own', value: 'own-value', path: '/login', secure: false },
  ])
})

test('without encryption nothing is written', async () => {
  const session = startSession()
  const keeper = keepSessionCookies(session, { ...secretStorage, isEncryptionAvailable: () => false })
  await keeper.ready
  session.change(cookie('login'))
  keeper.save()
  expect(readdirSync(storagePath)).toEqual([])
})
