/*
 * Runs the configuration functions against real repositories in temporary folders. Changes made
 * through `repo.git` or by writing files stand for those that come from outside the library, and
 * the next read has to notice them. Where the cost matters, the tests count the recorded commands,
 * so an answer that is right but starts git too often fails as well.
 */
import { existsSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import type { GitBranchMetadata } from '../records/branch.ts'

/** Stands still, however busy the machine is. */
function stopClock(): Disposable {
  // Only `Date` is faked: timers and promises run on, so real git processes can still be awaited.
  // Starting a minute ahead makes whatever was stamped by the real clock look at least that old.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  return { [Symbol.dispose]: () => void vi.useRealTimers() }
}

test('old keys move into the qm config file once, also when a write comes first', async () => {
  using repo = await createRepository()
  // Disposal runs in reverse order, so the library goes before the repository it works on.
  using t = createTestLibrary()
  const linked = await repo.addWorktree('v1.2')
  await repo.git('config', 'branch.v1.2.qm-merge-base', 'main')
  // This write comes before any read of the old key, and goes through the linked worktree, while
  // the file belongs to the shared git directory.
  await t.provider.config.setQmConfig(linked, 'qm.applied.untrackedCache', 'unset')

  // The moved key stands first, so it was stored before the new one. Git lists variable names in
  // lower case; the dot in the branch name must not split the key in the wrong place.
  expect(await repo.git('config', '-f', '.git/qm/config', '--list')).toBe(
    'branch.v1.2.qm-merge-base=main\nqm.applied.untrackedcache=unset',
  )
  expect(await repo.git('config', '--local', '--list')).not.toContain('qm-')
  expect(await t.provider.config.getQmConfig(repo.path, 'qm.applied.untrackedCache')).toBe('unset')
  expect(await t.provider.config.renameQmConfigBranchSection(repo.path, 'v1.2', 'v2')).toBe(true)
  expect(await t.provider.config.getQmConfig(linked, 'branch.v2.qm-merge-base')).toBe('main')
})

test('equal writes are one, different ones keep their order, and none is lost', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const { config } = t.library.forRepo(repo.path)
  // Ten writes to one file start at once. With `throwOnError`, one that fails rejects here instead
  // of passing silently.
  const others = Array.from({ length: 10 }, (_, n) => config.setQmConfig(`qm.key${n}`, 'x', { throwOnError: true }))
  await Promise.all([...others, ...['a', 'a', 'b'].map((value) => config.setQmConfig('qm.defaultRemote', value))])
  // The last argument of each command is the value written. Three calls leave two commands: the
  // two equal ones share a write, and `b` follows as its own, so it is the value that stays.
  expect(t.commands.filter((command) => command.includes('qm.defaultRemote')).map((command) => command.at(-1))).toEqual(
    ['a', 'b'],
  )
  expect((await config.getQmConfigRegex(String.raw`^qm\.key`)).size).toBe(10)
  expect(await config.getQmConfigStrict('qm.defaultRemote')).toBe('b')
})

test('a lock that a power cut left silences nothing, and a live one is waited for', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const { config } = t.library.forRepo(repo.path)
  // Creates the `qm` folder, without which the lock below could not be written, and the branch
  // section that is renamed at the end.
  await config.setQmConfig('branch.a.qm-merge-target-user', 'main')
  const lock = join(repo.path, '.git/qm/config.lock')
  for (const [key, hours] of [
    ['left', -1],
    ['left-by-a-clock-that-was-ahead', 24 * 365],
  ] as const) {
    writeFileSync(lock, '')
    // An offset of -1 dates the lock an hour back; 24 * 365 dates it a year ahead. Neither may be
    // taken for a lock that is still held.
    const at = new Date(Date.now() + hours * 3_600_000)
    utimesSync(lock, at, at)
    await config.setQmConfig(`qm.${key}`, 'stored')
    expect(await config.getQmConfigStrict(`qm.${key}`)).toBe('stored')
  }
  // This lock keeps its fresh time, so it counts as held by a running process.
  writeFileSync(lock, '')
  // Not awaited yet: the lock goes away 200 ms later, and awaiting here would keep the timer that
  // removes it from being set.
  const renamed = t.provider.config.renameQmConfigBranchSection(repo.path, 'a', 'b')
  setTimeout(() => rmSync(lock), 200)
  expect([await renamed, await config.getQmConfig('branch.b.qm-merge-target-user')]).toEqual([true, 'main'])
})

test('a changed merge target is announced once, whoever wrote it, and metadata is patched in place', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const { config } = t.library.forRepo(repo.path)
  const announced: unknown[] = []
  t.library.onDidChangeMergeTargets(({ refs }) => announced.push(refs && [...refs]))

  await config.setQmConfig('branch.a.qm-merge-target-user', 'main')
  // The skipped invalidation is why `quiet` must not turn up among the announced branches.
  await config.setQmConfig('branch.quiet.qm-merge-base', 'main', { skipInvalidation: ['baseBranchName'] })
  const metadata: GitBranchMetadata = {}
  // Puts an object into the cache that the test still holds, so a patch in place shows in
  // `metadata` itself.
  await t.cache.getBranchMetadataMap(repo.path, () => new Map([['a', metadata]]))
  await repo.git('config', '-f', '.git/qm/config', 'branch.b.qm-merge-base', 'main')
  await repo.git('config', '-f', '.git/qm/config', 'branch.a.qm-disposition', 'starred')

  // By the time this read is answered, both outside writes must have been noticed.
  expect(await config.getQmConfig('branch.b.qm-merge-base')).toBe('main')
  // The first write announced `a`, the outside one `b`. The disposition is no merge target, so it
  // announces nothing and only reaches the cached metadata.
  expect([announced, metadata]).toEqual([[['a'], ['b']], { disposition: 'starred' }])
})

test('a qm config file that cannot be had fails only those who ask for that', async () => {
  using repo = await createRepository()
  using folder = temporaryFolder()
  using t = createTestLibrary()
  const { config } = t.provider
  // The section header is never closed, so git refuses the file. The plain read answers as if the
  // key were unset; the strict one rejects.
  writeFiles(repo.path, { '.git/qm/config': '[broken' })
  expect(await config.getQmConfig(repo.path, 'qm.a')).toBeUndefined()
  await expect(config.getQmConfigStrict(repo.path, 'qm.a')).rejects.toThrow('Unable to read Quillmere config')
  await config.setQmConfig(folder.path, 'qm.a', 'b')
  await expect(config.setQmConfig(folder.path, 'qm.a', 'b', { throwOnError: true })).rejects.toThrow('Unable to locate')
  // The write that failed quietly must not have left a git directory in a folder that is no
  // repository.
  expect(existsSync(`${folder.path}/.git`)).toBe(false)
})

test('the current user follows the mail map and later changes', async () => {
  using repo = await createRepository({ '.mailmap': 'Countess <countess@example.com> <ada@example.com>\n' })
  using t = createTestLibrary()
  const { config } = t.library.forRepo(repo.path)
  expect(await config.getCurrentUser()).toEqual({ name: 'Countess', email: 'countess@example.com' })
  await repo.git('config', 'user.email', 'other@example.com')
  // The mail map has no entry for the new address, so the configured name comes through again.
  expect(await config.getCurrentUser()).toEqual({ name: 'Ada Lovelace', email: 'other@example.com' })
})

test('signing settings are written, announced and read back', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const { config } = t.library.forRepo(repo.path)
  expect(await config.getSigningConfig()).toEqual({ enabled: false, format: 'gpg' })
  // `--global` is a value that looks like an option: it has to be stored as the file name.
  await config.setSigningConfig({ enabled: true, format: 'ssh', allowedSignersFile: '--global' })
  expect(await config.getSigningConfig()).toEqual({ enabled: true, format: 'ssh', allowedSignersFile: '--global' })
  // Three settings are written, but listeners hear of one change.
  expect(t.changes).toMatchObject([{ scopes: ['config'] }])
})

test('a worktree with configuration of its own has its own ignore settings', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const linked = await repo.addWorktree('linked')
  // Git reads `config.worktree` only once this extension is on. In that file `ignorecase` has no
  // value, which reads as `true`.
  await repo.git('config', 'extensions.worktreeConfig', 'true')
  writeFiles(repo.path, { '.git/worktrees/linked/config.worktree': '[core]\nignorecase\nexcludesFile = mine\n' })
  expect(await t.provider.config.getIgnoreConfig(linked)).toEqual({ excludesFile: 'mine', ignoreCase: 'true' })
  expect((await t.provider.config.getIgnoreConfig(repo.path)).excludesFile).toBeUndefined()
})

test('one listing answers for all patterns and worktrees, until the configuration changes', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  using _clock = stopClock()
  const linked = await repo.addWorktree('linked')
  const { config } = t.provider
  for (const value of ['1', '2']) {
    await repo.git('config', 'core.excludesFile', value)
    // `--add` keeps the earlier value while the line above replaces its own: in the second round
    // `fetch` holds 1 and 2, but `excludesFile` only 2.
    await repo.git('config', '--add', 'remote.Origin.fetch', value)
    t.commands.length = 0
    expect((await config.getIgnoreConfig(linked)).excludesFile).toBe(value)
    expect(
      (await config.getConfigRegexAll(repo.path, String.raw`^remote\..+\.fetch$`)).get('remote.Origin.fetch'),
    ).toEqual(['1', '2'].slice(0, Number(value)))
    // Two questions, asked through different worktrees, share one listing; the change at the start
    // of each round makes a new one necessary.
    expect(t.commands.filter((command) => command.includes('config'))).toHaveLength(1)
  }
})

test('a change of a file that the configuration includes is seen within half a minute', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  // Git resolves a relative include from the folder of the including file, so this is
  // `.git/shared`.
  await repo.git('config', 'include.path', 'shared')
  const { branches, config } = t.provider
  const read = async () => [
    await config.getConfig(repo.path, 'remote.pushDefault'),
    (await config.getConfigRegexAll(repo.path, '^remote')).get('remote.pushdefault')?.[0],
    /(?<=^remote\.pushdefault\n)\w+/m.exec((await branches.getAheadOfBaseConfigListing(repo.path)) ?? '')?.[0],
  ]
  using _clock = stopClock()
  for (const remote of ['origin', 'fork']) {
    writeFiles(repo.path, { '.git/shared': `[remote]\n\tpushDefault = ${remote}\n` })
    // Moves the faked date alone, without waiting. In the second round the listing with `origin`
    // is then half a minute old and must give way to `fork`.
    vi.advanceTimersByTime(30_000)
    expect(await read()).toEqual([remote, remote, remote])
  }
})

// `starts` is the number of config processes a read may take: none where the text is plain enough
// to parse in place, one where git has to read it. In the first case the field is lowercased and
// `y` replaces `origin/x`, while `c` adds no key.
test.each([
  {
    name: 'as git writes it',
    text: '[branch "a.B"]\n\tqm-Merge-base = origin/x\n\tqm-merge-base = y\n[branch "c"]\n',
    starts: 0,
  },
  { name: 'with quotes', text: '[branch "a"]\n\tqm-merge-base = "b#1"\n', starts: 1 },
  { name: 'with a comment', text: '[branch "a"]\n\tqm-merge-base = b #1\n', starts: 1 },
  { name: 'with a key of no branch', text: '[branch "a"]\n\tqm-merge-base = b\n[qm]\n\tc = d\n', starts: 1 },
  { name: 'with a value over two lines', text: '[branch "a"]\n\tqm-merge-base = b\\\nc\n', starts: 1 },
  { name: 'with Windows line ends', text: '[branch "a"]\r\n\tqm-merge-base = b\r\n', starts: 1 },
])('a qm config file $name holds what git reads in it', async ({ text, starts }) => {
  using repo = await createRepository()
  using t = createTestLibrary()
  writeFiles(repo.path, { '.git/qm/config': text })
  const { values } = await t.provider.config.getQmConfigMap(repo.path)
  expect(t.commands.filter((command) => command.includes('config'))).toHaveLength(starts)
  const listed = await repo.git('config', '-f', '.git/qm/config', '--list')
  // A repeated key is listed twice, and the map keeps the later value, just as git lets the last
  // one count.
  expect(values).toEqual(new Map(listed.split('\n').map((line) => line.split('=') as [string, string])))
})
