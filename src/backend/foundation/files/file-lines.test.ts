/*
 * Runs the line readers on real files: plain and compressed transcripts, byte ranges, and a file
 * that grows between reads. Expected offsets are counted in bytes, and many chunk sizes are chosen
 * to cut letters and lines apart. The tests share one temporary folder, and the last one looks for
 * files in it that earlier tests left open, so it has to stay at the end.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, open, readdir, readFile, readlink, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { zstdCompressSync, zstdDecompressSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readFileLines } from './file-lines.ts'
import { createLineCursor, forEachLineInRange } from './line-cursor.ts'
import { readLinesInRange } from './lines-in-range.ts'
import type { LinesInRangeOptions } from './lines-in-range.ts'

const MiB = 1024 * 1024
let dir: string
beforeAll(async () => void (dir = await mkdtemp(join(tmpdir(), 'file-lines-'))))
afterAll(() => rm(dir, { recursive: true }))

async function write(name: string, content: string | Uint8Array): Promise<string> {
  await writeFile(join(dir, name), content)
  return join(dir, name)
}

async function linesOf(path: string, options?: Parameters<typeof readFileLines>[2]) {
  const lines: string[] = []
  return { answer: await readFileLines(path, (line) => lines.push(line), options), lines }
}

/** Numbered records of 1 KiB each, with letters that take several bytes. */
function record(n: number): string {
  // The text alone takes 900 bytes, as its three letters have 2, 3 and 4 bytes. The spaces fill
  // the line to 1023 bytes, and the line feed makes it 1024, so a record's number times 1024 is
  // its offset. JSON.parse ignores the padding.
  const line = JSON.stringify({ n, text: 'é€😀'.repeat(100) })
  return line + ' '.repeat(1023 - Buffer.byteLength(line))
}
const transcript = (bytes: number) => Array.from({ length: bytes / 1024 }, (_, n) => `${record(n)}\n`).join('')
const numbers = (lines: string[]) => lines.map((line) => (JSON.parse(line) as { n: number }).n)

test('a transcript of 10 MiB gives its last 2 MiB in whole lines, or all when asked', async () => {
  const path = await write('long.jsonl', `${transcript(10 * MiB)}{"n":-1}`)

  // An odd chunk size makes chunk borders drift through the records, so some fall inside a letter.
  const tail = await linesOf(path, { chunkBytes: 100_001 })
  expect(tail.answer).toEqual({ status: 'ok', truncated: true })
  const read = numbers(tail.lines)
  expect(read.pop()).toBe(-1)
  expect(read).toEqual(read.map((_, index) => read[0]! + index))
  // The final record adds 8 bytes, so the tail of 2 MiB starts 8 bytes into record 8192. That cut
  // record is dropped, which leaves 8193 to 10239, or 2047 records.
  expect(read.length).toBe(2047)

  const whole = await linesOf(path, { capBytes: Infinity })
  expect(whole.answer).toEqual({ status: 'ok', truncated: false })
  expect(numbers(whole.lines.slice(0, -1))).toEqual(whole.lines.slice(1).map((_, index) => index))
})

test('a compressed transcript gives all its lines, or its beginning when it is too long', async () => {
  const path = await write('rollout.jsonl.zst', zstdCompressSync(`${transcript(MiB)}last`))
  const whole = await linesOf(path, { chunkBytes: 10_001 })
  expect(whole.answer).toEqual({ status: 'ok', truncated: false })
  expect(whole.lines.pop()).toBe('last')
  expect(numbers(whole.lines)).toEqual(Array.from({ length: 1024 }, (_, n) => n))

  const head = await linesOf(path, { capBytes: MiB / 2, chunkBytes: 10_001 })
  expect(head.answer).toEqual({ status: 'ok', truncated: true })
  expect(numbers(head.lines)).toEqual(head.lines.map((_, n) => n))
  // The chunk that crosses the cap gives no lines, so up to 10,001 bytes below the cap can be
  // lost. That still leaves about 502 records, and never more than the 512 that fit into half a
  // MiB.
  expect(head.lines.length).toBeGreaterThan(480)
  expect(head.lines.length).toBeLessThanOrEqual(512)
})

test('a small compressed file that unpacks to gigabytes is left early', async () => {
  // Frames written one after another unpack as one stream, here 1024 times 16 MiB, or 16 GiB. The
  // standard cap of 8 MiB is passed within the first frame.
  const frame = zstdCompressSync(Buffer.alloc(16 * MiB))
  const path = await write('bomb.zst', Buffer.concat(Array.from({ length: 1024 }, () => frame)))
  const started = performance.now()
  zstdDecompressSync(frame)
  const unpacked = performance.now()
  expect((await linesOf(path)).answer).toEqual({ status: 'ok', truncated: true })
  // The time limit is derived from unpacking one frame on the same machine, so it holds on slow
  // and fast ones alike.
  const wholeFile = 1024 * (unpacked - started)
  expect(performance.now() - unpacked).toBeLessThan(wholeFile / 2)
})

test('what cannot be read is an answer, and no pipe is waited for', async () => {
  // Nobody writes to this pipe, so an ordinary open for reading would wait forever and the test
  // would time out.
  const pipe = join(dir, 'pipe')
  execFileSync('mkfifo', [pipe])
  // The first 2000 bytes end inside the compressed frame, so unpacking starts well and fails
  // later.
  const cut = await write('cut.zst', zstdCompressSync(transcript(MiB)).subarray(0, 2000))
  expect((await linesOf(join(dir, 'missing'))).answer).toEqual({ status: 'not-found' })
  expect((await linesOf(join(dir, 'missing.zst'))).answer).toEqual({ status: 'not-found' })
  for (const path of [dir, pipe, cut, await write('plain.zst', 'plain text')]) {
    expect((await linesOf(path)).answer).toMatchObject({ status: 'unreadable', error: expect.any(Error) })
  }
})

// The tail starts at byte 4000 and contains no line end, so it is all the remainder of a line
// whose beginning was not read.
test('a file that is one line longer than the tail gives no line', async () => {
  const path = await write('one-line', 'x'.repeat(5000))
  expect(await linesOf(path, { capBytes: 4000, tailBytes: 1000 })).toEqual({
    answer: { status: 'ok', truncated: true },
    lines: [],
  })
})

async function rangeOf(path: string, start: number, end: number, options: LinesInRangeOptions = {}) {
  const lines: unknown[] = []
  await using file = await open(path)
  // Kept and skipped lines go into one list, which shows their order too. A skipped line has null
  // for its text.
  const result = await readLinesInRange(file, start, end, (kept) => lines.push([kept.line, kept.start, kept.end]), {
    onSkipped: (skipped) => lines.push([skipped.line, skipped.start, skipped.end]),
    ...options,
  })
  return { ...result, lines }
}

// The lines end at bytes 4, 7, 8 and 12, line feeds included, and 'dd' has no line end, so it is
// not reported. Chunks of 1 and 2 bytes split the 'é' at bytes 1 and 2.
test.each([1, 2, 5, 100])('a range of lines reads the same in chunks of %i bytes', async (chunkBytes) => {
  const path = await write('range', 'aé\nbb\n\nccc\ndd')
  const first = ['aé', 0, 4]
  const rest = [
    ['bb', 4, 7],
    ['', 7, 8],
    ['ccc', 8, 12],
  ]
  const read = (start: number, end: number, options = {}) => rangeOf(path, start, end, { chunkBytes, ...options })
  expect(await read(0, 14)).toEqual({ lineEnd: 12, completed: true, lines: [first, ...rest] })
  // Byte 9 lies inside 'ccc', so the last line end within the range is 8.
  expect(await read(0, 9)).toEqual({ lineEnd: 8, completed: true, lines: [first, ...rest.slice(0, 2)] })
  expect(await read(1, 14, { alignToLine: true })).toEqual({ lineEnd: 12, completed: true, lines: rest })
  expect(await read(12, 14)).toEqual({ lineEnd: null, completed: true, lines: [] })
  // The file has only 14 bytes. A range that reaches past its end still gives its lines, but
  // doesn't count as completed.
  expect(await read(8, 99)).toEqual({ lineEnd: 12, completed: false, lines: rest.slice(2) })
  expect(await read(0, 14, { shouldStop: () => true })).toEqual({ lineEnd: null, completed: false, lines: [] })
})

test.each([7, 160, 1000, 100_000])('lines are judged by their beginning, in chunks of %i bytes', async (chunkBytes) => {
  const long = (head: string) => head.padEnd(700, '.')
  const path = await write(
    'judged',
    [long('skip'), 'keep', long('ask yes'), long('ask no'), long('keep'), 'skip', ''].join('\n'),
  )
  const heads: number[] = []
  const asked: string[] = []
  // The head decides alone where it can. For 'need-line' the whole line is gathered and `line`
  // answers whether to skip it, so 'ask yes' is skipped and 'ask no' is kept.
  const skip = {
    head(bytes: Buffer) {
      heads.push(bytes.length)
      const word = bytes.toString().slice(0, 3)
      return word === 'ski' ? 'skip' : word === 'ask' ? 'need-line' : 'keep'
    },
    line(bytes: Buffer) {
      asked.push(bytes.toString())
      return bytes.includes('yes')
    },
  } as const
  const { lines, lineEnd } = await rangeOf(path, 0, 5000, { chunkBytes, skip })
  expect(lines).toEqual([
    [null, 0, 701],
    ['keep', 701, 706],
    [null, 706, 1407],
    [long('ask no'), 1407, 2108],
    [long('keep'), 2108, 2809],
    [null, 2809, 2814],
  ])
  expect(lineEnd).toBe(2814)
  // One entry per line: a head has at most 160 bytes, or the whole line when that is shorter,
  // whatever the chunk size.
  expect(heads).toEqual([160, 4, 160, 160, 160, 4])
  expect(asked).toEqual([long('ask yes'), long('ask no')])
})

test('a cursor goes on in a file that grew, in the middle of a letter', async () => {
  const bytes = Buffer.from('{"a":1}\n"é"\n"ü"')
  // Ten bytes hold the first line, a quote and the first of the two bytes of 'é'.
  const path = await write('growing', bytes.subarray(0, 10))
  const cursor = createLineCursor()
  const lines: string[] = []
  const read = async () => {
    await using file = await open(path)
    const { size } = await file.stat()
    return await forEachLineInRange(file, cursor.position, size, cursor, (line) => lines.push(line))
  }
  expect(await read()).toEqual({ lineEnd: 8, completed: true })
  // The position is past the half letter while the partial text shows only the quote. The next
  // read must therefore use the same cursor, which still holds that byte.
  expect([cursor.position, cursor.lineEnd, cursor.partial]).toEqual([10, 8, '"'])
  await writeFile(path, bytes)
  expect(await read()).toEqual({ lineEnd: 13, completed: true })
  expect(lines).toEqual(['{"a":1}', '"é"'])
  // The cursor is already at the end of the file, so nothing is read. The last line has no line
  // end and is not given.
  expect(await read()).toEqual({ lineEnd: null, completed: true })

  await truncate(path, 9)
  await using file = await open(path)
  const passed: [string, number][] = []
  const onBytes = (chunk: Buffer, offset: number) => passed.push([chunk.toString(), offset])
  const middle = createLineCursor(2, true)
  const options = { chunkBytes: 4, onBytes }
  // The range starts inside the first line, which is dropped, yet its end at byte 8 is still
  // reported. The file now stops at byte 9, short of 20. `onBytes` is passed the dropped line's
  // bytes as well.
  expect(await forEachLineInRange(file, 2, 20, middle, () => {}, options)).toEqual({ lineEnd: 8, completed: false })
  expect(passed.map(([chunk]) => chunk).join('')).toBe((await readFile(path, 'utf8')).slice(2))
  expect(middle.partial).toBe('"')
})

test.runIf(process.platform === 'linux')('whatever was read, whole or not, is closed again', async () => {
  const openFiles = async () => {
    // Listing the folder needs a descriptor of its own, which may be gone when its link is read;
    // such failures count as no path.
    const paths = (await readdir('/proc/self/fd')).map((fd) => readlink(`/proc/self/fd/${fd}`).catch(() => ''))
    return (await Promise.all(paths)).filter((path) => path.startsWith(dir))
  }
  // Polling allows for files whose closing finishes shortly after the read was answered.
  await expect.poll(openFiles).toEqual([])
})
