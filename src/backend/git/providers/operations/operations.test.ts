/*
 * Drives the git operations against real repositories on disk and then asks git itself, or the
 * recorded announcements, what came of it. Raw `repository.git` calls set the scene and check the
 * end, while the calls under test go through the library, mostly bound to one path by `forRepo`.
 * Each test makes its own library and repositories, and `using` disposes of them when the test
 * ends, so no state passes from one test to the next. Within a test the order matters, because
 * announcements pile up and paused operations stay until they are continued or aborted.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { catchUpTo } from '#backend/repos/checkout/head-moves.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository, createRepository, type TestRepository } from '#test/kit/repositories.ts'

/** `main` and `topic` both changed `a.txt`; `main` is checked out. */
async function createConflictingBranches(): Promise<TestRepository> {
  // `topic` starts from the base commit and `main` moves on after it, so each side has one commit
  // that rewrites the same line. Bringing either to the other must conflict.
  const repository = await createRepository({ 'a.txt': 'base\n' })
  await repository.addBranch('topic', { 'a.txt': 'topic\n' })
  await repository.commit({ 'a.txt': 'main\n' })
  return repository
}

// `incoming` is what the paused operation reports as being brought in: the merged branch, the full
// ref of the branch that is replayed, or the full id of the commit picked or reverted.
test.each([
  { type: 'merge', incoming: 'topic' },
  { type: 'rebase', incoming: 'refs/heads/main' },
  { type: 'cherry-pick', incoming: expect.stringMatching(/^\w{40}$/) },
  { type: 'revert', incoming: expect.stringMatching(/^\w{40}$/) },
] as const)('a $type that conflicts is an answer, and can be aborted or continued', async ({ type, incoming }) => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  const { operations, pausedOps, staging } = kit.library.forRepo(repository.path)
  const before = await repository.git('rev-parse', 'HEAD')
  // Merge and rebase take one name, cherry-pick and revert a list. It is a function because the
  // operation starts twice: once to be aborted, once to be continued.
  const start = () =>
    type === 'merge' || type === 'rebase'
      ? operations[type]('topic')
      : operations[type === 'revert' ? type : 'cherryPick'](['topic'])

  // `UU` is git's code for a file that both sides modified. The revert gets it too: it takes
  // `topic` back to `base`, while the file here says `main`.
  expect(await start()).toMatchObject({ conflicted: true, conflicts: [{ path: 'a.txt', conflictStatus: 'UU' }] })
  expect(await pausedOps.getPausedOperationStatus()).toMatchObject({ type, incoming: { name: incoming } })
  // The refusal must leave the operation paused, or the abort that follows would have nothing to
  // undo.
  await expect(pausedOps.continuePausedOperation()).rejects.toMatchObject({ details: { reason: 'unmergedFiles' } })
  await pausedOps.abortPausedOperation()
  expect([await pausedOps.hasPausedOperation(), await repository.git('rev-parse', 'HEAD')]).toEqual([false, before])

  await start()
  writeFiles(repository.path, { 'a.txt': 'both\n' })
  await staging.stageFiles(['a.txt'])
  // Emptied here, so that the first announcement checked below is the one from continuing and not
  // one from the start or the abort.
  kit.announcements.length = 0
  await pausedOps.continuePausedOperation()
  expect([await pausedOps.hasPausedOperation(), await repository.git('show', 'main:a.txt')]).toEqual([false, 'both'])
  expect(kit.announcements[0]?.changes).toEqual(['head', 'heads', 'index'])
})

test('a rebase that waits for changes to be staged names no conflicts', async () => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  const { operations, pausedOps, staging } = kit.library.forRepo(repository.path)
  await operations.rebase('topic')
  writeFiles(repository.path, { 'a.txt': 'both\n' })
  await staging.stageFiles(['a.txt'])
  // The conflict is settled in the index by now, but the file differs from what was staged. Git
  // stops for that difference, so the reason must not be `conflicts`.
  writeFiles(repository.path, { 'a.txt': 'and more\n' })
  await expect(pausedOps.continuePausedOperation()).rejects.toMatchObject({ details: { reason: 'unstagedChanges' } })
})

// Both cases stop after the commit was picked. With `--exec` the command that follows the pick
// fails; without it the pick succeeds and the final move of `main` is refused by the hook.
test.each([
  { name: 'a command of it failed', steps: ['--exec', 'test -e ready'] },
  { name: 'its branch could not be moved', steps: [] },
])('a rebase applies no commit twice when it goes on after $name', async ({ steps }) => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addBranch('topic', { theirs: '' })
  await repository.commit({ mine: '', '.gitignore': 'ready' })
  const hook = '.git/hooks/reference-transaction'
  // Git runs this hook with the state as its first argument and the refs on its input, and a
  // failure in the state `prepared` cancels the update. It therefore blocks changes to `main`
  // until the file `ready` exists, and lets other refs through.
  writeFiles(repository.path, {
    [hook]: '#!/bin/sh\ntest "$1" != prepared || test -e ready || ! grep -q refs/heads/main',
  })
  chmodSync(join(repository.path, hook), 0o755)
  const args = ['-c', 'sequence.editor=true', 'rebase', '--interactive', '--reschedule-failed-exec', ...steps, 'topic']
  await expect(repository.git(...args)).rejects.toThrow('rebase')
  // This one file satisfies both the command and the hook. It is listed in `.gitignore`, so it
  // does not show up as an untracked file.
  writeFiles(repository.path, { ready: '' })
  const { pausedOps } = kit.library.forRepo(repository.path)
  await pausedOps.continuePausedOperation()
  expect(await pausedOps.hasPausedOperation()).toBe(false)
  // Compared with `topic`, `main` has just the two files of its own commit.
  expect(await repository.git('diff', '--name-only', 'topic', 'main')).toBe('.gitignore\nmine')
})

// `HEAD~2` is already the parent of the first commit, so git can keep that commit, while `topic`
// gives it a new parent and makes it a new one. The place to go on from has to be found in both
// cases.
test.skipIf(process.platform === 'win32').each(['HEAD~2', 'topic'])(
  'a rebase onto %s that ended while a message was edited goes on after that commit',
  async (onto) => {
    using kit = createTestLibrary()
    using repository = await createRepository()
    await repository.addBranch('topic', { theirs: '' })
    await repository.commit({ first: '' }, 'First')
    await repository.commit({ second: '' }, 'Second')
    // The first editor turns the first `pick` into `reword`, so that git opens the second one for
    // the message. That one kills its parent process and the parent of that, which leaves them no
    // chance to tidy up. The final `:` swallows the file name that git appends to the command.
    const editors = ['sequence.editor=sed -i.old 1s/pick/reword/', 'core.editor=kill -9 $(ps -o ppid= $PPID) $PPID; :']
    const rebase = repository.git(...editors.flatMap((editor) => ['-c', editor]), 'rebase', '--interactive', onto)
    await expect(rebase).rejects.toThrow('rebase')
    const { pausedOps } = kit.library.forRepo(repository.path)
    await pausedOps.continuePausedOperation()
    expect(await repository.git('log', '-2', '--format=%s', 'main')).toBe('Second\nFirst')
  },
)

test('a message that git was adding to others when it ended is added once', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addBranch('topic', { theirs: '' })
  const names = ['first', 'second', 'third']
  // This gives the subjects `first`, `squash! first` and `squash! first`, with the bodies `The
  // first`, `The second` and `The third`, so autosquash folds all three into one message.
  for (const name of names)
    await repository.commit({ [name]: name }, `${name === 'first' ? '' : 'squash! '}first\n\nThe ${name}`)
  // A required filter whose smudge command is `false` makes git fail whenever it has to write a
  // matching file into the worktree.
  const filter = { clean: 'cat', smudge: 'false', required: 'true' }
  for (const [key, value] of Object.entries(filter)) await repository.git('config', `filter.disk.${key}`, value)
  const { pausedOps } = kit.library.forRepo(repository.path)
  // Functions and not promises, since each run may start only after its attributes file is
  // written.
  const goOn = [
    () => repository.git('-c', 'sequence.editor=:', 'rebase', '-i', '--autosquash', 'topic'),
    () => pausedOps.continuePausedOperation(),
  ]
  // The first round blocks the file `second` and the second round blocks `third`. So the rebase
  // stops once at each squash, and the last continue, with no filter left, has to finish it.
  for (const [at, run] of goOn.entries()) {
    writeFiles(repository.path, { '.git/info/attributes': `${names[at + 1]} filter=disk` })
    await expect(run()).rejects.toThrow('rebase')
  }
  writeFiles(repository.path, { '.git/info/attributes': '' })
  await pausedOps.continuePausedOperation()
  const message = await repository.git('log', '-1', '--format=%B', 'main')
  // A body that was added again after a stop would appear twice in this list, and a lost one would
  // be absent.
  expect(message.match(/The \w+/g)).toEqual(names.map((name) => `The ${name}`))
})

test('a fixup that conflicts leaves nothing of its own in the message', async () => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  const { pausedOps, staging } = kit.library.forRepo(repository.path)
  // `main~` still has the base text. `Add b` therefore applies cleanly on `main`, and only the
  // fixup, which also changes `a.txt`, conflicts.
  await repository.git('switch', '-qc', 'fixed', 'main~')
  await repository.commit({ b: '' }, 'Add b')
  await repository.commit({ 'a.txt': 'fixed' }, 'fixup! Add b')
  const rebase = repository.git('-c', 'sequence.editor=:', 'rebase', '-i', '--autosquash', 'main')
  await expect(rebase).rejects.toThrow('could not apply')
  writeFiles(repository.path, { 'a.txt': 'both' })
  await staging.stageFiles(['a.txt'])
  await pausedOps.continuePausedOperation()
  // The subject `fixup! Add b` must not survive, though the commit was finished after a conflict
  // and not by git in one go.
  expect((await repository.git('log', '-1', '--format=%B')).trim()).toBe('Add b')
})

// In the reftable format `CHERRY_PICK_HEAD` and `REVERT_HEAD` are records in the tables and not
// files in `.git`, so looking for files would miss the operation. `test.for` rather than
// `test.each` hands over the test context, which has `skip`.
test.for(['cherry-pick', 'revert'] as const)('a %s is found where refs are kept in tables', async (type, { skip }) => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  // Some versions of git refuse to migrate refs while there are reflogs, so these go first.
  rmSync(join(repository.path, '.git/logs'), { recursive: true })
  await repository.git('refs', 'migrate', '--ref-format=reftable').catch(() => skip('This git has no ref tables.'))
  const { operations, pausedOps } = kit.library.forRepo(repository.path)
  await operations[type === 'revert' ? type : 'cherryPick'](['topic'])
  expect([await pausedOps.hasPausedOperation(), (await pausedOps.getPausedOperationStatus())?.type]).toEqual([
    true,
    type,
  ])
  await pausedOps.abortPausedOperation()
  expect([await pausedOps.hasPausedOperation(), await repository.git('status', '--porcelain')]).toEqual([false, ''])
})

test.each(['cherry-pick', 'rebase'] as const)(
  'a %s that goes on keeps the whole message, and nothing more',
  async (type) => {
    using kit = createTestLibrary()
    using repository = await createConflictingBranches()
    const { operations, pausedOps, staging } = kit.library.forRepo(repository.path)
    // Two lines begin with `#`, which git would take for comments if it cleaned the message as one
    // from an editor.
    const message = 'Mend the cart\n\n# Why\n#12 needs it'
    const resolve = async (text: string) => {
      writeFiles(repository.path, { 'a.txt': text })
      await staging.stageFiles(['a.txt'])
    }
    await repository.git('switch', '-q', 'topic')
    await repository.git('commit', '--amend', '-qm', message)
    await repository.commit({ 'a.txt': 'later\n' }, 'Later')
    // The cherry-pick needs `main` as its target, while the rebase replays the branch that is
    // checked out, so it stays on `topic`.
    if (type === 'cherry-pick') await repository.git('switch', '-q', 'main')
    await (type === 'rebase' ? operations.rebase('main') : operations.cherryPick(['topic~', 'topic']))
    await resolve('both\n')
    // Continuing commits the first change and runs into the next, because `later` replaces `topic`
    // and the file now says `both`. The new conflict rejects here, unlike one met by starting an
    // operation.
    await expect(pausedOps.continuePausedOperation()).rejects.toMatchObject({ details: { reason: 'conflicts' } })
    await resolve('all\n')
    // Plain git makes the second commit from the message prepared for it, so anything left over
    // from the first would show up here.
    await repository.git('commit', '-q', '--no-edit')
    const messages = await repository.git('log', '-2', '--format=%B%x00')
    // Each message ends with a NUL character, so splitting two messages gives three parts, the
    // last of them empty.
    expect(messages.split('\0').map((each) => each.trim())).toEqual(['Later', message, ''])
  },
)

test("a merge that goes on has no list of conflicts in its message, also where git chooses the comments' sign", async () => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  // With `auto` git picks a comment character that does not begin a line of the message, so the
  // list of conflicts need not be marked with `#`.
  await repository.git('config', 'core.commentChar', 'auto')
  const { operations, pausedOps, staging } = kit.library.forRepo(repository.path)
  await operations.merge('topic')
  writeFiles(repository.path, { 'a.txt': 'both' })
  await staging.stageFiles(['a.txt'])
  await pausedOps.continuePausedOperation()
  expect((await repository.git('log', '-1', '--format=%B')).trim()).toBe("Merge branch 'topic'")
})

test('only markers of the right kind are a paused operation', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { pausedOps } = kit.library.forRepo(repository.path)
  writeFiles(repository.path, { '.git/rebase-merge': '' })
  mkdirSync(join(repository.path, '.git/sequencer'))
  expect(await pausedOps.hasPausedOperation()).toBe(false)
  writeFiles(repository.path, { '.git/sequencer/todo': 'revert abc123 Subject' })
  expect([await pausedOps.hasPausedOperation(), (await pausedOps.getPausedOperationStatus())?.type]).toEqual([
    true,
    'revert',
  ])
})

test('commits are picked oldest first, and a program can drive a rebase', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { operations } = kit.library.forRepo(repository.path)
  await repository.git('switch', '-qc', 'topic')
  const shas = [await repository.commit({ a: '1' }, 'one'), await repository.commit({ a: '2' }, 'two')]
  await operations.checkout('-')
  // The ids go in newest first. Picking `two` first would conflict, as it changes `a` from 1 to 2
  // and `main` has no such file, so a clean result shows that they were put in order.
  expect(await operations.cherryPick(shas.toReversed())).toEqual({ conflicted: false })

  // The sed command turns the second `pick` into `squash`. Git appends the message file to the
  // other command, which becomes `echo squashed > file` and replaces the whole message.
  const editors = { editor: "sed -i.bak '2s/^pick/squash/'", messageEditor: 'echo squashed >' }
  await expect(operations.rebase('HEAD~2', { programmaticEditor: true, autosquash: true })).rejects.toThrow(
    'cannot be combined',
  )
  await operations.rebase('HEAD~2', { interactive: true, programmaticEditor: true, ...editors })
  expect(await repository.git('log', '--format=%s')).toBe('squashed\nFirst commit')
})

test('a rebase whose stashed changes no longer apply does not pass for a clean one', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ 'a.txt': 'base\n' })
  // `topic` is one commit ahead, so the rebase itself has no conflict. The unsaved edit is stashed
  // by default, and only putting it back fails, for which git still exits with 0.
  await repository.addBranch('topic', { 'a.txt': 'topic\n' })
  writeFiles(repository.path, { 'a.txt': 'unsaved\n' })
  expect(await kit.provider.operations.rebase(repository.path, 'topic')).toMatchObject({ conflicted: true })
})

test('paths are never patterns', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ 'app/[a].ts': '1', 'app/a.ts': '1' })
  const { operations, staging } = kit.library.forRepo(repository.path)
  // As a pattern `[a].ts` also matches `a.ts`, and `[n]` also matches `n`. Each pair holds the
  // literal name and the file that a pattern would take along.
  writeFiles(repository.path, {
    'app/[a].ts': '2',
    'app/a.ts': '2',
    '[n]': '',
    n: '',
  })
  await operations.restore('app/[a].ts')
  await staging.stageFiles(['[n]'])
  expect((await repository.git('status', '--porcelain')).split('\n')).toEqual(['A  [n]', ' M app/a.ts', '?? n'])
})

test('no name becomes an option', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { operations, commits, diff } = kit.library.forRepo(repository.path)
  const option = '--output=owned'
  // The push carries an empty `sha` instead of an option. Its refspec would be `:refs/heads/main`,
  // which deletes the remote branch, so it must be refused likewise.
  const attempts = await Promise.allSettled([
    operations.checkout(option),
    operations.merge(option),
    operations.rebase('main', { onto: option }),
    operations.reset(option),
    operations.revert([option]),
    operations.fetch({ remote: '--upload-pack=touch owned' }),
    operations.push({ remote: 'origin', branch: 'main', remoteBranch: 'main', sha: '' }),
    commits.getLog(option),
    commits.getCommitFiles(option),
    diff.getDiff(`${option}..main`),
  ])
  // An attempt that went through gives `false` here and fails the comparison.
  expect(attempts.map((attempt) => attempt.status === 'rejected' && attempt.reason.code)).toEqual(
    attempts.map(() => 'invalid_request'),
  )
})

test('headings stay in a message, also where the person has git take comments out', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  // With `strip` git drops lines that begin with `#`. The commit has to override this setting, or
  // nothing would be left of the message.
  await repo.git('config', 'commit.cleanup', 'strip')
  await t.provider.operations.commit(repo.path, '# Why\n\n#12 asks for it', { allowEmpty: true })
  expect(await repo.git('log', '-1', '--format=%B')).toBe('# Why\n\n#12 asks for it\n')
})

test('a failed write has its reason, and is announced too', async () => {
  using kit = createTestLibrary()
  using repository = await createConflictingBranches()
  const { operations, tags, stash } = kit.library.forRepo(repository.path)
  // A write that unexpectedly succeeds yields its own result, which matches none of the expected
  // strings.
  const reasonOf = (write: Promise<unknown>) => write.catch((err) => `${err.name} ${err.details.reason}`)
  // `topic` exists already, so git refuses to create it. The branch is announced all the same.
  expect(await reasonOf(operations.checkout('main', { createBranch: 'topic' }))).toBe('CheckoutError other')
  expect(kit.announcements[0]?.refs).toEqual(['refs/heads/topic'])
  expect(await reasonOf(operations.commit('Nothing'))).toBe('CommitError nothingToCommit')
  // The index now holds the parent's tree, so amending would leave a commit without changes, which
  // git refuses in other words than a plain empty commit.
  await repository.git('read-tree', 'HEAD~')
  expect(await reasonOf(operations.commit('Nothing', { amend: true }))).toBe('CommitError nothingToCommit')
  await repository.git('read-tree', 'HEAD')
  expect(await reasonOf(stash.saveStash())).toBe('StashPushError nothingToSave')
  expect(await reasonOf(tags.deleteTag('v1'))).toBe('TagError notFound')
  expect(await reasonOf(operations.pull())).toBe('PullError noUpstream')
  writeFiles(repository.path, { 'a.txt': 'unsaved\n' })
  expect(await reasonOf(operations.checkout('topic'))).toBe('CheckoutError wouldOverwriteChanges')
  expect(await reasonOf(operations.merge('topic'))).toBe('MergeError wouldOverwriteChanges')
  expect(await reasonOf(operations.reset('topic', { mode: 'keep' }))).toBe('ResetError notUpToDate')
  await repository.git('checkout', '--', 'a.txt')
  writeFiles(repository.path, { 'b.txt': 'announced\n' })
  // The entry stands in the index without its content, which also keeps git from merging, although
  // `topic` does not touch `b.txt`.
  await repository.git('add', '--intent-to-add', 'b.txt')
  expect(await reasonOf(operations.merge('topic'))).toBe('MergeError wouldOverwriteChanges')
  // The change gives the commit something to record, so that it fails for the absent signing
  // program and not for being empty.
  writeFiles(repository.path, { 'a.txt': 'unsaved\n' })
  await repository.git('config', 'gpg.program', 'no-such-gpg')
  expect(await reasonOf(operations.commit('Signed', { all: true, sign: true }))).toBe('SigningError gpgNotFound')
})

test('a fetch announces only what moved, and follows the remote head once', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  using colleague = await cloneRepository(await repository.addRemote())
  const { operations } = kit.library.forRepo(repository.path)
  // Nothing is new on the remote yet, so comparing the refs before and after finds no change and
  // there is nothing to announce.
  await operations.fetch({ remote: 'origin', refspecs: ['main'] })
  expect(kit.announcements).toEqual([])

  await colleague.commit({ b: '' })
  await colleague.git('tag', 'v1')
  await colleague.git('push', '-q', 'origin', 'main', 'v1')
  await operations.fetch()
  expect(kit.announcements[0]).toMatchObject({
    changes: ['remotes', 'tags'],
    refs: expect.arrayContaining(['refs/remotes/origin/main', 'refs/tags/v1']),
  })
  // The fetch does not wait for the remote head to be followed, so the test has to poll for it.
  await vi.waitFor(() => repository.git('symbolic-ref', 'refs/remotes/origin/HEAD'))
  await expect(operations.fetch({ refspecs: ['main'] })).rejects.toThrow('needs the remote')
})

test('a pull leaves a submodule at the commit that was made in it', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  // Git refuses local paths as submodule sources by default, hence the setting for this one
  // command. The repository serves as its own submodule.
  await repository.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', repository.path, 'library')
  await repository.commit({})
  using colleague = await cloneRepository(await repository.addRemote())
  await colleague.commit({ theirs: '' })
  await colleague.git('push', '--quiet')
  // With this setting a plain pull would check out the recorded commit in `library` and leave the
  // commit `Own`, made on a detached head, on no branch.
  await repository.git('config', 'submodule.recurse', 'true')
  const inLibrary = (...args: string[]) => repository.git('-C', 'library', ...args)
  await inLibrary('switch', '--quiet', '--detach')
  await inLibrary('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--allow-empty', '-m', 'Own')
  await kit.library.forRepo(repository.path).operations.pull()
  expect([await inLibrary('log', '-1', '--format=%s'), existsSync(join(repository.path, 'theirs'))]).toEqual([
    'Own',
    true,
  ])
})

test.each(['fetch', 'pull'] as const)(
  'a %s brings all else where a colleague forgot to push what is new in a submodule',
  async (operation) => {
    using kit = createTestLibrary()
    using repository = await createRepository()
    await repository.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', repository.path, 'library')
    await repository.commit({})
    using colleague = await cloneRepository(await repository.addRemote())
    // Mode 160000 is a submodule entry. It points at a commit id of forty ones, which nobody can
    // fetch, so git fails in the submodule after it has fetched the rest.
    await colleague.git('update-index', '--cacheinfo', `160000,${'1'.repeat(40)},library`)
    await colleague.git('commit', '--quiet', '--message', 'Newer library')
    await colleague.git('push', '--quiet')
    await kit.library.forRepo(repository.path).operations[operation]()
    const revision = operation === 'pull' ? 'HEAD' : 'origin/main'
    expect(await repository.git('log', '-1', '--format=%s', revision)).toBe('Newer library')
  },
)

test('pruning takes no tag that was never pushed, also where git is set to prune tags', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addRemote()
  // Together with `prune`, this setting makes git delete local tags that the remote does not have,
  // such as `v1`.
  await repository.git('config', 'fetch.pruneTags', 'true')
  await repository.git('tag', 'v1')
  await kit.library.forRepo(repository.path).operations.fetch({ all: true, prune: true })
  expect(await repository.git('tag')).toBe('v1')
})

test('a pull brings what a local branch has, and takes no tag that was never pushed, where git is set to prune tags', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addRemote()
  // The value set for a remote wins over the one set for all, so turning off only
  // `fetch.pruneTags` would not save the tag.
  const settings = ['fetch.prune', 'fetch.pruneTags', 'remote.origin.pruneTags', 'pull.rebase']
  for (const key of settings) await repository.git('config', key, 'true')
  await repository.git('tag', 'v1')
  const { operations } = kit.library.forRepo(repository.path)
  await operations.pull()
  expect(await repository.git('tag')).toBe('v1')

  await repository.addBranch('topic', { theirs: '' })
  // The upstream is now a local branch, so the second pull fetches from the repository itself.
  await repository.git('branch', '--set-upstream-to', 'topic')
  await operations.pull()
  expect(await repository.git('rev-parse', 'HEAD')).toBe(await repository.git('rev-parse', 'topic'))
})

test('pruning takes no branch that was made in a clone that mirrors its remote', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addRemote()
  // Remote branches now map straight onto local ones, so pruning would delete `task`, which was
  // made here and is not on the remote.
  await repository.git('config', 'remote.origin.fetch', '+refs/heads/*:refs/heads/*')
  await repository.git('config', 'fetch.prune', 'true')
  const worktree = await repository.addWorktree('task')
  await repository.git('switch', '--quiet', '--detach')
  const { operations } = kit.library.forRepo(repository.path)
  await operations.fetch({ all: true, prune: true })
  expect(await repository.git('-C', worktree, 'rev-parse', 'task')).toBe(await repository.git('rev-parse', 'HEAD'))
})

test.each(['+refs/*:refs/*', '+refs/heads/*:refs/heads/*'])(
  'commits that were never pushed stay on their branch in a clone that mirrors its remote by %s',
  async (refspec) => {
    using kit = createTestLibrary()
    using repository = await createRepository()
    await repository.git('branch', 'own')
    await repository.git('branch', 'theirs')
    using colleague = await cloneRepository(await repository.addRemote())
    await repository.git('config', 'remote.origin.fetch', refspec)
    // Without this check git reports a forced update as a normal one, and the fetch has to turn it
    // on again to notice commits that would be lost.
    await repository.git('config', 'fetch.showForcedUpdates', 'false')
    await repository.git('switch', '--quiet', 'own')
    const own = await repository.commit({ own: '' })
    await repository.git('switch', '--quiet', '--create', 'task', 'main')
    // `--set-upstream-to=main` records the local branch, and the next line changes only the
    // remote. `task` then follows `main` of `origin`, which the mirror stores as the local `main`.
    await repository.git('branch', '--quiet', '--set-upstream-to=main')
    await repository.git('config', 'branch.task.remote', 'origin')
    const tip = await colleague.commit({ theirs: '' })
    await colleague.git('push', '--quiet', 'origin', 'main', 'main:theirs')

    const { operations } = kit.library.forRepo(repository.path)
    const readTips = () => repository.git('rev-parse', 'own', 'theirs', 'main', 'task')
    const before = await repository.git('rev-parse', 'task')
    await operations.fetch({ all: true, prune: true })
    // `own` keeps its unpushed commit, `theirs` and `main` move forward, and `task` survives the
    // prune and stays where it was while checked out.
    expect(await readTips()).toBe([own, tip, tip, before].join('\n'))
    // This refspec names its own destination, so the commit goes to a remote-tracking ref and the
    // local `own` is left alone. The next fetch names none and would land on `own`, which has to
    // be refused out loud, since that branch was asked for.
    await operations.fetch({ remote: 'origin', refspecs: ['+refs/heads/own:refs/remotes/origin/own'] })
    const fetchBranch = operations.fetch({ remote: 'origin', refspecs: ['refs/heads/own'] })
    await expect(fetchBranch).rejects.toMatchObject({ details: { reason: 'noFastForward' } })
    await operations.pull()
    // Only `task`, the branch checked out, has moved with the pull.
    expect(await readTips()).toBe([own, tip, tip, tip].join('\n'))
    await repository.git('switch', '--quiet', 'own')
    await repository.git('branch', '--unset-upstream')
    await expect(operations.pull()).rejects.toThrow('no upstream')
    expect(await readTips()).toBe([own, tip, tip, tip].join('\n'))
  },
)

test.each(['before', 'while it is fetched', 'never'])(
  'fetching into a branch never moves it under its worktree, checked out: %s',
  async (checkedOut) => {
    using kit = createTestLibrary()
    using repository = await createRepository()
    await repository.git('branch', 'topic')
    using colleague = await cloneRepository(await repository.addRemote())
    const worktree = checkedOut === 'before' ? await repository.addWorktree('topic') : undefined
    const tip = await colleague.commit({ new: '' })
    await colleague.git('push', '-q', 'origin', 'main:topic')
    if (checkedOut === 'while it is fetched') {
      // Git runs it to pack what is to be sent.
      const hook = join(repository.path, '.git/pack')
      // The hook runs on the serving side in place of packing, switches the fetching repository to
      // `topic`, and then runs the real command. `GIT_DIR` is unset because it names the remote
      // there, and the switch writes to stderr because stdout carries the pack.
      writeFileSync(hook, `#!/bin/sh\nenv -u GIT_DIR git -C '${repository.path}' switch -q topic >&2\nexec "$@"\n`)
      chmodSync(hook, 0o755)
      // Git ignores this hook in a repository's own config, so it is given on the command line of
      // the serving process.
      const serve = `git -c uploadpack.packObjectsHook='${hook}' upload-pack`
      await repository.git('config', 'remote.origin.uploadpack', serve)
    }

    const { operations, branches } = kit.library.forRepo(repository.path)
    const pull = (path: string, to: string) => catchUpTo(kit.library, kit.library.forRepo(path), to)
    await operations.fetch({ branch: await branches.getBranch('topic'), pull })
    expect(await repository.git('rev-parse', 'topic')).toBe(tip)
    // Had the branch moved without its worktree, the files would lag behind the commit and show up
    // here as changes.
    expect(await repository.git('-C', worktree ?? '.', 'status', '--porcelain')).toBe('')
  },
)

test('a temporary index leaves the real one alone', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { staging, diff } = kit.library.forRepo(repository.path)
  writeFileSync(join(repository.path, 'new'), 'text\n')
  const real = readFileSync(join(repository.path, '.git/index'))
  const index = await staging.createTemporaryIndex('current')
  await staging.stageFiles(['.'], { index })
  expect((await diff.getDiff('HEAD', undefined, { index }))?.contents).toContain('+text')
  await index.dispose()
  // The real index is the same byte for byte, disposing removed the temporary file, and staging
  // into it announced nothing.
  expect([readFileSync(join(repository.path, '.git/index')).equals(real), existsSync(index.path), kit.changes]).toEqual(
    [true, false, []],
  )
})

test('stashes and tags are listed as they are written, however the person likes to see merges', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  // A stash is a merge commit, so with this setting a plain log would show no files for it.
  await repository.git('config', 'log.diffMerges', 'off')
  const { stash, tags } = kit.library.forRepo(repository.path)
  expect([await tags.getTags(), (await stash.getStash())?.stashes.size]).toEqual([[], 0])
  await tags.createTag('release/1', 'main', 'First')
  // An annotated tag is an object with an id of its own, but `sha` has to be that of the commit.
  expect(await tags.getTag('release/1')).toMatchObject({
    sha: await repository.git('rev-parse', 'main'),
    annotated: true,
    message: 'First',
  })

  writeFiles(repository.path, { 'README.md': 'changed', new: '' })
  await stash.saveStash({ message: 'Half done', includeUntracked: true })
  const [entry] = (await stash.getStash())!.stashes.values()
  expect(entry).toMatchObject({ stashName: 'stash@{0}', stashOnRef: 'main', message: 'Half done' })
  expect((await stash.getStashCommitFiles(entry!.sha)).map(({ status, path }) => status + path)).toEqual([
    'MREADME.md',
    '?new',
  ])
  // The position of a stash shifts as others come and go, so the id has to match too before it is
  // deleted.
  await expect(stash.deleteStash('stash@{0}', 'f'.repeat(40))).rejects.toThrow('another stash')
  expect(await stash.applyStash('stash@{0}', { deleteAfter: true })).toEqual({ conflicted: false })
  expect((await stash.getStash())?.stashes.size).toBe(0)
})
