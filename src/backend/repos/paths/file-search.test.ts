/*
 * Runs the file search end to end against a repository folder on disk, with worker threads and a
 * watching host that the tests can kill. The tests warm a palette, then change files or end a
 * thread or process, and expect a query to find what the disk holds by then. `openSearch` builds
 * it all and hands its cleanup to the caller's `DisposableStack`.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { afterEach, expect, test, vi } from 'vitest'
import type { FileSearchRequest } from '#common/git/file-search.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { createFileSearch } from './file-search.ts'

afterEach(() => vi.restoreAllMocks())

async function openSearch(stops: DisposableStack) {
  const repository = stops.use(await createRepository())
  const t = stops.use(createTestLibrary({ restartDelayMs: 60_000 }))
  const { path } = repository
  writeFiles(path, { 'src/first.ts': '', 'docs/first.md': '' })
  const search = createFileSearch({
    readIgnoreConfig: async () => ({}),
    // Git's listing rejects every time, so no result of these tests can come from it.
    listWorktreeFiles: () => Promise.reject(new Error('Nobody asks git')),
    watchingProvider: t.watchHost,
    logger: t.logger,
  })
  stops.defer(() => search.dispose())
  // The id is read when a request is built. `open` raises it first and so gets a new palette,
  // while each `find` after it asks that same palette again.
  let openings = 0
  const request = (query?: string): FileSearchRequest => ({
    openId: String(openings),
    sources: [{ id: 'w', kind: 'worktree', root: path }],
    query,
  })
  const find = async (query: string) => (await search.searchFiles(request(query))).matches.map(({ relPath }) => relPath)
  const open = () => {
    openings++
    return search.warmFileSearch(request())
  }
  return { t, path, search, find, open }
}

test('files that came and went are found after the watcher has died, too', async () => {
  using stops = new DisposableStack()
  const { t, path, open, find } = await openSearch(stops)
  await open()
  writeFiles(path, { 'src/deep/second.ts': '' })
  rmSync(join(path, 'docs'), { recursive: true })
  await open()
  expect([await find('second'), await find('first')]).toEqual([['src/deep/second.ts'], ['src/first.ts']])

  // The host's pid may not be known yet when the first searches are through, so the kill has to
  // wait for it.
  await vi.waitFor(() => expect(t.watchHost.hostPid).toBeDefined())
  process.kill(t.watchHost.hostPid!, 'SIGKILL')
  writeFiles(path, { 'docs/third.md': '' })
  await open()
  expect(await find('third')).toEqual(['docs/third.md'])
  // A second write after the kill, in a folder that did not exist before, has to be found as well.
  writeFiles(path, { 'docs/more/third.md': '' })
  await open()
  expect(await find('third')).toEqual(['docs/third.md', 'docs/more/third.md'])
})

test('whoever searches while the thread that finds files dies is answered all the same', async () => {
  using stops = new DisposableStack()
  const { open, find } = await openSearch(stops)
  await open()
  /** In the middle of what it is asked next. */
  const killWithNext = () =>
    vi.spyOn(Worker.prototype, 'postMessage').mockImplementationOnce(function (this: Worker) {
      // The message is swallowed and its thread ended, so the request stays open until the exit
      // hands it to a new thread. The mock holds for one call, and the second sending reaches the
      // real `postMessage`.
      void this.terminate()
    })
  killWithNext()
  expect(await find('first')).toHaveLength(2)
  killWithNext()
  expect(await open()).toEqual({ truncated: false })
  expect(await find('first')).toHaveLength(2)
})

test('two palettes that open at once both find what was just written', async () => {
  using stops = new DisposableStack()
  const { path, search, open } = await openSearch(stops)
  await open()
  const sources = [{ id: 'w', kind: 'worktree' as const, root: path }]
  // The two requests have ids of their own, so each of them prepares a palette while the other
  // does. Neither may miss the new file because the other was first to take the changes.
  for (const round of [1, 2, 3]) {
    writeFiles(path, { [`folder-${round}/round-${round}.ts`]: '' })
    const answers = await Promise.all(
      ['one', 'other'].map((name) =>
        search.searchFiles({ openId: `${name} ${round}`, sources, query: `round-${round}` }),
      ),
    )
    expect(answers.map(({ matches }) => matches.map(({ relPath }) => relPath))).toEqual([
      [`folder-${round}/round-${round}.ts`],
      [`folder-${round}/round-${round}.ts`],
    ])
  }
})
