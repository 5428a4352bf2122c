/*
 * Checks that comments stay at their lines, against a real repository, a test database and a git
 * library. The shared setup puts a comment on the second of two equal lines, so that a search by
 * text alone could pick the wrong one. Each test then changes files, branches or note versions,
 * has the comments followed, and compares the place, written as `path:line`.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createCommentLines } from './comment-lines.ts'
import { createReviewItems } from './review-items.ts'

/**
 * The empty last entry makes the text end with a line break, and it counts as a line when two
 * bodies are joined.
 */
const body = ['export function a(x) {', '  if (!x) return 1', '  return null', '}', '']
const twice = [...body, ...body.with(0, 'export function b(x) {')]
const fileOf = (lines: readonly string[]) => ({ 'cart.ts': lines.join('\n') })

async function commentOnSecond() {
  const repo = await createRepository(fileOf(twice))
  const stored = openTestDatabase()
  const t = createTestLibrary()
  onTestFinished(() => [t, stored, repo].forEach((each) => each[Symbol.dispose]()))
  stored.addTasks('t')
  const { database: db } = stored
  const { library: lib, events, logger } = t
  const items = createReviewItems({ db, events })
  // Collects what would undo the event listeners, so that `restart` can detach the old instance.
  const releases: (() => void)[] = []
  const open = () => createCommentLines({ db, events, lib, logger, onRelease: (release) => releases.push(release) })
  const lines = open()
  items.create({
    id: 'c',
    taskId: 't',
    kind: 'comment',
    homeKey: 't:w',
    worktreeId: 'w',
    root: repo.path,
    path: 'cart.ts',
    side: 'additions',
    startLine: 8,
    endLine: 8,
    quoted: ['  return null'],
    scope: 'working',
    body: 'Why?',
    originSessionId: null,
  })
  // This first run finds the comment by its quote and stores the file's text. Later runs compare
  // with that text, so the tests need it done before they change the file.
  await lines.follow({ taskId: 't' })
  const place = (id = 'c') => {
    const { path, startLine } = items.get(id)!
    return `${path}:${startLine}`
  }
  return {
    repo,
    db,
    items,
    events,
    place,
    // Gives the place after a full run, by the first instance unless another is passed.
    followed: async (by = lines) => {
      await by.follow({ taskId: 't' })
      return place()
    },
    // The new instance begins without the old one's memory of files and lost lines. What it knows
    // comes from the database.
    restart: () => {
      releases.splice(0).forEach((release) => release())
      return open()
    },
  }
}

test('a comment stays with its line while others that say the same come and go, also over a restart', async () => {
  const { repo, followed, restart, events, place } = await commentOnSecond()
  // Three lines go in above, so 8 becomes 11.
  writeFiles(repo.path, fileOf(['one', 'two', 'three', ...twice]))
  expect(await followed()).toBe('cart.ts:11')

  const next = restart()
  // The first function is cut away, and the line is now the third of what is left.
  writeFiles(repo.path, fileOf(twice.slice(5)))
  expect(await followed(next)).toBe('cart.ts:3')

  const announced = vi.fn<(change: { taskId: string }) => void>()
  events.on('review-items-changed', announced)
  writeFiles(repo.path, fileOf(['one', ...twice.slice(5)]))
  // Nobody calls `follow` here. The event alone must start it, which is why the checks below wait.
  events.emit('git-changed', { repoPath: repo.path, scopes: ['all'] })
  await vi.waitFor(() => expect(place()).toBe('cart.ts:4'))
  await vi.waitFor(() => expect(announced).toHaveBeenCalledWith({ taskId: 't' }))
})

test('a comment goes along when its file is renamed, and back with the branch on which it was not', async () => {
  const { repo, followed } = await commentOnSecond()
  renameSync(join(repo.path, 'cart.ts'), join(repo.path, 'basket.ts'))
  // Another new file, so that the renamed one has to be told from it by its content.
  writeFiles(repo.path, { 'other.ts': 'export const other = 1\n' })
  expect(await followed()).toBe('basket.ts:8')
  await repo.git('switch', '-c', 'renamed')
  await repo.git('add', '--all')
  await repo.git('commit', '-m', 'Rename')
  await repo.git('mv', 'basket.ts', 'bag.ts')
  await repo.git('commit', '-m', 'Rename again')
  writeFiles(repo.path, { 'bag.ts': ['one', ...twice].join('\n') })
  expect(await followed()).toBe('bag.ts:9')
  // No commit comes between these two renames, so `sack.ts` is a name that git's history doesn't
  // have when the comment leaves it.
  for (const [from, to] of [
    ['bag', 'sack'],
    ['sack', 'box'],
  ]) {
    await repo.git('mv', `${from}.ts`, `${to}.ts`)
    expect(await followed()).toBe(`${to}.ts:9`)
  }
  // Back on `main`, `box.ts` is gone and `cart.ts` exists again without the added line, so 9
  // becomes 8.
  await repo.git('checkout', '--force', 'main')
  expect(await followed()).toBe('cart.ts:8')
})

test('a comment is back at its line once a file is whole that was read while somebody wrote it', async () => {
  const { repo, followed } = await commentOnSecond()
  writeFiles(repo.path, { 'cart.ts': '' })
  expect(await followed()).toBe('cart.ts:1')
  // Half-written: the second function, with the commented line, isn't there yet.
  writeFiles(repo.path, fileOf(['one', ...twice.slice(0, 3)]))
  await followed()
  writeFiles(repo.path, fileOf(['one', ...twice]))
  expect(await followed()).toBe('cart.ts:9')
})

test('a comment on a note stays with its line among others that say the same, in whatever version', async () => {
  const { db, items, followed, place } = await commentOnSecond()
  const { id: noteId } = db.addTaskFile({ taskId: 't', kind: 'markdown', content: twice.join('\n'), origin: 'user' })
  const note = { noteId, version: 1 }
  const { id } = items.create({ ...items.get('c')!, id: 'n', root: null, worktreeId: '', note })
  const save = (lines: readonly string[]) => {
    db.saveTaskNote('t', noteId, { content: lines.join('\n') }, { kind: 'agent', sessionId: null })
    return followed().then(() => place(id))
  }
  expect(await save(['one', 'two', 'three', ...twice])).toBe(`note:${noteId}:11`)
  expect(await save(['gone'])).toBe(`note:${noteId}:11`)
  // Followed from version 2 straight to version 4, past the one without the line.
  expect(await save(twice.slice(5))).toBe(`note:${noteId}:3`)
  expect(items.get(id)!.note).toEqual({ noteId, version: 4 })
})

test('a comment is at its line though an agent has written since that was chosen', async () => {
  const { repo, items, followed, place } = await commentOnSecond()
  writeFiles(repo.path, fileOf(['one', 'two', 'three', 'four', 'five', ...twice]))
  const { id } = items.create({ ...items.get('c')!, id: 'late', text: twice.join('\n') })
  await followed()
  expect(place(id)).toBe('cart.ts:13')
})
