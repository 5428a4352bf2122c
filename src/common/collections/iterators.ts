// Lazy walks over long texts and lists. Filtering, mapping, flattening and skipping are the language's own:
// `Iterator.from(items).filter(…)`, `.map(…)`, `.flatMap(…)`, `.drop(count)`.

/** A slice points into its whole text. Beyond this length, pieces are copied, so that a few don't keep it all alive. */
const copyThreshold = 1024 * 1024

/** The pieces between delimiters. A text that ends with the delimiter has no empty last piece. */
export class StringDelimiterIterator extends Iterator<string> {
  readonly #data: string
  readonly #delimiter: string
  readonly #flatten: boolean
  #index = 0

  constructor(data: string, delimiter: string) {
    super()
    this.#data = data
    this.#delimiter = delimiter
    this.#flatten = data.length > copyThreshold
  }

  next(): IteratorResult<string, undefined> {
    if (this.#index >= this.#data.length) return { done: true, value: undefined }
    const found = this.#data.indexOf(this.#delimiter, this.#index)
    const end = found === -1 ? this.#data.length : found
    const piece = this.#data.slice(this.#index, end)
    this.#index = end + this.#delimiter.length
    // Slicing a joined text makes the engine write it out anew.
    return { done: false, value: this.#flatten ? ` ${piece}`.slice(1) : piece }
  }
}

/** Splits a stream of chunks at a delimiter, also where that lies across two of them. Leaving early ends the source. */
export class AsyncIterableDelimiterIterator implements AsyncIterableIterator<string, undefined> {
  readonly #source: AsyncIterator<string>
  readonly #delimiter: string
  #buffer = ''
  #searchIndex = 0
  #done = false

  constructor(source: AsyncIterable<string>, delimiter: string) {
    this.#source = source[Symbol.asyncIterator]()
    this.#delimiter = delimiter
  }

  async next(): Promise<IteratorResult<string, undefined>> {
    while (!this.#done) {
      const start = this.#searchIndex
      const end = this.#buffer.indexOf(this.#delimiter, start)
      if (end !== -1) {
        this.#searchIndex = end + this.#delimiter.length
        return { done: false, value: this.#buffer.slice(start, end) }
      }
      const remainder = this.#buffer.slice(start)
      const chunk = await this.#source.next()
      if (chunk.done) {
        this.#done = true
        if (remainder) return { done: false, value: remainder }
      } else {
        this.#buffer = remainder + chunk.value
        this.#searchIndex = 0
      }
    }
    return { done: true, value: undefined }
  }

  async return(): Promise<IteratorResult<string, undefined>> {
    this.#done = true
    await this.#source.return?.()
    return { done: true, value: undefined }
  }

  [Symbol.asyncIterator](): this {
    return this
  }
}

/** Groups of `size` items; the last may be shorter. */
export class ChunkIterator<T> extends Iterator<T[]> {
  readonly #source: readonly T[]
  readonly #size: number
  #index = 0

  constructor(source: readonly T[], size: number) {
    super()
    this.#source = source
    this.#size = size
  }

  next(): IteratorResult<T[], undefined> {
    if (this.#index >= this.#source.length) return { done: true, value: undefined }
    const start = this.#index
    this.#index += this.#size
    return { done: false, value: this.#source.slice(start, this.#index) }
  }
}

/** Groups that fit a request or a command line. A text that is too long by itself is a group of one. */
export class ChunkByStringLengthIterator extends Iterator<string[]> {
  readonly #source: readonly string[]
  readonly #maxLength: number
  readonly #overheadPerItem: number
  #index = 0

  constructor(source: readonly string[], maxLength: number, overheadPerItem = 0) {
    super()
    this.#source = source
    this.#maxLength = maxLength
    this.#overheadPerItem = overheadPerItem
  }

  next(): IteratorResult<string[], undefined> {
    if (this.#index >= this.#source.length) return { done: true, value: undefined }
    const start = this.#index
    let length = 0
    for (; this.#index < this.#source.length; this.#index += 1) {
      length += this.#source[this.#index]!.length + this.#overheadPerItem
      if (this.#index > start && length > this.#maxLength) break
    }
    return { done: false, value: this.#source.slice(start, this.#index) }
  }
}
