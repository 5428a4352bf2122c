/*
 * Exercises watching end to end on temporary repositories: git commands, file writes and signals
 * to the host process go in, and what the watch service delivers is checked. `follow` gathers the
 * deliveries in sets that grow until `forget` empties them, and `until` waits for members to turn
 * up there. Since `until` puts up with extra members, a test that has to show silence first waits
 * for a change that is reported, and then looks at the whole set.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary, type TestLibrary } from '../library/testing/test-library.ts'

/** Subscribes to both streams of a worktree, and gathers what they deliver. */
async function follow(t: TestLibrary, path: string, relevantRefs?: string[]) {
  const { watchService } = t.library
  const handle = watchService.watch(path, await t.provider.config.getGitDir(path))!
  const seen = { changes: new Set<RepositoryChange>(), refs: new Set<string>(), paths: new Set<string>(), rescans: 0 }
  const timing = { delayMs: 5 }
  handle.session.subscribe({ ...timing, relevantRefs: () => relevantRefs }).onDidChange(({ changes, refs }) => {
    for (const change of changes) seen.changes.add(change)
    for (const ref of refs) seen.refs.add(ref)
  })
  handle.session.subscribeToWorkingTree(timing).onDidChangeWorkingTree(({ paths, incomplete }) => {
    for (const each of paths) seen.paths.add(each)
    if (incomplete) seen.rescans++
  })
  // Both must hold at once before a test may act: a change made earlier could vanish in the first
  // incomplete report instead of being delivered by name.
  await vi.waitFor(() =>
    expect([seen.rescans > 0, watchService.watchedSince(path) !== undefined]).toEqual([true, true]),
  )
  const forget = () => {
    for (const set of [seen.changes, seen.refs, seen.paths]) set.clear()
    seen.rescans = 0
  }
  // Drops what the start itself delivered, so that tests see only what came later.
  forget()
  // Extends `seen` itself. A spread copy would keep `rescans` at 0, as the subscription counts on
  // the original object.
  return Object.assign(seen, { handle, forget })
}

const until = (set: ReadonlySet<string>, ...members: string[]) =>
  vi.waitFor(() => expect([...set]).toEqual(expect.arrayContaining(members)))

test('what another shell does is reported, and a cached read sees it', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const seen = await follow(t, repo.path)
  const caching = { cache: t.cache.gitResults }
  const readTip = async () => (await t.git.run({ cwd: repo.path, caching }, 'rev-parse', 'main')).stdout.trim()
  // Fills the cache. Without this read, the one after the commit would run git anyway and prove
  // nothing about invalidation.
  await readTip()

  const tip = await repo.commit({ 'a.txt': 'a' })
  await until(seen.refs, 'refs/heads/main')
  await until(seen.changes, 'heads', 'index')
  expect(await readTip()).toBe(tip)

  // From `x0/a/b` to `x19/a/b`, each branch brings folders of its own, so its ref file appears in
  // a folder that was not there a moment before.
  const branches = Array.from({ length: 20 }, (_, n) => `x${n}/a/b`)
  for (const branch of branches) await repo.git('branch', branch)
  await until(seen.refs, ...branches.map((branch) => `refs/heads/${branch}`))

  await repo.addWorktree('linked')
  await until(seen.changes, 'worktrees')

  writeFiles(repo.path, { 'new/deep/down/file.txt': 'x' })
  await until(seen.paths, 'new/deep/down/file.txt')

  using outside = temporaryFolder()
  writeFiles(outside.path, { 'moved/in/old.txt': 'x' })
  // The tree arrives in one step, so only `moved` is sure to be named. The later write shows that
  // the folders inside it are watched too.
  renameSync(`${outside.path}/moved`, `${repo.path}/moved`)
  await until(seen.paths, 'moved')
  writeFiles(repo.path, { 'moved/in/later.txt': 'x' })
  await until(seen.paths, 'moved/in/later.txt')

  // The same folder names go and come back. `marker.txt` is written after both steps, and the last
  // file shows that the new folders are watched and not just the deleted ones.
  rmSync(`${repo.path}/new`, { recursive: true })
  mkdirSync(`${repo.path}/new/deep`, { recursive: true })
  writeFiles(repo.path, { 'marker.txt': 'x' })
  await until(seen.paths, 'marker.txt')
  writeFiles(repo.path, { 'new/deep/again.txt': 'x' })
  await until(seen.paths, 'new/deep/again.txt')
})

test('a linked worktree hears of its own state and its own refs, also after the main worktree has left', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const linked = await repo.addWorktree('topic')
  const main = await follow(t, repo.path)
  const seen = await follow(t, linked, ['refs/heads/topic', 'refs/tags/marker'])

  await repo.git('branch', 'other')
  await repo.git('config', 'branch.other.description', 'Not yours')
  await until(main.changes, 'heads', 'config')
  // Both worktrees share one common git directory, and the linked one must go on hearing of it
  // when the other subscriber is gone.
  main.handle.dispose()
  await repo.git('tag', 'marker')
  await until(seen.changes, 'tags')
  // The main worktree has reported `heads` and `config` by now. Here they must be absent, since
  // neither the branch `other` nor its settings are relevant to `topic`.
  expect([...seen.changes]).toEqual(['tags'])

  await repo.git('-C', linked, 'switch', '--detach')
  await until(seen.changes, 'head')
  await repo.git('switch', 'other')
  await until(seen.changes, 'worktreeHead')
})

test('a commit in a submodule is reported to the worktree that holds it', async () => {
  using library = await createRepository()
  using repo = await createRepository()
  // Git refuses to clone a submodule from a local path unless the file protocol is allowed.
  const submodule = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']
  await repo.git(...submodule, 'add', library.path, 'deps/library')
  await repo.commit({})
  const linked = await repo.addWorktree('linked')
  await repo.git('-C', linked, ...submodule, 'update', '--init')
  using t = createTestLibrary()
  const [main, other] = [await follow(t, repo.path), await follow(t, linked)]
  const author = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com']
  await repo.git('-C', `${linked}/deps/library`, ...author, 'commit', '--quiet', '--allow-empty', '-m', 'Change')
  await until(other.changes, 'index')
  // Each worktree has its own clone of the submodule, so a commit in the linked one's must leave
  // the main worktree's set empty.
  expect([...main.changes]).toEqual([])
  await repo.git('-C', `${repo.path}/deps/library`, ...author, 'commit', '--quiet', '--allow-empty', '-m', 'Change')
  await until(main.changes, 'index')
})

test('scratch worktrees, ignored files and a rewrite of the same configuration are not reported', async () => {
  using repo = await createRepository({ '.gitignore': 'build/\n*.log\n' })
  using t = createTestLibrary()
  const seen = await follow(t, repo.path)
  const scratch = `${repo.path}/.git/sync-tools-worktrees/s`
  // Makes one late change for each stream, a tag for the refs and a file for the paths. Once both
  // have arrived, earlier changes have had their chance to be reported.
  const settle = async (marker: string) => {
    await repo.git('tag', marker)
    writeFiles(repo.path, { [marker]: '' })
    await until(seen.refs, `refs/tags/${marker}`)
    await until(seen.paths, marker)
  }

  await repo.git('worktree', 'add', '--detach', scratch)
  await repo.git('config', 'core.autocrlf', 'false')
  writeFiles(repo.path, { 'build/out/a.js': '', 'debug.log': '' })
  await settle('one')
  await repo.git('worktree', 'remove', scratch)
  await settle('two')
  expect([...seen.changes]).toEqual(['tags'])
  // The pattern `build/` matches only folders, and an event for `build` doesn't say that it is
  // one, so this name may come through. `build/out/a.js` and `debug.log` may not.
  expect([...seen.paths].filter((path) => path !== 'build')).toEqual(['one', 'two'])

  writeFiles(repo.path, { '.gitignore': '' })
  await until(seen.changes, 'ignores')
  // Writes again on each try, because a write made while `build` is still excluded is never
  // reported by name.
  await vi.waitFor(() => {
    writeFiles(repo.path, { 'build/out/a.js': 'now it counts' })
    expect(seen.paths).toContain('build/out/a.js')
  })
})

test.runIf(process.platform === 'linux')('events lost while the host stood still lead to a rescan', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const seen = await follow(t, repo.path)
  process.kill(t.watchHost.hostPid!, 'SIGSTOP')
  // The stopped host can't empty its queue. Going round 100 names keeps neighbouring events
  // different, as Linux merges an event with an identical one right before it.
  for (let n = 0; n < 30_000; n++) writeFileSync(`${repo.path}/${n % 100}.txt`, 'x')
  writeFiles(repo.path, { 'unseen/folder/a.txt': '' })
  await repo.git('branch', 'unseen')
  process.kill(t.watchHost.hostPid!, 'SIGCONT')

  await vi.waitFor(() => expect(seen.rescans).toBeGreaterThan(0))
  await until(seen.changes, 'heads')
  // The folder was made while events were being lost, so this file is named only if the rescan
  // also led to the folder being watched.
  writeFiles(repo.path, { 'unseen/folder/b.txt': '' })
  await until(seen.paths, 'unseen/folder/b.txt')
})

test('when the host is killed, polling takes over', async () => {
  using repo = await createRepository()
  // Five minutes keep a new host away for the whole test, so that polling stays in charge.
  using t = createTestLibrary({ restartDelayMs: 300_000 })
  const linked = await repo.addWorktree('topic')
  const seen = await follow(t, linked)
  const modes: string[] = []
  t.library.watchService.onDidChangeWatchMode(({ mode }) => modes.push(mode))
  process.kill(t.watchHost.hostPid!, 'SIGKILL')
  // No tag was made: the takeover reports it because anything may have changed unseen.
  await until(seen.changes, 'tags')
  await vi.waitFor(() => expect(t.commands.filter((command) => command.startsWith('status')).length).toBeGreaterThan(1))
  expect(modes).toEqual(['polling'])

  seen.forget()
  writeFiles(linked, { 'deep/new.txt': 'x' })
  await vi.waitFor(() => expect(seen.rescans).toBeGreaterThan(0))
  await repo.git('branch', 'x/a/b')
  await until(seen.changes, 'heads')
  await repo.git('-C', linked, 'add', '.')
  await until(seen.changes, 'index')
  // Polling tells the kinds apart. This holds only because `forget` removed the `tags` of the
  // takeover.
  expect(seen.changes).not.toContain('tags')
})

test('while a repository with ref tables is polled, a switch after one of ours is reported', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ restartDelayMs: 300_000 })
  const linked = await repo.addWorktree('topic')
  const table = '.git/worktrees/topic/reftable/tables.list'
  writeFiles(repo.path, { '.git/reftable/tables.list': '', [table]: '' })
  const seen = await follow(t, linked)
  process.kill(t.watchHost.hostPid!, 'SIGKILL')
  await until(seen.changes, 'tags')
  await t.git.run({ cwd: linked, notify: 'infer' }, 'switch', '--detach')
  seen.forget()
  // The tag's arrival shows that polling has gone on since our own switch, so that a `head` seen
  // after the next `forget` comes from the table.
  await repo.git('tag', 'marker')
  await until(seen.changes, 'tags')
  seen.forget()
  writeFiles(repo.path, { [table]: 'The HEAD of such a worktree lies here' })
  await vi.waitFor(() => expect([...seen.changes]).toContain('head'))
})

test('a host that was killed is replaced', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ restartDelayMs: 1 })
  const seen = await follow(t, repo.path)
  const modes: string[] = []
  t.library.watchService.onDidChangeWatchMode(({ mode }) => modes.push(mode))
  process.kill(t.watchHost.hostPid!, 'SIGKILL')
  // The file is written only after `events`, so its name must come from the new host.
  await vi.waitFor(() => expect(modes).toEqual(['polling', 'events']))
  writeFiles(repo.path, { 'after.txt': '' })
  await until(seen.paths, 'after.txt')
})
