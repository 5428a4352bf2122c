/*
 * Serves a zstd-compressed file of JSON lines as a conversation store, with places counted in the
 * decompressed text. Opening decompresses the whole file to learn its size, unless `sizes` already
 * has it for this version. Text is only decompressed forwards, so a read that stops at its byte
 * budget parks its generator in `streams`, and a read that begins exactly there goes on with it.
 * Any other read starts at the first byte and passes over the lines before its place.
 */
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createZstdDecompress } from 'node:zlib'
import { LruMap } from '#common/collections/lru-map.ts'
import { parseJson } from '#common/json/read.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ConversationStore } from './conversation-store.ts'

interface Line {
  text: string
  start: number
  end: number
}

/** A stream that was decompressed up to a place, kept for whoever reads on from there. */
interface OpenStream {
  version: string
  next: number
  lines: AsyncGenerator<Line>
  idleTimer?: NodeJS.Timeout
}

const idleMs = 5000
const streams = new Map<string, OpenStream>()
/** The sizes of decompressed conversations, by path and version. */
const sizes = new LruMap<string, number>(10_000)

const versionOf = ({ ino, size, mtimeMs }: Stats) => [ino, size, mtimeMs].join(':')

/**
 * Opens a compressed conversation: programs compress what nobody continues. Places are offsets in the decompressed
 * text, so they stay those of the file before.
 */
export async function openCompressedLines(path: string): Promise<ConversationStore> {
  const status = await stat(path)
  const version = versionOf(status)
  const key = `${path}\n${version}`
  const size = sizes.get(key) ?? (await measure(path))
  sizes.set(key, size)

  return {
    size,
    settled: size,
    changedAt: status.mtimeMs,
    digest: () => version,
    back: (place, bytes) => Math.max(0, place - bytes),
    async read(from, { to, bytes, isCut }, onRecord) {
      const stream = takeStream(path, version, from)
      let next = from
      for (;;) {
        const { value: line, done } = await stream.lines.next()
        // A line that begins before `to` is passed whole, even when it ends after it. `next` stays
        // at the end of the last line taken.
        if (done || line.start >= to) return { next, isDone: true }
        // Where the read begins inside a line, that is left out.
        if (line.end <= from || (isCut && line.start < from)) continue
        next = line.end
        const record = parseJson(line.text)
        const place = { start: line.start, end: line.end }
        if (record !== undefined) onRecord({ ...place, record, bytes: line.end - line.start })
        // With `from` 100 and `bytes` 50, a line ending at 130 lets the loop go on, and one ending
        // at 170 stops it, since 70 is at least 50.
        if (next - from < bytes) continue
        keepStream(path, { ...stream, next })
        return { next, isDone: next >= Math.min(to, size) }
      }
    },
    readOpen: () => [],
    async [Symbol.asyncDispose]() {},
  }
}

function takeStream(path: string, version: string, from: number): OpenStream {
  const kept = streams.get(path)
  if (kept) {
    // Taken out before use, so that two reads never pull from the same generator and the idle
    // timer cannot close it during a read.
    streams.delete(path)
    clearTimeout(kept.idleTimer)
    if (kept.version === version && kept.next === from) return kept
    void kept.lines.return(undefined)
  }
  return { version, next: 0, lines: readLines(path) }
}

function keepStream(path: string, stream: OpenStream): void {
  const close = () => {
    // Another read may have parked its own stream under this path by now; comparing the generators
    // leaves that entry alone.
    if (streams.get(path)?.lines === stream.lines) streams.delete(path)
    void stream.lines.return(undefined)
  }
  streams.set(path, { ...stream, idleTimer: setTimeout(close, idleMs).unref() })
}

async function measure(path: string): Promise<number> {
  let size = 0
  for await (const chunk of await decompress(path)) size += chunk.length
  return size
}

async function decompress(path: string): Promise<AsyncIterable<Buffer>> {
  // Leaving the loop closes the file.
  const file = await openOutsideFile(path)
  return file.createReadStream().compose(createZstdDecompress()) as AsyncIterable<Buffer>
}

async function* readLines(path: string): AsyncGenerator<Line> {
  let rest: Buffer[] = []
  let start = 0
  const finish = (last: Buffer, lineFeed: number): Line => {
    // Joined before decoding, because a chunk may end inside a UTF-8 character. Offsets count
    // bytes: `ab`, a line feed and `cd` give lines from 0 to 3 and from 3 to 5.
    const bytes = Buffer.concat([...rest, last])
    rest = []
    const line = { text: bytes.toString('utf8'), start, end: start + bytes.length + lineFeed }
    start = line.end
    return line
  }
  for await (const chunk of await decompress(path)) {
    let from = 0
    for (let feed = chunk.indexOf(10); feed !== -1; feed = chunk.indexOf(10, from)) {
      yield finish(chunk.subarray(from, feed), 1)
      from = feed + 1
    }
    if (from < chunk.length) rest.push(Buffer.from(chunk.subarray(from)))
  }
  if (rest.length > 0) yield finish(Buffer.alloc(0), 0)
}
