/*
 * Writes files with awkward names into a repository, marks them, changes them and marks them
 * again, passing each result through JSON and the schema so that a key lost on the way would show.
 */
import { writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { agreedLoss } from './agreed-loss.ts'
import { readCheckoutFiles } from './checkout-files.ts'
import { markFiles } from './file-marks.ts'

// Linux takes names that aren't valid UTF-8, which other systems may refuse.
test.runIf(process.platform === 'linux')(
  'a file has another mark once it was changed, whatever its name is',
  async () => {
    using kit = createTestLibrary()
    using repository = await createRepository()
    const { path } = repository
    const write = (byte: number, text: string) =>
      writeFileSync(Buffer.concat([Buffer.from(`${path}/caf`), Buffer.from([byte])]), text)
    /** As a page or an approval hands it back. */
    const read = async () => {
      const files = await markFiles(path, (await readCheckoutFiles(kit.library, path)).changed, 20)
      return agreedLoss.parse(JSON.parse(JSON.stringify({ head: null, files }))).files!
    }
    writeFileSync(`${path}/__proto__`, 'one')
    write(0xe9, 'one')
    write(0xe8, 'one')
    const before = await read()
    // Three files give two keys: bytes 0xe9 and 0xe8 both read as U+FFFD, so those two share one
    // mark made from both.
    expect(Object.keys(before).toSorted()).toEqual(['./__proto__', 'caf\ufffd'])
    // The 0xe9 file stays as it was, so one change must be enough to alter the shared mark.
    write(0xe8, 'two')
    writeFileSync(`${path}/__proto__`, 'two')
    const now = await read()
    expect(Object.keys(before).filter((name) => now[name] === before[name])).toEqual([])
  },
)
