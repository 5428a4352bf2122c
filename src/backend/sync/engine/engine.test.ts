/*
 * Drives the sync engine against repositories that git really writes, and checks the outcome
 * mostly with plain git commands. The first few tests need no repository: they cover conflict
 * markers, the risk of an apply and error texts. The others bring refs, index and working tree
 * into a certain state, hand the engine a port bound to that repository, and compare what git
 * reports afterwards. Most undo tests share one composed history and the manifest that describes
 * it, so the order in which their helper commits, captures and resets decides what they can
 * expect.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import { applyUndoManifest } from './apply-undo-manifest.ts'
import { parseConflictRegions } from './conflict-regions.ts'
import type { ConflictAnswer, ConflictHandler } from './conflict-rounds.ts'
import { moveCheckout, updateRefGuarded } from './git-port.ts'
import { createIsolation } from './isolation.ts'
import { detectLandedPrefix } from './landed-prefix.ts'
import { detectSync } from './previews.ts'
import { removeSyncWorktree } from './scratch-worktree.ts'
import { SyncError, toActionableSyncError } from './sync-error.ts'
import { syncBranch, type SyncBranchOptions } from './sync-branch.ts'
import { describeApplyRisk } from './sync-state.ts'
import { createUndoId, UndoManifestStore, type UndoManifest } from './undo-manifests.ts'
import { captureWorkspace } from './workspace-capture.ts'

/**
 * The port and `sha` work on the same folder, so a test can change something with git and see at
 * once how the engine takes it. Both the library and the repository are disposed when the calling
 * test finishes, also when it fails, so callers clean up nothing themselves.
 */
async function openRepository(files = { a: '1\n' }) {
  const kit = createTestLibrary()
  const repository = await createRepository(files)
  onTestFinished(() => {
    kit[Symbol.dispose]()
    repository[Symbol.dispose]()
  })
  const port = createSyncGitPort(kit.library, repository.path)
  return { repository, port, sha: (revision: string) => repository.git('rev-parse', revision) }
}

test.each([
  {
    name: 'three sections give the two sides',
    lines: ['x', '<<<<<<< a', 'ours', '||||||| base', 'old', '=======', 'theirs', '>>>>>>> b'],
    expected: [{ startLine: 2, ours: ['ours'], theirs: ['theirs'] }],
  },
  {
    name: 'a block without a separator is skipped, and the next one is found',
    lines: ['<<<<<<< a', 'lost', '<<<<<<< a', '=======', 'theirs', '>>>>>>> b'],
    expected: [{ startLine: 3, ours: [], theirs: ['theirs'] }],
  },
  { name: 'a block that never closes ends the search', lines: ['<<<<<<< a', '=======', 'theirs'], expected: [] },
])('$name', ({ lines, expected }) => {
  expect(parseConflictRegions(lines)).toEqual(expected)
})

test('the risk of an apply is the worst that it would do', () => {
  // The second state has a conflict, dropped commits and a merge commit at once, and dropped
  // commits win. The third shows that a merge commit outranks the absence of conflicts.
  const risks = [
    {},
    { conflictedFiles: 1, droppedCommits: 2, mergeCommits: 1 },
    { conflictedFiles: 0, mergeCommits: 1 },
  ]
  // No count of conflicted files means 'unknown', while a count of 0 means 'clean'. The two must
  // not be treated alike, as they would be by a plain truthiness check.
  expect(
    [...risks, { conflictedFiles: 0 }, { conflictedFiles: 2 }].map((state) => describeApplyRisk(state).reason),
  ).toEqual(['unknown', 'dropped-commits', 'merge-commits', 'clean', 'ai-resolved'])
})

// The wording of git's own error, carried as the cause, decides the message. A text about an entry
// that is not up to date becomes a hint at uncommitted changes; another text is passed on as it
// stands, so that its real reason isn't hidden behind a wrong guess.
test.each([
  { cause: "error: Entry 'a' not uptodate. Cannot merge.", told: "'topic' has uncommitted changes in its worktree." },
  { cause: 'fatal: unable to read tree', told: 'fatal: unable to read tree' },
])('a worktree that could not follow because of "$cause" is told as that', ({ cause, told }) => {
  const failure = new SyncError('CHECKOUT_REFRESH_BLOCKED', 'It could not follow.', new Error(cause))
  expect(toActionableSyncError(failure, 'topic', 'sync_apply').message).toContain(told)
})

test('a backup holds untracked files of any name, and leaves index and working tree alone', async () => {
  const { repository, port } = await openRepository()
  // With these two settings `git add` refuses a file whose line ends would not survive the round
  // trip. The file with `\r\n` below is such a file, so a capture that obeyed the settings would
  // fail on it.
  for (const setting of ['autocrlf=input', 'safecrlf=true'])
    await repository.git('config', ...`core.${setting}`.split('='))
  await repository.commit({ 'folder/inside': '', 'linked/b': '', file: '' })
  // Three paths change their kind after the commit: `folder` turns from a folder into a file,
  // `linked` from a folder into a symlink, and `file` from a file into an empty folder. The old
  // and the new path can't exist side by side, in the working tree or in a git tree, so the
  // capture has to drop one to hold the other.
  for (const name of ['folder', 'linked', 'file']) rmSync(join(repository.path, name), { recursive: true })
  mkdirSync(join(repository.path, 'file'))
  symlinkSync('.', join(repository.path, 'linked'))
  writeFiles(repository.path, { a: '2\n', 'é *.txt': 'new\r\n', '.git/info/exclude': 'ignored', ignored: '' })
  writeFiles(repository.path, { folder: 'a file by now\n' })
  // The byte E9 alone is no valid UTF-8. The path has to be passed as a buffer, because node would
  // encode a string as UTF-8 and make a different name.
  writeFileSync(Buffer.from(`${repository.path}/caf\xe9`, 'latin1'), 'Latin\n')
  const before = await repository.git('status', '--porcelain')
  const { workdirBackupSha = '', workdirClean, headBranch } = await captureWorkspace(port)
  expect([workdirClean, headBranch, await repository.git('status', '--porcelain')]).toEqual([false, 'main', before])
  // With `core.quotePath` off, git prints the bytes of a name unescaped, and decoding turns the
  // lone E9 into U+FFFD. `file` is listed because it is deleted, an empty folder being nothing
  // that git can store. `ignored` has to be absent.
  expect(await repository.git('-c', 'core.quotePath=false', 'diff', '--name-only', 'HEAD', workdirBackupSha)).toBe(
    'a\ncaf\uFFFD\nfile\nfolder\nfolder/inside\nlinked\nlinked/b\né *.txt',
  )
  // The backup is a commit known by its sha alone; it must not show up among the person's own
  // stashes.
  expect(await repository.git('stash', 'list')).toBe('')
})

/**
 * With no refs to move, `moveCheckout` changes index and working tree while HEAD and `main` stay.
 * The tests below rely on that when they compare HEAD afterwards.
 */
const onMain = { reason: 'move', branch: 'main', refs: [] }

test.each([
  { name: 'a folder', base: 'place/file', next: 'place' },
  { name: 'a file', base: 'place', next: 'place/file' },
])('what is staged is not overwritten where the place of $name is taken', async ({ base, next }) => {
  const { repository, port, sha } = await openRepository()
  // `place` is a file in one commit and a folder in the other, so it has to be removed before the
  // second can be written. The hard reset then returns to `from`, where the move starts.
  const from = await repository.commit({ [base]: 'before\n' })
  rmSync(join(repository.path, 'place'), { recursive: true })
  const to = await repository.commit({ [next]: 'after\n' })
  await repository.git('reset', '--quiet', '--hard', from)
  // Staged work is tried in both shapes: once at the path that `from` has, and once at the path
  // that `to` brings. Either one would be lost in the move, so both have to stop it with the file
  // untouched.
  for (const path of [base, next]) {
    rmSync(join(repository.path, 'place'), { recursive: true })
    writeFiles(repository.path, { [path]: 'mine\n' })
    await repository.git('add', '--all')
    await expect(moveCheckout(port, { ...onMain, from, to })).rejects.toThrow('would be overwritten')
    expect(readFileSync(join(repository.path, path), 'utf8')).toBe('mine\n')
  }
  // Without the staged work the very same move succeeds, which shows that the refusals came from
  // that work and not from the change between file and folder.
  await repository.git('reset', '--quiet', '--hard')
  await moveCheckout(port, { ...onMain, from, to })
  // The index now holds the tree of `to`, while HEAD still names `from`, as no ref was handed over
  // to be moved.
  expect([await repository.git('write-tree'), await sha('HEAD')]).toEqual([await sha(`${to}^{tree}`), from])
})

test('an isolated sync publishes to no ref that somebody uses, and removes no worktree but its own', async () => {
  const { repository, port, sha } = await openRepository()
  await repository.addBranch('topic', { t: '' })
  const other = await repository.addWorktree('other')
  await repository.git('symbolic-ref', 'refs/review/link', 'refs/heads/main')
  // Keys are targets to publish to, values a part of the refusal expected for each. For
  // `refs/heads/other` that part is the path of the worktree where the branch is checked out, so
  // the message has to say where it is in use.
  const targets = {
    HEAD: 'not a fully-qualified',
    'refs/heads/topic': 'by default',
    'refs/review/link': 'a symbolic ref',
    'refs/heads/other': other,
  }
  for (const [publishTo, reason] of Object.entries(targets))
    await expect(createIsolation({ publishTo })(port, 'topic')).rejects.toThrow(reason)
  // `join` resolves the dots, so the second path is the repository's own folder, although it is
  // written as if it lay under the scratch folder. Comparing the beginning of an unresolved path
  // would let it through.
  for (const path of [other, join(repository.path, '.git/sync-tools-worktrees/../../')])
    await expect(removeSyncWorktree(port, path)).rejects.toThrow('is not a scratch worktree')
  expect(existsSync(other)).toBe(true)

  // `await using` keeps the scratch worktree until the end of the test. The next line depends on
  // that: a second isolation of `topic` meets the first one and is turned away.
  await using context = await createIsolation({ publishTo: 'refs/review/topic' })(port, 'topic')
  await expect(createIsolation({})(port, 'topic')).rejects.toMatchObject({ code: 'WORKTREE_PATH_OCCUPIED' })
  // Here somebody else creates the target between the start of the isolation and its publishing.
  // `publish` has to notice and leave the ref at `main`, not replace it.
  await repository.git('update-ref', 'refs/review/topic', 'main')
  await expect(context.publish()).rejects.toMatchObject({ code: 'PUBLISH_TARGET_CHANGED' })
  expect(await sha('refs/review/topic')).toBe(await sha('main'))
  // A ref that must not exist can't be removed, so the two options contradict each other and are
  // refused together.
  const both = updateRefGuarded(port, 'refs/review/x', await sha('main'), { mustNotExist: true, remove: true })
  await expect(both).rejects.toThrow('with both remove and mustNotExist')
})

test('each stop of a rebase is handed on with its commit, and a false success ends it', async () => {
  const { repository, port, sha } = await openRepository()
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Both commits change the same line that `main` changes, so the rebase stops twice. The answer
  // to the first stop is 'main and One', which again differs from the 'one' that the second commit
  // started from, hence the second conflict.
  const commits = [await repository.commit({ a: 'one\n' }, 'One'), await repository.commit({ a: 'two\n' }, 'Two')]
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ a: 'main\n' })

  const stops: unknown[] = []
  const resolve = async ({
    git,
    currentCommit,
  }: Parameters<ConflictHandler['handleConflicts']>[0]): Promise<ConflictAnswer> => {
    stops.push(currentCommit)
    // The handler's `git` runs where the rebase takes place, which is the scratch worktree and not
    // `repository.path`. Asking git for the top folder is how the handler finds the file that it
    // has to write.
    const root = (await git.exec(['rev-parse', '--show-toplevel'])).trim()
    writeFileSync(join(root, 'a'), `main and ${currentCommit?.message}\n`)
    await git.exec(['add', 'a'])
    return { resolved: true, report: currentCommit?.message }
  }
  const options: Omit<SyncBranchOptions, 'handler'> = {
    operation: 'rebase',
    target: 'main',
    targetName: 'main',
    isolation: createIsolation({ publishTo: 'refs/review/topic' }),
    emit: () => {},
    squashMode: 'squash',
  }
  // This handler claims success without touching anything. The engine has to look at the index
  // itself: `a` is still unmerged there, so the sync ends as conflicted instead of committing
  // conflict markers.
  const lie = { handleConflicts: async () => ({ resolved: true }) as const }
  expect(await syncBranch(port, 'topic', { ...options, handler: lie })).toMatchObject({
    status: 'conflicted',
    unresolved: [{ path: 'a', reason: 'still-unmerged' }],
  })
  const result = await syncBranch(port, 'topic', { ...options, handler: { handleConflicts: resolve } })
  expect(result).toMatchObject({
    status: 'synced',
    conflictReports: ['One', 'Two'],
    newSha: await sha('refs/review/topic'),
  })
  // The handler is given the commits as they were on `topic`, in their order, and not the
  // rewritten ones.
  expect(stops).toEqual([
    { sha: commits[0], message: 'One' },
    { sha: commits[1], message: 'Two' },
  ])
  // `topic` keeps its old tip, because an isolated sync writes its result to the review ref alone.
  // The file there has the answer to the last stop.
  expect([await sha('topic'), await repository.git('show', 'refs/review/topic:a')]).toEqual([
    commits[1],
    'main and Two',
  ])
})

test('a prefix landed by its subjects only where that is enough, and never the whole branch', async () => {
  const { repository, port, sha } = await openRepository()
  const key = join(repository.path, '.git/key')
  // The empty passphrase lets git sign the commits below without asking for anything.
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  // Git then puts a line about the signature before each commit of a log.
  const settings = {
    'gpg.format': 'ssh',
    'user.signingkey': key,
    'commit.gpgsign': 'true',
    'log.showSignature': 'true',
  }
  for (const setting of Object.entries(settings)) await repository.git('config', ...setting)
  await repository.git('switch', '--quiet', '--create', 'topic')
  // The commits named 'Add b' on `topic` and `main` share their subject but not their content:
  // 'mine' against 'reworded'. Comparing content therefore finds nothing landed, and comparing
  // subjects finds one commit of two.
  const first = await repository.commit({ b: 'mine\n' }, 'Add b')
  await repository.commit({ c: '' }, 'Add c')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ b: 'reworded\n' }, 'Add b')
  expect(await detectLandedPrefix(port, 'topic', 'main', 'squash')).toBeNull()
  const prefix = { prefixTip: first, count: 1, total: 2, method: 'subject' }
  expect(await detectLandedPrefix(port, 'topic', 'main', 'squash+subject')).toEqual(prefix)
  // `topic~` is the commit `first`, the very prefix that the call before has found. Given as the
  // last argument, it turns the same question into null.
  expect(await detectLandedPrefix(port, 'topic', 'main', 'squash+subject', undefined, await sha('topic~'))).toBeNull()
})

/** Undoes what turned two commits and an uncommitted file on `main` into one commit, a new branch and a deleted one. */
async function openComposed(prepare = async (_repository: TestRepository) => {}) {
  const { repository, port, sha } = await openRepository()
  // Runs before the commits of the composition, so what it adds lies below both the old and the
  // new head, and an undo has no reason to change it.
  await prepare(repository)
  await repository.git('branch', 'gone')
  await repository.commit({ b: '1\n' })
  const previous = await sha('HEAD')
  // The capture has to come before the reset and the new commit, since it is to hold `draft` while
  // that file is still uncommitted on top of `previous`.
  writeFiles(repository.path, { draft: 'mine' })
  const { workdirBackupSha } = await captureWorkspace(port)
  // A soft reset moves `main` back by one commit and leaves index and files alone. The commit that
  // follows so takes in `b` again, and `draft` with it, which makes `draft` a tracked file until
  // the undo.
  await repository.git('reset', '--quiet', '--soft', 'HEAD~')
  const composed = await repository.commit({}, 'All in one')
  await repository.git('branch', 'stacked')
  // The sha has to be read before the branch is deleted, as the name leads nowhere afterwards.
  const gone = await sha('gone')
  await repository.git('branch', '-D', 'gone')
  // An undo reads this backwards: it deletes what is listed as created, recreates what is listed
  // as deleted, and returns moved refs from `newSha` to `previousSha`. The shas of the present
  // state let it see whether somebody has worked on a ref since.
  const manifest: UndoManifest = {
    version: 1,
    id: createUndoId(),
    createdAt: new Date().toISOString(),
    description: 'Composition',
    previousHead: { sha: previous, branch: 'main' },
    workdirClean: false,
    workdirBackupSha,
    createdRefs: [{ kind: 'branch', name: 'stacked', sha: composed }],
    deletedRefs: [{ kind: 'branch', name: 'gone', sha: gone }],
    movedRefs: [{ kind: 'branch', name: 'main', previousSha: previous, newSha: composed }],
  }
  const store = new UndoManifestStore(port)
  await store.save(manifest)
  const { id: manifestId } = manifest
  return {
    repository,
    sha,
    store,
    previous,
    manifestId,
    undo: (force = false) => applyUndoManifest({ git: port, manifestId, force }),
  }
}

test('an undo brings back refs, head and uncommitted files, also after git collected what nothing names', async () => {
  const { repository, sha, store, previous, manifestId, undo } = await openComposed()
  // After the composition no branch leads to `previous` or to the backup. With the reflogs expired
  // and the collection run at once, they survive only if saving the manifest has put refs on them.
  await repository.git('reflog', 'expire', '--expire=now', '--all')
  await repository.git('gc', '--quiet', '--prune=now')
  expect(await store.list()).toEqual([manifestId])
  expect(await undo()).toMatchObject({
    deletedRefs: [{ name: 'stacked' }],
    recreatedRefs: [{ name: 'gone' }],
    restoredRefs: [{ name: 'main', sha: previous }],
    restoredHead: true,
    restoredWorkdir: true,
    warnings: [],
  })
  // `draft` is untracked again, as it was before the composition, although the composed commit had
  // it.
  expect([await sha('main'), await repository.git('status', '--porcelain')]).toEqual([previous, '?? draft'])
  expect(await repository.git('branch', '--format=%(refname:short)')).toBe('gone\nmain')
  // A finished undo uses up its manifest together with the refs that held its commits, so a second
  // call finds nothing to undo.
  expect(await repository.git('for-each-ref', 'refs/undo', 'refs/orvane')).toBe('')
  await expect(undo()).rejects.toThrow(`No undo manifest found for ID '${manifestId}'.`)
})

test('an undo spares a file that was put on the ignore list since', async () => {
  const { repository, undo } = await openComposed()
  // `--cached` takes `draft` out of the index and leaves the file on disk. Once it is on the
  // ignore list and edited, no commit or status shows its new text, so overwriting it would lose
  // it for good.
  await repository.git('rm', '--quiet', '--cached', 'draft')
  await repository.git('commit', '--quiet', '--message', 'Keep the draft private')
  writeFiles(repository.path, { '.git/info/exclude': 'draft', draft: 'mine, and more' })
  // Forced, because the extra commit has moved `main` past the composed one. Even then the file is
  // spared: the undo reports the working tree as not restored and says which file is in the way.
  const { restoredWorkdir, warnings } = await undo(true)
  expect([restoredWorkdir, warnings.join('\n')]).toEqual([
    false,
    expect.stringContaining("'draft' would be overwritten, and git has no copy of it; move or rename it first"),
  ])
  expect(readFileSync(join(repository.path, 'draft'), 'utf8')).toBe('mine, and more')
})

test('an undo brings uncommitted work back onto the later commits of its branch', async () => {
  const { repository, port, sha } = await openRepository()
  const { path } = repository
  const previous = await repository.commit({ 'deep/a': 'as it was\n' })
  // Three kinds of uncommitted work: an edit that isn't staged, an untracked file in a new folder,
  // and a staged new file. The final status shows whether each came back as its own kind.
  writeFiles(path, { 'deep/a': 'edited\n', 'new/draft': 'mine\n', staged: 'mine\n' })
  await repository.git('add', 'staged')
  const { workdirBackupSha } = await captureWorkspace(port)
  // Empties the working tree. Dropping the stash makes sure that the work can come back from the
  // captured backup alone.
  await repository.git('stash', '--quiet', '--include-untracked')
  await repository.git('stash', 'drop', '--quiet')
  await repository.git('switch', '--quiet', '--create', 'elsewhere')
  // `commit-tree` and `update-ref` advance `main` without a checkout, while HEAD is on
  // `elsewhere`. The new commit has the same tree as its parent, so the uncommitted work fits onto
  // it.
  const later = await repository.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Later')
  await repository.git('update-ref', 'refs/heads/main', later)

  // `movedRefs` is empty, so the undo has no reason to set `main` back to `previous`. It returns
  // to the branch by name and finds the later commit there.
  const manifest: UndoManifest = {
    version: 1,
    id: createUndoId(),
    createdAt: new Date().toISOString(),
    description: 'Composition',
    previousHead: { sha: previous, branch: 'main' },
    workdirClean: false,
    workdirBackupSha,
    createdRefs: [],
    deletedRefs: [],
    movedRefs: [],
  }
  await new UndoManifestStore(port).save(manifest)
  expect(await applyUndoManifest({ git: port, manifestId: manifest.id, force: true })).toMatchObject({
    restoredHead: true,
    restoredWorkdir: true,
  })
  expect([await sha('HEAD'), await repository.git('status', '--porcelain', '--untracked-files=all')]).toEqual([
    later,
    ' M deep/a\nA  staged\n?? new/draft',
  ])
  expect(readFileSync(join(path, 'deep/a'), 'utf8')).toBe('edited\n')
})

/** Git is told to take submodules along wherever it can. */
async function addLibrary(repository: TestRepository) {
  const git = (...args: string[]) => repository.git(...args)
  const library = await createRepository({ code: 'old\n' })
  onTestFinished(() => library[Symbol.dispose]())
  // Git refuses by default to clone a submodule from a local path, so the permission is given for
  // this one command.
  await git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', library.path, 'library')
  await git('commit', '--quiet', '--message', 'Add the library')
  await git('config', 'submodule.recurse', 'true')
}

test('a worktree moves on although its submodule lacks the new commit', async () => {
  const { repository, port, sha } = await openRepository()
  await addLibrary(repository)
  // Records a commit id for the submodule that exists nowhere. If the move took submodules along,
  // as the configuration asks, git would look for that commit and fail.
  await repository.git('update-index', '--cacheinfo', `160000,${'2'.repeat(40)},library`)
  await repository.git('commit', '--quiet', '--message', 'A newer library')
  await moveCheckout(port, { ...onMain, from: await sha('HEAD'), to: await sha('HEAD~') })
  // Back again, so that the index must agree with HEAD. Neither move changes HEAD, which is why
  // `HEAD~` serves as the starting point here.
  await moveCheckout(port, { ...onMain, from: await sha('HEAD~'), to: await sha('HEAD') })
  expect(await repository.git('diff', '--cached')).toBe('')
})

test('an undo leaves the work in a submodule alone', async () => {
  const { repository, undo } = await openComposed(addLibrary)
  // `b` is an edit in the repository itself, which a forced undo may replace. The edit in
  // `library/code` belongs to another repository, and the backup of this one doesn't hold it.
  writeFiles(repository.path, { b: 'later\n', 'library/code': 'unsaved\n' })
  expect(await undo(true)).toMatchObject({ restoredHead: true, restoredWorkdir: true })
  expect(readFileSync(join(repository.path, 'library/code'), 'utf8')).toBe('unsaved\n')
})

test('later work blocks an undo, and a forced one keeps it under refs that it names', async () => {
  const { repository, sha, previous, undo } = await openComposed()
  // `main` now differs from the `newSha` of the manifest, which is what blocks the unforced undo.
  // It has to fail before it moves anything.
  const later = await repository.commit({ later: '' })
  writeFiles(repository.path, { b: 'edited', extra: 'new' })
  await expect(undo()).rejects.toThrow("Undo blocked: Branch 'main' has been modified since the operation")
  expect(await sha('main')).toBe(later)

  const { warnings, restoredWorkdir } = await undo(true)
  expect([await sha('main'), restoredWorkdir]).toEqual([previous, true])
  // A warning has to name each ref under which later work is kept, as nothing else would tell the
  // person where to find it.
  const kept = (await repository.git('for-each-ref', '--format=%(refname)', 'refs/orvane/undone')).split('\n')
  expect(kept.every((ref) => warnings.some((warning) => warning.includes(ref)))).toBe(true)
  expect(await repository.git('for-each-ref', '--format=%(objectname)', 'refs/orvane/undone')).toContain(later)
  // The warning has a command ready to paste, and the sha is taken from it as a person would. `git
  // show` prints both files one after the other without a line between, hence 'editednew'; the
  // untracked `extra` lies in the same tree as the edited `b`.
  const backup = /git stash apply (\S+)/.exec(warnings.join('\n'))?.[1] ?? ''
  expect(await repository.git('show', `${backup}:b`, `${backup}:extra`)).toBe('editednew')
})

test('an undo leaves the branches of other worktrees alone, and refuses where it has to move one', async () => {
  const { repository, sha, previous, undo } = await openComposed()
  const composed = await sha('main')
  // Git doesn't check out a branch in two worktrees, so the main one leaves `main` first. Force
  // doesn't help here: moving the branch would pull it from under the other worktree, and
  // `stacked` has to stay too, so nothing is half undone.
  await repository.git('switch', '--quiet', 'stacked')
  const ofMain = await repository.addWorktree('main')
  await expect(undo(true)).rejects.toThrow(`Undo blocked: Branch 'main' is checked out in ${ofMain}.`)
  expect([await sha('main'), await sha('stacked')]).toEqual([composed, composed])

  await repository.git('worktree', 'remove', ofMain)
  await repository.git('switch', '--quiet', 'main')
  // Now the created branch is the one in use elsewhere. Deleting it isn't needed to bring `main`
  // back, so the undo goes on and says what it has kept.
  const ofStacked = await repository.addWorktree('stacked')
  expect((await undo()).warnings).toEqual([`Kept branch 'stacked', which is checked out in ${ofStacked}.`])
  expect([await sha('main'), await sha('stacked')]).toEqual([previous, composed])
})

test('a conflict in a file that the branch has renamed is told by both names', async () => {
  using kit = createTestLibrary()
  const lines = ['1\n', '2\n', '3\n', '4\n', '5\n', '6\n']
  using repository = await createRepository({ old: lines.join('') })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.git('mv', 'old', 'new')
  // Ten of the sixteen bytes in the new file come from the old one, about 62 percent. That is
  // above the half that git asks for by default to see a rename. Both branches change the third
  // line, so there is a conflict as well.
  await repository.commit({ new: lines.with(2, 'topic\n').join('') })
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ old: lines.with(2, 'main\n').join('') })
  await repository.git('switch', '--quiet', 'topic')
  expect(await detectSync(kit.library.forRepo(repository.path), 'main')).toMatchObject({
    files: ['new'],
    diff: { paths: ['new'], renames: [{ from: 'old', to: 'new' }] },
  })
})

test('only what may differ between a branch and its target is compared', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  const detect = async () => {
    // The array is emptied in place, as the library goes on adding to the same one. Each call so
    // sees just the commands of its own detection.
    kit.commands.length = 0
    const { ahead, behind, conflicts, diff } = await detectSync(kit.library.forRepo(repository.path), 'main')
    const compared = kit.commands
      .map((command) => command.split(' ', 1)[0])
      .filter((verb) => /^(diff|merge-tree)$/.test(verb!))
    return { ahead, behind, conflicts, files: diff?.files, compared }
  }
  // Nothing ahead and nothing behind leaves neither a diff nor a merge to work out.
  expect(await detect()).toEqual({ ahead: 0, behind: 0, conflicts: false, files: 0, compared: [] })
  await repository.commit({ a: 'topic\n' })
  expect(await detect()).toMatchObject({ ahead: 1, behind: 0, conflicts: false, files: 1 })
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ a: 'main\n' })
  await repository.git('switch', '--quiet', 'topic')
  expect(await detect()).toMatchObject({ ahead: 1, behind: 1, conflicts: true, files: 1 })
  // `main~` is the commit where both branches began, so `topic` loses its own commit and is merely
  // behind. A branch with nothing of its own can't conflict, and again no comparison is run.
  await repository.git('reset', '--quiet', '--hard', 'main~')
  expect(await detect()).toMatchObject({ ahead: 0, behind: 1, conflicts: false, files: 0, compared: [] })
})
