/*
 * Replaces a file's text through a library's checkouts, in a fresh repository, while other
 * programs meddle with the file. Each test starts from `openFile`, whose file holds `old\n`, just
 * what `replace` expects to find. The tests then look at the answer, the file itself and, where it
 * matters, the work folders under `.git`.
 */
import {
  appendFileSync,
  chownSync,
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'

async function openFile(name: string) {
  const kit = createTestLibrary()
  const repository = await createRepository({ [name]: 'old\n' })
  onTestFinished(() => {
    kit[Symbol.dispose]()
    repository[Symbol.dispose]()
  })
  const { path } = repository
  const target = join(path, name)
  return {
    path,
    target,
    read: () => readFileSync(target, 'utf8'),
    replace: (after: string) =>
      kit.library.checkouts.replaceText(path, name, async () => ({ before: Buffer.from('old\n'), after })),
    leftovers: () => readdirSync(join(path, '.git')).filter((entry) => entry.startsWith('orvane-')),
  }
}

test('what an agent writes while a new text is being flushed stays', async () => {
  const { path, target, read, replace, leftovers } = await openFile('file')
  // Opened only for its prototype, where the spy replaces `sync` for file handles in general.
  await using anyFile = await open(target)
  const seen: string[][] = []
  using _flush = vi.spyOn(Object.getPrototypeOf(anyFile) as FileHandle, 'sync').mockImplementation(async () => {
    // A kill now would leave nothing that the next commit takes.
    seen.push(readdirSync(path).toSorted())
    // The file now has 10 bytes where `before` has 4, so the check after the flush gives up before
    // any swap.
    appendFileSync(target, 'agent\n')
  })
  expect(await replace('edited\n')).toBe(false)
  expect([seen, read(), leftovers()]).toEqual([[['.git', 'file']], 'old\nagent\n', []])
})

test('a program that has the file open goes on writing into the new text', async () => {
  const { target, read, replace, leftovers } = await openFile('Übersicht/é.txt')
  // This descriptor stays with the old file when another takes its name, so what is written
  // through it has to be carried over.
  const log = openSync(target, 'a')
  onTestFinished(() => closeSync(log))
  expect(await replace('new\nold\n')).toBe(true)
  writeSync(log, 'agent\n')
  appendFileSync(target, 'another\n')
  // Late words may come after `replace` has answered, so the text is read only once no work folder
  // is left.
  await expect.poll(leftovers, { timeout: 20_000 }).toEqual([])
  // Either late line may come first, hence the sorting. The empty string follows the last line
  // break.
  expect(read().split('\n').toSorted()).toEqual(['', 'agent', 'another', 'new', 'old'])
})

// Only root may give a file to somebody else.
test.runIf(process.getuid?.() === 0)('a file that is replaced by root still belongs to its owner', async () => {
  const { target, replace } = await openFile('file')
  writeFileSync(target, 'old\n')
  chownSync(target, 1000, 1001)
  expect(await replace('new\n')).toBe(true)
  expect(statSync(target)).toMatchObject({ uid: 1000, gid: 1001 })
})
