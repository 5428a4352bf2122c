/*
 * Packs a file, bounds the packed size and unpacks it again, with and without a similar file as
 * the dictionary.
 */
import { randomBytes } from 'node:crypto'
import { statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { packFile, unpackFile } from './packed-file.ts'

/**
 * Random bytes don't compress, so a small result can only come from the other file. 18 MB make
 * three pieces of 8 MiB; the insertion falls in the third and shifts what follows by 1000 bytes,
 * well within the reach of 1 MiB.
 */
const whole = randomBytes(18e6)
/** The same program with a part of its own in the middle. */
const changed = Buffer.concat([whole.subarray(0, 17e6), randomBytes(1000), whole.subarray(17e6)])

test.each([
  { name: 'like another one takes what differs', content: changed, like: whole, most: 20_000 },
  { name: 'that stands alone comes back too', content: changed.subarray(0, 1e6), like: undefined, most: 2e6 },
  { name: 'without content stays so', content: Buffer.alloc(0), like: whole, most: 0 },
])('a packed file $name', async ({ content, like, most }) => {
  using folder = temporaryFolder()
  const [path, other, packed] = ['path', 'other', 'packed'].map((name) => join(folder.path, name)) as [
    string,
    string,
    string,
  ]
  writeFileSync(path, content)
  if (like) writeFileSync(other, like)
  await packFile(path, packed, like && other)
  expect(statSync(packed).size).toBeLessThanOrEqual(most)
  await using file = await open(packed)
  // Unpacking needs the same other file as packing did, or none.
  expect((await buffer(unpackFile(file, like && other))).equals(content)).toBe(true)
})
