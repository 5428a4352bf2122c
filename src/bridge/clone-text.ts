/** Writes values as text and reads them back as a structured clone would have copied them. */
export interface CloneText {
  /** Throws for what has no copy: functions, symbols, things of the browser, and values that contain themselves. */
  write: (value: unknown) => string
  /** Safe for text from anyone; throws when it is not ours. */
  read: (text: string) => unknown
}

/** Goes to pages as text (see `page-script.ts`), so it uses nothing but its arguments and what every page has. */
export function createCloneText(): CloneText {
  // JSON with one addition: `{"$": [KIND, …]}` is a value that JSON lacks.
  const binaryKinds: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
    DataView,
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
  }
  const errorKinds: Record<string, new (message: string) => Error> = {
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
  }
  const special = (...parts: unknown[]) => ({ $: parts })
  const kindOf = (value: object) => Object.prototype.toString.call(value).slice(8, -1)

  const pack = (value: unknown, around: object[]): unknown => {
    switch (typeof value) {
      case 'undefined':
        return special('undefined')
      case 'number':
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : special('number', `${Object.is(value, -0) ? '-0' : value}`)
      case 'bigint':
        return special('bigint', `${value}`)
      case 'function':
      case 'symbol':
        throw new TypeError(`A ${typeof value} cannot be sent`)
      case 'object':
        break
      default:
        return value
    }
    if (value === null) return null
    if (around.includes(value)) throw new TypeError('A value that contains itself cannot be sent')
    around.push(value)
    const packed = packObject(value, around)
    around.pop()
    return packed
  }

  const packObject = (value: object, around: object[]): unknown => {
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      return special(kindOf(value), bytes.toBase64())
    }
    const kind = kindOf(value)
    const packAll = (values: Iterable<unknown>) => Array.from(values, (each) => pack(each, around))
    switch (kind) {
      case 'Array':
        return packAll(value as unknown[])
      case 'ArrayBuffer':
        return special(kind, new Uint8Array(value as ArrayBuffer).toBase64())
      case 'Date':
        return special(kind, pack((value as Date).getTime(), around))
      case 'RegExp':
        return special(kind, (value as RegExp).source, (value as RegExp).flags)
      case 'Map':
        return special(kind, packAll([...(value as Map<unknown, unknown>)].flat()))
      case 'Set':
        return special(kind, packAll(value as Set<unknown>))
      case 'Error':
        return special(kind, `${(value as Error).name}`, `${(value as Error).message}`)
      case 'Object': {
        // Own properties alone: JSON would ask a method of the object's class instead.
        const fields = packFields(('toJSON' in value ? { ...value } : value) as Record<string, unknown>, around)
        return Object.hasOwn(value, '$') ? special('object', Object.entries(fields)) : fields
      }
      default:
        throw new TypeError(`A ${kind} cannot be sent`)
    }
  }

  /** Most messages are plain JSON already, so an object is copied only when one of its fields is not. */
  const packFields = (fields: Record<string, unknown>, around: object[]): Record<string, unknown> => {
    let packed = fields
    for (const key of Object.keys(fields)) {
      const field = pack(fields[key], around)
      if (field === fields[key]) continue
      if (packed === fields) packed = { ...fields }
      packed[key] = field
    }
    return packed
  }

  const unpack = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    const record = value as Record<string, unknown>
    if (Array.isArray(value) || !Object.hasOwn(record, '$')) return unpackFields(record)
    const [kind, data, more] = record.$ as [string, never, string]
    switch (kind) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(data)
      case 'bigint':
        return BigInt(data)
      case 'object':
        return mapValues(data)
      case 'ArrayBuffer':
        return Uint8Array.fromBase64(data).buffer
      case 'Date':
        return new Date(unpack(data) as number)
      case 'RegExp':
        return new RegExp(data, more)
      case 'Map': {
        const flat = (data as unknown[]).map(unpack)
        return new Map(flat.flatMap((key, at) => (at % 2 ? [] : [[key, flat[at + 1]] as const])))
      }
      case 'Set':
        return new Set((data as unknown[]).map(unpack))
      case 'Error': {
        const error = new (Object.hasOwn(errorKinds, data) ? errorKinds[data]! : Error)(more)
        if (error.name !== data)
          Object.defineProperty(error, 'name', { value: `${data as string}`, configurable: true })
        return error
      }
      default:
        if (!Object.hasOwn(binaryKinds, kind)) throw new TypeError('This text was not written here')
        return new binaryKinds[kind]!(Uint8Array.fromBase64(data).buffer)
    }
  }

  /** Unpacks a record in place: it was just parsed, so nobody else holds it, and few of its fields differ. */
  const unpackFields = (record: Record<string, unknown>) => {
    for (const key of Object.keys(record)) {
      const field = record[key]
      const unpacked = unpack(field)
      if (unpacked !== field) record[key] = unpacked
    }
    return record
  }

  // `fromEntries` makes a plain property of a key named `__proto__`, which an assignment would not.
  const mapValues = (entries: [string, unknown][]) =>
    Object.fromEntries(entries.map(([key, each]) => [key, unpack(each)]))

  return {
    write: (value) => JSON.stringify(pack(value, [])),
    read: (text) => (text.includes('"$":') ? unpack(JSON.parse(text)) : JSON.parse(text)),
  }
}
