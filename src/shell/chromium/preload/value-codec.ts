/**
 * Turns values into JSON text and back, writing what JSON can't hold as a mark: an object whose
 * `$` names the kind. Encoding packs recursively and returns the same reference where nothing
 * needed a mark, so the sender's value is never modified. Decoding parses the text and replaces
 * the marks in the fresh result. Binary data goes through the base64 functions given by the
 * caller, so that each environment can bring its own.
 */
export interface Base64 {
  encode(bytes: Uint8Array): string
  decode(text: string): Uint8Array
}

type Tagged = { $: string; value?: unknown }

/**
 * Converts the values that structured clone supports to JSON and back. Used by both pages and the main process. Pages
 * get it as source text, so it must not use anything from outside itself.
 */
export function createValueCodec(base64: Base64) {
  // The keys must equal the names that `packObject` writes into `$` for views, because
  // `unpackTagged` looks the constructors up by them.
  const kinds = {
    Uint8Array,
    Uint8ClampedArray,
    Int8Array,
    Uint16Array,
    Int16Array,
    Uint32Array,
    Int32Array,
  } as Record<string, new (buffer: ArrayBufferLike) => unknown>
  Object.assign(kinds, { Float32Array, Float64Array, BigInt64Array, BigUint64Array, DataView })

  function packObject(value: object): unknown {
    if (Array.isArray(value)) {
      let packed = value
      for (let index = 0; index < value.length; index++) {
        const item = pack(value[index])
        // An unchanged item is the same reference or primitive. Anything that needed a mark is a
        // new object and never equal.
        if (item === value[index]) continue
        // Copied only when an item needs a tag: most messages are plain JSON already.
        if (packed === value) packed = value.slice()
        packed[index] = item
      }
      return packed
    }
    if (ArrayBuffer.isView(value)) {
      // Takes only the part that the view shows: `subarray(1)` of three 32-bit floats gives 8
      // bytes from offset 4, not all 12.
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      return { $: Object.prototype.toString.call(value).slice(8, -1), value: base64.encode(bytes) }
    }
    if (value instanceof ArrayBuffer) return { $: 'ArrayBuffer', value: base64.encode(new Uint8Array(value)) }
    // The time of an invalid date is NaN, which JSON would turn into null, so it is packed too.
    if (value instanceof Date) return { $: 'Date', value: pack(value.getTime()) }
    if (value instanceof Map) return { $: 'Map', value: pack([...value]) }
    if (value instanceof Set) return { $: 'Set', value: pack([...value]) }
    // Only the name and message travel; the stack and other fields are left behind.
    if (value instanceof Error) return { $: 'Error', value: [value.name, value.message] }
    let packed = value as Record<string, unknown>
    for (const key of Object.keys(value)) {
      const item = (value as Record<string, unknown>)[key]
      const inside = pack(item)
      if (inside === item) continue
      if (packed === value) packed = { ...value }
      packed[key] = inside
    }
    // A record with a `$` of its own is wrapped, or it would be read as a mark: `{ $: 'undefined'
    // }` is sent as `{ $: 'object', value: { $: 'undefined' } }`.
    return '$' in value ? { $: 'object', value: packed } : packed
  }

  function pack(value: unknown): unknown {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value
      case 'number':
        return Number.isFinite(value) ? value : { $: 'number', value: String(value) }
      case 'undefined':
        return { $: 'undefined' }
      case 'bigint':
        return { $: 'bigint', value: String(value) }
      case 'object':
        return value === null ? null : packObject(value)
      default:
        // Functions and symbols end up here, before any text has been made.
        throw new Error('An object could not be cloned.')
    }
  }

  function unpackTagged({ $: kind, value }: Tagged): unknown {
    switch (kind) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(value)
      case 'bigint':
        return BigInt(value as string)
      case 'Date':
        return new Date(unpack(value) as number)
      case 'Map':
        return new Map(unpack(value) as [unknown, unknown][])
      case 'Set':
        return new Set(unpack(value) as unknown[])
      case 'Error': {
        const [name, message] = value as [string, string]
        const error = new Error(message)
        // The class is not restored: a TypeError comes back as a plain Error with that name.
        if (name !== 'Error') error.name = name
        return error
      }
      case 'object':
        // Unpacks the fields directly, since `unpack` would take the record's own `$` for a mark
        // again.
        return unpackFields(value as Record<string, unknown>)
      case 'ArrayBuffer':
        return base64.decode(value as string).buffer
      default:
        // Uses the whole buffer, so `decode` must return bytes that fill a buffer of their own.
        return new kinds[kind]!(base64.decode(value as string).buffer)
    }
  }

  function unpackFields(value: Record<string, unknown>) {
    for (const key of Object.keys(value)) value[key] = unpack(value[key])
    return value
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) value[index] = unpack(value[index])
      return value
    }
    return '$' in value ? unpackTagged(value as Tagged) : unpackFields(value as Record<string, unknown>)
  }

  return {
    encode: (value: unknown) => JSON.stringify(pack(value)),
    decode(text: string): unknown {
      const value = JSON.parse(text)
      // `JSON.stringify` puts no space after a key, so a text with marks always contains this.
      // Without it the walk through the value is skipped.
      return text.includes('"$":') ? unpack(value) : value
    },
  }
}

export type ValueCodec = ReturnType<typeof createValueCodec>

/** For the main process. */
export const valueCodec = createValueCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy: a Buffer may begin anywhere in a larger block.
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
})
