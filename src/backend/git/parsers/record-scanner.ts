import { startStopwatch } from '#backend/foundation/logging/stopwatch.ts'

/**
 * What stands between records and fields. Both begin with NUL, which no commit message, name or path can hold, so none
 * can forge one.
 */
export const separators = { record: '\0\x1e', field: '\0\x1d' } as const

/** A slice points into its whole text. Records of a longer text are copied, so that a few don't keep it all alive. */
const copyThreshold = 1024 * 1024

/** Cuts records out of the chunks of a log. Pieces are joined only where a record spans chunks. */
export class RecordScanner {
  readonly #copy: boolean
  /** What earlier chunks held of the record in progress. */
  #pieces: string[] = []
  #chunk = ''
  #start = 0
  #searchFrom = 0

  constructor(copy: boolean) {
    this.#copy = copy
  }

  push(chunk: string): void {
    if (this.#start < this.#chunk.length) this.#pieces.push(this.#chunk.slice(this.#start))
    this.#chunk = chunk
    this.#start = this.#searchFrom = 0
  }

  /** The next complete record, which may be empty; nothing when the chunk holds no further one. */
  next(): string | undefined {
    const last = this.#searchFrom === 0 ? this.#pieces.at(-1) : undefined
    if (last?.endsWith(separators.record[0]!) && this.#chunk.startsWith(separators.record[1]!)) {
      this.#pieces.pop()
      this.#start = this.#searchFrom = 1
      return this.#complete(last.slice(0, -1))
    }
    const end = this.#chunk.indexOf(separators.record, this.#searchFrom)
    if (end < 0) {
      this.#searchFrom = this.#chunk.length
      return undefined
    }
    const text = this.#chunk.slice(this.#start, end)
    this.#start = this.#searchFrom = end + separators.record.length
    return this.#complete(text)
  }

  /** The last record, which no separator follows. */
  end(): string {
    const text = this.#chunk.slice(this.#start)
    this.#chunk = ''
    this.#start = this.#searchFrom = 0
    return this.#complete(text)
  }

  #complete(text: string): string {
    // Slicing a joined text makes the engine write it out anew.
    if (this.#pieces.length === 0) return this.#copy ? ` ${text}`.slice(1) : text
    const record = this.#pieces.join('') + text
    this.#pieces = []
    return record
  }
}

export interface RecordParser<T> {
  parse(data: string | readonly string[] | undefined): Generator<T, void>
  /** Leaving early ends the stream. */
  parseAsync(chunks: AsyncIterable<string>): AsyncGenerator<T, void>
  /** One list for each chunk that completes records, which spares a long log a wait for every record. */
  parseAsyncBatched(chunks: AsyncIterable<string>): AsyncGenerator<T[], void>
}

/** A record for which `parseRecord` answers nothing is dropped, and counted in the log. */
export function createRecordParser<T>(label: string, parseRecord: (text: string) => T | undefined): RecordParser<T> {
  function startReading(method: string, copy: boolean) {
    const stopwatch = startStopwatch(`${label}.${method}`)
    const scanner = new RecordScanner(copy)
    let count = 0
    let dropped = 0

    function* read(text: string): Generator<T, void> {
      if (!text) return
      const record = parseRecord(text)
      if (record === undefined) dropped++
      else {
        count++
        yield record
      }
    }

    return {
      *push(chunk: string): Generator<T, void> {
        scanner.push(chunk)
        for (let text = scanner.next(); text !== undefined; text = scanner.next()) yield* read(text)
      },
      end: () => read(scanner.end()),
      noData: () => stopwatch?.stop({ suffix: ' no data' }),
      [Symbol.dispose]: () =>
        stopwatch?.stop({ suffix: ` parsed ${count} records${dropped > 0 ? `, dropped ${dropped}` : ''}` }),
    }
  }

  async function* readBatches(method: string, chunks: AsyncIterable<string>): AsyncGenerator<T[], void> {
    using reading = startReading(method, true)
    for await (const chunk of chunks) {
      const records = [...reading.push(chunk)]
      if (records.length > 0) yield records
    }
    for (const last of reading.end()) yield [last]
  }

  return {
    *parse(data) {
      using reading = startReading('parse', typeof data === 'string' && data.length > copyThreshold)
      if (!data?.length) return reading.noData()
      for (const chunk of typeof data === 'string' ? [data] : data) yield* reading.push(chunk)
      return yield* reading.end()
    },
    async *parseAsync(chunks) {
      for await (const records of readBatches('parseAsync', chunks)) yield* records
    },
    parseAsyncBatched: (chunks) => readBatches('parseAsyncBatched', chunks),
  }
}
