/*
 * Checks both file caches and the trace reader against real files in a temporary folder. The
 * parsers passed in count or record their calls, so a test can tell a remembered value from a
 * fresh parse that gives the same text. The tests share the folder and use different file names.
 */
import { appendFile, mkdtemp, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createFileMetadataCache, createParsedFileCache } from './file-caches.ts'
import { readTraceFile } from '../uncalled/trace-file.ts'

let dir: string
beforeAll(async () => void (dir = await mkdtemp(join(tmpdir(), 'file-caches-'))))
afterAll(() => rm(dir, { recursive: true }))

async function write(name: string, content: string): Promise<string> {
  await writeFile(join(dir, name), content)
  return join(dir, name)
}

test('metadata is parsed once per version of a file, also for lookups at the same time', async () => {
  let parses = 0
  const cache = createFileMetadataCache(async (file, size) => {
    parses += 1
    return `${size}: ${await file.readFile('utf8')}`
  })
  const path = await write('a', 'one')
  const status = await stat(path)
  // The first call registers its lookup before it waits, so the other two join it, even the one
  // that brings a status.
  const entries = await Promise.all([cache(path), cache(path), cache(path, status)])
  expect(entries).toEqual(Array(3).fill({ value: '3: one', mtime: status.mtimeMs }))
  await cache(path)
  expect(parses).toBe(1)

  await appendFile(path, '!')
  expect((await cache(path))?.value).toBe('4: one!')
  cache.prune(new Set())
  await cache(path)
  expect(parses).toBe(3)
  expect([await cache(dir), await cache(join(dir, 'missing'))]).toEqual([null, null])
})

test('a file that changes under the parser is parsed again, and has no value while it never holds still', async () => {
  const path = await write('racing', 'a')
  // The first two parses each append a byte, so 'a' and 'aa' are discarded and the third parse,
  // 'aaa', is kept. With Infinity the count never runs down, and the cache gives up after four
  // parses.
  let writesLeft = 2
  const cache = createFileMetadataCache(async (file: FileHandle) => {
    const text = await file.readFile('utf8')
    if (writesLeft-- > 0) await appendFile(path, 'a')
    return text
  })
  expect((await cache(path))?.value).toBe('aaa')
  writesLeft = Infinity
  await appendFile(path, 'a')
  expect(await cache(path)).toBeNull()
})

test('a failed parse is tried again, and the least recently used entry goes first', async () => {
  const paths = await Promise.all(['x', 'y', 'z'].map((name) => write(name, name)))
  const [x = '', y = '', z = ''] = paths
  const parsed: string[] = []
  const parse = (text: string) => {
    parsed.push(text)
    if (parsed.length === 1) throw new Error('first')
    return text
  }
  const synchronous = createParsedFileCache(parse, 2)
  const cache = createFileMetadataCache(async (file) => parse(await file.readFile('utf8')), 2)
  for (const find of [(path: string) => synchronous(path), async (path: string) => (await cache(path))?.value]) {
    parsed.length = 0
    expect(await find(x)).toBeUndefined()
    for (const path of [x, y, x, z, x, y]) expect(await find(path)).toBe(path.at(-1))
    // The first 'x' failed and was not remembered. With room for two, adding z drops y, because x
    // was used in between, so only y is parsed again.
    expect(parsed).toEqual(['x', 'x', 'y', 'z', 'y'])
  }

  // Size and content stay the same here, so the new modification time alone must cause the parse.
  await utimes(x, 1, 1)
  expect(synchronous(x)).toBe('x')
  expect(parsed.at(-1)).toBe('x')
  expect(synchronous(join(dir, 'missing'))).toBeUndefined()
})

test('trace records are read once, and other lines are passed over', async () => {
  const path = await write(
    'trace',
    '{"e":"spawn","t":1500.4,"cmd":"git","pid":7}\nnot json\n\nnull\n{"e":"end"}\n{"e":"end","t":1600}\n{"e":"cut',
  )
  expect(await readTraceFile(path, 1000)).toEqual([
    { name: 'trace.spawn:git', atMs: 500, fields: { pid: 7 } },
    { name: 'trace.end', atMs: 600, fields: {} },
  ])
  // Reading also removes the file, so a second read finds no records.
  await expect(readFile(path)).rejects.toThrow('ENOENT')
  expect(await readTraceFile(path, 1000)).toEqual([])
})
