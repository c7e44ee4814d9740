/*
 * Sends values through the main process's codec and compares what comes back, including kinds that
 * plain JSON would lose or confuse with the codec's own marks. It also checks that encoding
 * refuses functions and leaves its input alone.
 */
import { expect, test } from 'vitest'
import { valueCodec } from './value-codec.js'

const through = (value: unknown) => valueCodec.decode(valueCodec.encode(value))

test.each([
  ['plain data', { a: [1, 'x', null, true], b: { c: -0.5 } }],
  ['a field without a value', { present: undefined, list: [undefined, 1] }],
  ['samples within a larger block', new Float32Array([0, 1.5, -2]).subarray(1)],
  ['bytes', { bytes: new Uint8Array([0, 255, 7]) }],
  ['times, maps and sets', { at: new Date(5), map: new Map([['a', new Set([1])]]) }],
  ['numbers that JSON lacks', [Number.NaN, Number.POSITIVE_INFINITY, 12n]],
  ['a record that looks like a mark', { $: 'undefined', value: { $: 'Date' }, deep: [undefined] }],
  ['an error', new Error('안 돼요')],
])('%s arrives as it was sent', (_name, value) => {
  expect(through(value)).toEqual(value)
})

test('what cannot be sent is refused at once', () => {
  expect(() => valueCodec.encode({ run: () => {} })).toThrow('An object could not be cloned.')
})

test('sending changes nothing of the sender', () => {
  const value = { inner: { none: undefined, at: new Date(1) } }
  valueCodec.encode(value)
  // The strict comparison also notices if `none` were dropped, since it tells an undefined field
  // from a missing one.
  expect(value).toStrictEqual({ inner: { none: undefined, at: new Date(1) } })
})
