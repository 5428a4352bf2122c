/*
 * Runs the facade's functions against repositories made in temporary folders, and its parsers
 * against literal input. The library comes from a test kit that records the commands and log
 * lines, so a test can also check how often git was asked. Slow remotes, silent ones and an index
 * that can't be written are brought about by git's own settings and by a shell limit, not by
 * mocks. Folders and kits are held with `using`, so they are disposed of when a test ends, also
 * after a failed expectation.
 */
import { spawn } from 'node:child_process'
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { workInReplica } from '../checkout/replica.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { readCurrentHead, readTrackingConfiguration } from './current-head.ts'
import { getDefaultBranch } from './default-branch.ts'
import { findPullRequestOfCommit, groupCommitsByPullRequest } from './pull-request-groups.ts'
import { parseRefDecorations, toStatusRecord } from './records.ts'
import { createGitExecPort } from './run-git.ts'
import { switchBranch } from './switch-branch.ts'
import { createConflictFilePort, createSyncGitPort } from './sync-ports.ts'

test('the default branch is the remote’s, else a local one, and a silent remote delays nobody', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  // Both limits are far longer than the test should take, so only a limit that a call shortens can
  // run out.
  const read = (options = {}) =>
    getDefaultBranch(kit.library, kit.library.forRepo(repository.path), kit.logger, {
      scopeTimeoutMs: 60_000,
      remoteTimeoutMs: 60_000,
      ...options,
    })
  expect(await read()).toBe('main')

  // The remote's HEAD has to name another branch than the local fallback, or the answers below
  // could not be told apart.
  await repository.git('branch', 'trunk')
  await repository.git('-C', await repository.addRemote(), 'symbolic-ref', 'HEAD', 'refs/heads/trunk')
  // The remote now answers after a second, well past the 10 ms that the next reads grant it.
  await repository.git('config', 'remote.origin.uploadpack', 'sleep 1; git-upload-pack')
  expect(await read({ remoteTimeoutMs: 10 })).toBe('main')
  // The first read gave up waiting, but its question to the remote went on. Once that is answered,
  // a read with the same short limit gets `trunk`.
  await expect.poll(() => read({ remoteTimeoutMs: 10 })).toBe('trunk')
  // However many times the poll has read, they shared one question to the remote.
  expect(kit.commands.filter((line) => line.includes('ls-remote'))).toHaveLength(1)
  expect(await read({ preserveRemote: true })).toBe('origin/trunk')

  await repository.git('remote', 'add', 'silent', 'ssh://host/repo')
  // Git appends the host and its command to this setting and hands it to a shell, where `#` turns
  // them into a comment. What runs is a plain sleep of 20 seconds.
  await repository.git('config', 'core.sshCommand', 'sleep 20 #')
  // The remote's own limit is still 60 seconds here, so it is the limit of the whole call that
  // ends it, with an error and not with a local branch.
  await expect(read({ remote: 'silent', scopeTimeoutMs: 100 })).rejects.toThrow('took too long')
  expect(kit.lines.map(({ message }) => message)).toContain('getDefaultBranch aborted by internal ceiling')
})

test('the ports of branch sync resolve a conflict, and never leave the worktree', async () => {
  using kit = createTestLibrary()
  using outside = temporaryFolder({ secret: 'secret' })
  using repository = await createRepository({ a: 'base\n' })
  await repository.addRemote()
  await repository.addBranch('topic', { a: 'topic\n' })
  symlinkSync(join(outside.path, 'secret'), join(repository.path, 'link'))
  // Both sides have now changed `a` from `base`, which makes the conflict. As the remote was added
  // before this commit, `main` is also one ahead of `origin/main`.
  const tip = await repository.commit({ a: 'main\n' })
  const repo = kit.library.forRepo(repository.path)
  const files = createConflictFilePort(repository.path, createGitExecPort(kit.library, repository.path), kit.library)

  await expect(files.exec(['merge', 'topic'])).rejects.toMatchObject({
    verb: 'merge',
    exitCode: 1,
    stdout: expect.stringContaining('CONFLICT'),
  })
  // Stage 1 is the common ancestor, 2 is `main` and 3 is `topic`. That all three are there is what
  // makes it both-modified.
  expect(await files.unmergedEntries()).toEqual([
    { path: 'a', reason: 'both-modified', stages: { stage1: '100644', stage2: '100644', stage3: '100644' } },
  ])
  // Staged as `1` and then overwritten with `2`, the file differs from HEAD in the index and from
  // the index on disk, so it must be listed on both sides.
  writeFileSync(join(repository.path, 'new'), '1')
  await files.stageFiles(['new'])
  await files.writeFile('new', '2')
  expect(toStatusRecord((await repo.status.getStatus())!, null, { files: [], folders: [] }, 'merge')).toMatchObject({
    staged: [{ path: 'new', status: 'added' }],
    unstaged: [{ path: 'new', status: 'modified' }],
    conflicted: [{ path: 'a', kind: 'both-modified' }],
    upstream: 'origin/main',
    ahead: 1,
  })
  await files.checkoutFile('a', 'theirs')
  expect(await files.readFile('a')).toBe('topic\n')

  await expect(files.readFile('../x')).rejects.toThrow('Path escapes repository root: ../x')
  // By its name `link` lies inside the repository, so a check of the path alone would let it pass.
  // What counts is where it leads.
  await expect(files.readFile('link')).rejects.toThrow('link links outside this worktree')
  await expect(files.writeFile('link', '')).rejects.toThrow('link links outside this worktree')
  // A write that followed the link would have left this file empty.
  expect(readFileSync(join(outside.path, 'secret'), 'utf8')).toBe('secret')

  const sync = createSyncGitPort(kit.library, repository.path)
  await sync.updateRef('refs/undo/1', tip, { mustNotExist: true })
  // The same value is written again, and still refused: the condition is that the ref is absent,
  // not that it would stay the same.
  await expect(sync.updateRef('refs/undo/1', tip, { mustNotExist: true })).rejects.toThrow('changed unexpectedly')
  expect([await readCurrentHead(repo, { sha: true }), await readTrackingConfiguration(repo)]).toEqual([
    { branch: 'main', sha: tip, rebasing: false },
    { remote: 'origin', branch: 'main' },
  ])
})

// Decorations arrive whole or split at spaces, and must read the same. In the second row a branch
// and a tag are both called `v1`, and a single entry is left, the tag.
test.each([
  [['HEAD -> main, origin/main, tag: v1'], 'main origin/main v1:tag'],
  [['HEAD', '->', 'v1,', 'tag:', 'v1'], 'v1:tag'],
  [['main,', 'origin/main'], 'main origin/main'],
  [[], ''],
])('the decorations %j', (tokens, expected) => {
  expect(
    parseRefDecorations(tokens)
      .refTypes.map(({ name, type }) => (type === 'tag' ? `${name}:tag` : name))
      .join(' '),
  ).toBe(expected)
})

test.each([
  ['Merge pull request #1 from a/b\n\nAdd it', 1],
  ['Merged PR 2: Add it', 2],
  ['Merged in b (pull request #3)\n\nAdd it', 3],
  ['Add it (#4)', 4],
  ["Merge branch 'b' into 'main'\n\nAdd it\n\nSee merge request a/b!5", 5],
])('%j names its pull request', (message, number) => {
  // The title must be `Add it` wherever it stands: in the first line for the second and fourth
  // rows, in the body for the others.
  expect(findPullRequestOfCommit(message.split('\n')[0]!, message)).toEqual({ number, title: 'Add it' })
})

test('commits of one pull request form one group, with a range only when they are adjacent', () => {
  // Newest first: the parent of `c0` is `c1`, and so on. All five change `z`, and only `c3` also
  // gives it an old path.
  const commits = ['A (#1)', 'Plain', 'B (#1)', 'C (#2)', 'D (#2)'].map((summary, at) => {
    const files = [{ path: 'z', ...(at === 3 && { oldPath: 'y' }) }, { path: `f${at}` }]
    return { sha: `c${at}`, parents: [`c${at + 1}`], summary, message: summary, author: 'Ada', date: at, files }
  })
  // `Plain` lies between the two commits of #1, so they share a group but have no range. For #2
  // the range starts at `c5`, the parent of its oldest commit `c4`, so that `c4` is within it. `z`
  // is listed once and keeps the old path that one of the two commits knew.
  expect(groupCommitsByPullRequest(commits)).toMatchObject([
    { pullRequest: 1, title: 'A', range: null },
    { pullRequest: null, title: 'Plain' },
    {
      pullRequest: 2,
      range: { from: 'c5', to: 'c3' },
      files: [{ path: 'f3' }, { path: 'f4' }, { path: 'z', oldPath: 'y' }],
    },
  ])
})

test.skipIf(process.platform === 'win32')(
  'where the index can’t be written, a switch and a rebase change no file',
  async () => {
    // The limit is 8 blocks, at most 8192 bytes where a block is 1024. With the signal ignored,
    // which `exec` passes on, a write beyond it fails with an error that git can report, instead
    // of killing git.
    const withLittleRoom = `trap '' XFSZ; ulimit -f 8; exec "$0" "$@"`
    using kit = createTestLibrary({
      spawn: (command, args, options) => spawn('sh', ['-c', withLittleRoom, command, ...args], options),
    })
    // 99 names of 99 characters take 9801 bytes in the index, more than the limit allows, while
    // the other files stay tiny.
    const names = Array.from({ length: 99 }, (_, n) => `${n}`.padEnd(99, '-'))
    using repository = await createRepository({ ...Object.fromEntries(names.map((name) => [name, ''])), a: 'old' })
    await repository.addBranch('topic', { a: 'theirs', new: 'theirs' })
    const { library } = kit
    const repo = library.forRepo(repository.path)
    await expect(switchBranch(library, repo, 'topic')).rejects.toThrow('index')
    // `topic` changes `a` and adds `new`, so a switch that had begun on the files would show here.
    expect(await repository.git('status', '--porcelain')).toBe('')

    await repository.commit({ a: 'ours' })
    // An uncommitted edit on top of `ours`, which the failed rebase has to leave as it is.
    writeFiles(repository.path, { a: 'old' })
    const rebase = workInReplica(library, repo, undefined, (there) => there.operations.rebase('topic'))
    await expect(rebase).rejects.toThrow('index')
    expect(await repository.git('status', '--porcelain')).toBe(' M a')
  },
)
