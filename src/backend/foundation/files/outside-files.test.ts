/*
 * Runs the outside-file functions against real files in a temporary folder of each test's own.
 * Refusals are matched by code, kind or message, and what was written is checked with plain
 * `node:fs` calls, so the disk is judged independently of the functions under test.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { readOutsideFile, readOutsideTextSync, writeOutsideFile } from './outside-files.ts'
import { protectOwnFiles } from './own-files.ts'

test('a file is read up to its limit, and replaced whole', async () => {
  using folder = temporaryFolder({ 'note.txt': 'twelve bytes' })
  const path = join(folder.path, 'note.txt')
  expect(String(await readOutsideFile(path, { maxBytes: 12 }))).toBe('twelve bytes')
  await expect(readOutsideFile(path, { maxBytes: 11 })).rejects.toMatchObject({ code: 'file_too_large' })
  // Each text meets what the one before left: 5 bytes over 12 must cut the tail, 18 over 5 must
  // grow the file, and `ö` is one character but two bytes.
  for (const text of ['short', 'longer than before', '', 'ö']) {
    await writeOutsideFile(path, text)
    expect(readFileSync(path, 'utf8')).toBe(text)
  }
})

test.skipIf(process.platform === 'win32')('a file stays as it is when the disk has no room for its new content', () => {
  using folder = temporaryFolder({ 'work.txt': 'old' })
  const path = join(folder.path, 'work.txt')
  const module = join(import.meta.dirname, 'outside-files.ts')
  const script = `import(${JSON.stringify(module)}).then((files) => files.writeOutsideFile(process.argv[1], 'x'.repeat(1e6)))`
  // No file may grow beyond a few kilobytes there.
  const limited = ['-c', 'ulimit -f 8; exec "$0" "$@"', process.execPath, '-e', script, path]
  // Writing starts behind the 3 old bytes, hits the limit there and is cut back to 3. The child's
  // uncaught error gets into the message through its piped stderr.
  expect(() => execFileSync('sh', limited, { stdio: 'pipe' })).toThrow('EFBIG')
  expect(readFileSync(path, 'utf8')).toBe('old')
})

test.skipIf(process.platform === 'win32')('pipes, devices and folders are refused at once', async () => {
  using folder = temporaryFolder()
  execFileSync('mkfifo', [join(folder.path, 'pipe')])
  // Nobody opens the pipe's other end, so a blocking open would hang here instead of failing.
  for (const path of [join(folder.path, 'pipe'), '/dev/zero', folder.path]) {
    await expect(readOutsideFile(path, { maxBytes: 10 })).rejects.toThrow('Not a regular file')
    await expect(writeOutsideFile(path, 'text')).rejects.toThrow('Not a regular file')
    expect(() => readOutsideTextSync(path)).toThrow('Not a regular file')
  }
})

test('our own files are neither read nor written, also not those that don’t exist yet', async () => {
  using folder = temporaryFolder({ 'app.db': 'kept' })
  const [database, journal] = [join(folder.path, 'app.db'), join(folder.path, 'app.db-journal')]
  onTestFinished(protectOwnFiles([database, journal]))
  await expect(writeOutsideFile(database, '')).rejects.toMatchObject({ kind: 'forbidden' })
  // With no inode to compare, the journal is recognised by its folder's real path and its name.
  await expect(writeOutsideFile(journal, 'forged')).rejects.toMatchObject({ kind: 'forbidden' })
  expect(() => readOutsideTextSync(database)).toThrow('own data files')
  expect([readFileSync(database, 'utf8'), existsSync(journal)]).toEqual(['kept', false])
})
