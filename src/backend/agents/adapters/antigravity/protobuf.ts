export type ProtobufField = { number: number; varint: number } | { number: number; bytes: Uint8Array; cut?: true }

/** Stops at what it cannot read. With `cutField`, a last field that runs past the end is given as far as it goes. */
export function* readProtobufFields(bytes: Uint8Array, { cutField = false } = {}): Generator<ProtobufField> {
  let at = 0
  function readVarint(): number | undefined {
    for (let value = 0, weight = 1; at < bytes.length && weight < 2 ** 70; weight *= 128) {
      const byte = bytes[at++]!
      value += (byte % 128) * weight
      if (byte < 128) return value
    }
    return undefined
  }

  for (let key = readVarint(); key !== undefined; key = readVarint()) {
    const [number, wireType] = [Math.floor(key / 8), key % 8]
    if (wireType === 1 || wireType === 5) {
      at += wireType === 1 ? 8 : 4
      continue
    }
    const varint = wireType === 0 || wireType === 2 ? readVarint() : undefined
    if (varint === undefined) return
    if (wireType === 0) yield { number, varint }
    else if (at + varint <= bytes.length) yield { number, bytes: bytes.subarray(at, (at += varint)) }
    else {
      if (cutField && at < bytes.length) yield { number, bytes: bytes.subarray(at), cut: true }
      return
    }
  }
}

/** The value at the end of a way (field numbers) through nested messages, which may be cut short. */
export function findProtobufValue(message: unknown, way: readonly number[]): unknown {
  return way.reduce((bytes, wanted) => {
    const field =
      bytes instanceof Uint8Array &&
      readProtobufFields(bytes, { cutField: true }).find(({ number }) => number === wanted)
    return field ? ('bytes' in field ? field.bytes : field.varint) : undefined
  }, message)
}
