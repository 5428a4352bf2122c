const lineFeed = 10
const carriageReturn = 13
const smallestCapacity = 1024

export class MessageTooLargeError extends Error {
  override name = 'MessageTooLargeError'
  /** The limit in bytes. */
  readonly limit: number

  constructor(limit: number) {
    super(`Message is longer than ${limit} bytes`)
    this.limit = limit
  }
}

/** Gathers bytes up to a limit. Bytes that do not fit empty it and fail with `MessageTooLargeError`. */
export class MessageBuffer {
  readonly #limit: number
  #bytes = new Uint8Array(0)
  #length = 0

  constructor(limit: number) {
    if (!Number.isSafeInteger(limit) || limit < 0) throw new RangeError('A message limit is a whole number of bytes')
    this.#limit = limit
  }

  get byteLength(): number {
    return this.#length
  }

  get lastByte(): number | undefined {
    return this.#length > 0 ? this.#bytes[this.#length - 1] : undefined
  }

  append(bytes: Uint8Array): void {
    if (bytes.length > this.#limit - this.#length) {
      this.clear()
      throw new MessageTooLargeError(this.#limit)
    }
    const length = this.#length + bytes.length
    if (length > this.#bytes.length) {
      const capacity = Math.min(this.#limit, Math.max(length, this.#bytes.length * 2, smallestCapacity))
      const grown = new Uint8Array(capacity)
      grown.set(this.#bytes.subarray(0, this.#length))
      this.#bytes = grown
    }
    this.#bytes.set(bytes, this.#length)
    this.#length = length
  }

  /** Answers the gathered bytes and empties the buffer. */
  take(): Uint8Array {
    const taken = this.#bytes.subarray(0, this.#length)
    this.clear()
    return taken
  }

  clear(): void {
    this.#bytes = new Uint8Array(0)
    this.#length = 0
  }
}

/** Splits a stream of chunks into lines. A line longer than the limit empties it and fails with `MessageTooLargeError`. */
export class LineBuffer {
  readonly #limit: number
  readonly #splitOnCarriageReturn: boolean
  readonly #unfinished: MessageBuffer
  /** A line feed at the start of the next chunk belongs to the line end that was already seen. */
  #endedOnCarriageReturn = false

  constructor(lineLimit: number, { splitOnCarriageReturn = false } = {}) {
    this.#limit = lineLimit
    this.#splitOnCarriageReturn = splitOnCarriageReturn
    this.#unfinished = new MessageBuffer(Math.min(lineLimit + 1, Number.MAX_SAFE_INTEGER))
  }

  /**
   * The complete lines, without their ends, as views that hold as long as the chunk does. Take them all: the rest of
   * the chunk is kept only when the last one was asked for.
   */
  *push(chunk: Uint8Array): Generator<Uint8Array, void, undefined> {
    if (chunk.length === 0) return
    let from = this.#endedOnCarriageReturn && chunk[0] === lineFeed ? 1 : 0
    this.#endedOnCarriageReturn = false

    let feed = chunk.indexOf(lineFeed, from)
    let carriage = this.#splitOnCarriageReturn ? chunk.indexOf(carriageReturn, from) : -1
    while (feed !== -1 || carriage !== -1) {
      const isCarriage = carriage !== -1 && (feed === -1 || carriage < feed)
      const end = isCarriage ? carriage : feed
      const line = this.#finish(chunk.subarray(from, end))
      from = end + 1
      if (isCarriage) {
        if (from === chunk.length) this.#endedOnCarriageReturn = true
        else if (chunk[from] === lineFeed) from += 1
      }
      yield line
      if (feed !== -1 && feed < from) feed = chunk.indexOf(lineFeed, from)
      if (carriage !== -1 && carriage < from) carriage = chunk.indexOf(carriageReturn, from)
    }
    const rest = chunk.subarray(from)
    this.#assertFits(rest)
    this.#unfinished.append(rest)
  }

  /** The last line, when the stream ended without a line end. */
  flush(): Uint8Array | undefined {
    this.#endedOnCarriageReturn = false
    return this.#unfinished.byteLength > 0 ? withoutCarriageReturn(this.#unfinished.take()) : undefined
  }

  clear(): void {
    this.#endedOnCarriageReturn = false
    this.#unfinished.clear()
  }

  #finish(segment: Uint8Array): Uint8Array {
    this.#assertFits(segment)
    if (this.#unfinished.byteLength === 0) return withoutCarriageReturn(segment)
    this.#unfinished.append(segment)
    return withoutCarriageReturn(this.#unfinished.take())
  }

  /** A carriage return at the end may belong to the line end, so it never counts. */
  #assertFits(segment: Uint8Array): void {
    const last = segment.at(-1) ?? this.#unfinished.lastByte
    const length = this.#unfinished.byteLength + segment.length - (last === carriageReturn ? 1 : 0)
    if (length <= this.#limit) return
    this.clear()
    throw new MessageTooLargeError(this.#limit)
  }
}

const withoutCarriageReturn = (line: Uint8Array) => (line.at(-1) === carriageReturn ? line.subarray(0, -1) : line)
