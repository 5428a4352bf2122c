/*
 * Plays agents and hooks that write, stage or commit in a repository while a page acts on it, and
 * checks that their later work is neither swept into the page's action nor lost. The tests hand
 * back what was read earlier, as `expected`, `seen` or a hash with its base text, after files or
 * the index have changed in between. Refusals are matched by code, message or data, and git or the
 * files are then read to see what is left. Where a commit and an agent have to overlap, marker
 * files in `.git` hold the hook until the test lets it go.
 */
import { execFile, execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { editHash } from '#common/git/file-contents.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { installHook, openGitPage } from './testing/git-page.ts'

const waitForFile = (file: string) => vi.waitUntil(() => existsSync(file), { timeout: 60_000 })

test('a commit has what was reviewed and what its hook stages, whatever an agent does meanwhile', async () => {
  const { git, repository, path } = await openGitPage({ a: 'old\n', c: 'old\n' })
  // Runs as a process of its own and without blocking, so the commit can stay open beside it. A
  // failure rejects with git's error output in the message, which is where `index.lock` is looked
  // for.
  const agent = (...args: string[]) => promisify(execFile)('git', args, { cwd: path })
  writeFiles(path, { a: 'reviewed\n' })
  await repository.git('add', 'a')
  // The hook reports by `began` and then waits for `go`, which keeps the commit open. It fails if
  // its own `git add b` left nothing staged that it can see. The last `exit 0` is needed because a
  // diff that finds something ends with 1, which would otherwise be the outcome of the hook.
  installHook(
    repository,
    'pre-commit',
    'touch .git/began; while [ ! -e .git/go ]; do sleep 0.05; done; echo formatted > b; git add b; git -C . diff --cached --quiet && exit 1; exit 0',
  )
  // Not awaited yet: the request can't finish before `.git/go` exists.
  const committed = git.commit(path, 'Reviewed')
  await waitForFile(join(path, '.git/began'))
  // One change to a tracked file and one new file, so that `add -A` would take both if it got
  // through.
  writeFiles(path, { c: 'agent\n', d: 'agent\n' })
  await expect(agent('add', '-A')).rejects.toThrow('index.lock')
  await expect(agent('commit', '--no-verify', '-m', 'Mine')).rejects.toThrow('index.lock')
  writeFiles(path, { '.git/go': '' })
  await committed
  expect(await repository.git('show', '--format=%s', '--name-only', 'HEAD')).toBe('Reviewed\n\na\nb')
  // The hook's `b` is absent here: it was committed and the index agrees with it. The agent's `c`
  // is still unstaged and `d` untracked.
  expect((await repository.git('status', '--porcelain')).split('\n')).toEqual([' M c', '?? d'])

  // Some agents remove a lock that they meet. It is there again, and what they had staged by then stays staged.
  rmSync(join(path, '.git/began'))
  // Both markers have to go. A leftover `began` would end the next wait at once, and a leftover
  // `go` would let the hook run through without a pause.
  rmSync(join(path, '.git/go'))
  writeFiles(path, { a: 'again\n' })
  await repository.git('add', 'a')
  const second = git.commit(path, 'Second')
  await waitForFile(join(path, '.git/began'))
  const [lock, index, agents] = ['index.lock', 'index', 'agents-index'].map((name) => join(path, '.git', name))
  rmSync(lock!)
  // A commit that came before would wait in the same hook, for ever.
  await waitForFile(lock!)
  await expect(agent('commit', '-m', 'Mine')).rejects.toThrow('index.lock')
  // From here to the rename, the test does by hand what git does when it stages: take the lock,
  // write a new index beside the old one, and move it into place. `git add` works on a copy named
  // by `GIT_INDEX_FILE`, since on the real index it would stop at the lock that the test itself
  // holds.
  rmSync(lock!)
  writeFileSync(lock!, '')
  copyFileSync(index!, agents!)
  await promisify(execFile)('git', ['add', 'd'], { cwd: path, env: { ...process.env, GIT_INDEX_FILE: agents } })
  renameSync(agents!, index!)
  rmSync(lock!)
  // The hook writes `formatted` into the emptied `b` again, which is what HEAD has. So `b` adds
  // nothing to the second commit, and `a` is its one file.
  writeFiles(path, { b: '', '.git/go': '' })
  await second
  expect(await repository.git('show', '--format=%s', '--name-only', 'HEAD')).toBe('Second\n\na')
  // `A  d` is what the agent staged during the commit: still in the index, and not part of
  // `Second`.
  expect((await repository.git('status', '--porcelain')).split('\n')).toEqual([' M c', 'A  d'])
})

test('a commit that an agent overtakes in its hook is refused in words that say so', async () => {
  const { git, repository, path } = await openGitPage({ a: 'old\n' })
  writeFiles(path, { a: 'reviewed\n' })
  await repository.git('add', 'a')
  // Puts a commit with the same tree on top of HEAD while the page's commit is still in its hook.
  // Neither command writes the index, so its lock doesn't stop them.
  installHook(repository, 'pre-commit', 'git update-ref HEAD $(git commit-tree -p HEAD -m Agent HEAD^{tree})')
  await expect(git.commit(path, 'Reviewed')).rejects.toMatchObject({
    code: 'INDEX_CHANGED',
    message: expect.stringContaining('Somebody else committed there meanwhile'),
  })
  expect(await repository.git('log', '-1', '--format=%s')).toBe('Agent')
})

test('a hook that stages past the index of its commit is told why it can not, and nobody is sent to remove the lock', async () => {
  const { git, repository, path } = await openGitPage({ a: 'old\n' })
  writeFiles(path, { a: 'reviewed\n' })
  await repository.git('add', 'a')
  // Without the variable, `git add` turns to the repository's own index, which is locked during
  // the commit. It comes last in the script, so its failure is the hook's. Git's advice in that
  // case is to remove the lock file, and the output must not pass that on.
  installHook(repository, 'pre-commit', 'unset GIT_INDEX_FILE; echo formatted > a; git add a')
  await expect(git.commit(path, 'Reviewed')).rejects.toMatchObject({
    code: 'COMMIT_HOOK_FAILED',
    message: expect.stringContaining('passes over the index that git gives it'),
    data: { output: expect.not.stringContaining('remove the file') },
  })
})

test.each(['merge', 'rebase'])('a %s goes on with what was reviewed, whatever an agent stages', async (operation) => {
  const { git, repository, path } = await openGitPage({ a: 'old\n', c: 'old\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  // Both branches now change `a` from `old`, so either operation stops with a conflict in it.
  await repository.commit({ a: 'main\n' })
  await expect(repository.git(operation, 'topic')).rejects.toThrow('conflict')
  writeFiles(path, { a: 'both\n' })
  await repository.git('add', 'a')
  // Read before the agent stages anything, so `expected` stands for what the person reviewed: `a`
  // with the text `both`.
  const { staged } = await git.status(path)
  const expected = { stagedPaths: staged.map((file) => file.path), files: staged }

  writeFiles(path, { a: 'both\n', c: 'agent\n' })
  await repository.git('add', 'c')
  await expect(git.continueOperation(path, { expected })).rejects.toMatchObject({
    code: 'INDEX_CHANGED',
    data: { changedPaths: ['c'] },
  })
  // Brings the index and `c` back to what was reviewed, so that the same `expected` fits again and
  // the next attempt gets as far as the hook.
  await repository.git('reset', '--quiet', '--', 'c')
  writeFiles(path, { c: 'old\n' })
  // Git hands its hooks variables that point to the index in use. Dropping them makes this `git
  // add` act like one from another terminal. The `exit 0` after it keeps a refused `add` from
  // failing the hook.
  const add = 'env -u GIT_DIR -u GIT_INDEX_FILE -u GIT_WORK_TREE git add c'
  installHook(repository, 'prepare-commit-msg', `cd '${path}'; echo agent > c; ${add}; exit 0`)
  expect(await git.continueOperation(path, { expected })).toEqual({ conflicted: false })
  // In the merge, `HEAD^` is the tip of main; in the rebase, it is the tip of topic. Either way
  // `a` is the one file that differs, although `c` was changed while the commit was made.
  expect(await repository.git('diff', '--name-only', 'HEAD^', 'HEAD')).toBe('a')
  expect(readFileSync(join(path, 'c'), 'utf8')).toBe('agent\n')
})

test('a rebase that runs commands goes on with what was reviewed, too, and runs them where they lie', async () => {
  const { git, repository, path } = await openGitPage({ a: 'old\n', c: 'old\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' }, 'First')
  await repository.commit({ d: 'main\n' }, 'Second')
  // Notes the subject of the commit it runs on, but fails while `.git/builds` is missing. The path
  // is relative, so it also fails when run from another folder.
  const build = 'test -e .git/builds && git log -1 --format=%s >> .git/builds'
  await expect(repository.git('rebase', '--exec', build, '--exec', 'true', 'topic')).rejects.toThrow('conflict')
  writeFiles(path, { a: 'both\n', '.git/builds': '' })
  await repository.git('add', 'a')
  const { staged } = await git.status(path)
  const expected = { stagedPaths: staged.map((file) => file.path), files: staged }
  const add = 'env -u GIT_DIR -u GIT_INDEX_FILE -u GIT_WORK_TREE git add c'
  installHook(repository, 'prepare-commit-msg', `cd '${path}'; echo agent > c; ${add}; exit 0`)
  // Git runs none while something is staged.
  await expect(git.continueOperation(path, { expected })).rejects.toThrow('Uncommitted changes')
  // The commit itself was made, with `a` alone. What stopped the rebase is the agent's `c`, before
  // any command ran.
  expect(await repository.git('log', '--format=%s', '--name-only', 'topic..')).toBe('First\n\na')
  rmSync(join(path, '.git/hooks/prepare-commit-msg'))
  // Drops the agent's `c`, which stood in the way of the commands. The hook is gone already, or it
  // would stage `c` again with `Second`.
  await repository.git('reset', '--quiet', '--hard')
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  expect(await repository.git('log', '--reverse', '--format=%s', 'topic..main')).toBe('First\nSecond')
  // One line for each commit, in order: the command held up after `First` was made up for, and not
  // run twice.
  expect(readFileSync(join(path, '.git/builds'), 'utf8')).toBe('First\nSecond\n')
  expect(await git.getOperationStatus(path)).toBeNull()
})

test('a rebase that runs commands stops where the person wants to edit a commit', async () => {
  const { git, repository, path } = await openGitPage({ a: 'old\n' })
  for (const name of ['c', 'd']) await repository.commit({ [name]: 'main\n' }, name)
  const toEdit = `sequence.editor=sed -i.before 's/^pick/edit/'`
  await repository.git('-c', toEdit, 'rebase', '--interactive', '--exec', 'echo run >> .git/runs', 'HEAD~2')
  const read = async () => [readFileSync(join(path, '.git/runs'), 'utf8'), (await git.getOperationStatus(path))?.type]
  // Runs the command for `c`, then stops at `d`. A stop for editing is not a conflict, and the
  // rebase is still under way.
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  expect(await read()).toEqual(['run\n', 'rebase'])
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  expect(await read()).toEqual(['run\nrun\n', undefined])
})

test('what was seen is told apart with long ids and among thousands of files, too', async () => {
  const { git, root } = await openGitPage()
  using folder = temporaryFolder({ a: 'old\n' })
  const { path } = folder
  const run = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args], {
      cwd: path,
      stdio: 'pipe',
    })
  // SHA-256 gives ids of 64 hex digits instead of 40. The repository is made by hand here, so it
  // also has to be registered with the back end below.
  run('init', '--quiet', '--object-format=sha256', '--initial-branch=main')
  run('add', 'a')
  run('commit', '--quiet', '-m', 'First')
  root.db.addRepo({ path, name: 'long', trusted: true })

  writeFiles(path, { a: 'agent\n' })
  // The paths alone come to more than two million characters in one request.
  const others = Array.from({ length: 30_000 }, (_, at) => `${'folder/'.repeat(10)}${at}`)
  // An id of the right length that doesn't belong to the text of `a`, so `a` counts as changed.
  // The other paths are seen but not asked for, and `kept` names `a` alone.
  const seen = ['a', ...others].map((name) => ({ path: name, working: 'a'.repeat(64) }))
  await expect(git.stage(path, ['a'], seen)).rejects.toMatchObject({ data: { kept: ['a'] } })
  expect(run('status', '--porcelain').toString()).toBe(' M a\n')

  run('commit', '--quiet', '-am', 'Main')
  run('switch', '--quiet', '--create', 'topic', 'HEAD^')
  writeFiles(path, { a: 'topic\n' })
  run('commit', '--quiet', '-am', 'Topic')
  expect(() => run('merge', 'main')).toThrow('merge')
  await git.resolveConflicts(path, ['a'], 'incoming')
  // `:a` reads the resolved entry of the index, which doesn't exist while `a` is in conflict. Main
  // is merged into topic, so the incoming side is main's `agent`.
  expect(run('show', ':a').toString()).toBe('agent\n')
})

test('what has changed since it was seen is neither committed nor staged, discarded, resolved or deleted', async () => {
  const { git, repository, path } = await openGitPage({ notes: 'old\n', other: 'old\n' })
  // Looks at files as a page does, through their diffs, and keeps the id of the content that was
  // shown.
  const show = async (...names: string[]) => {
    const diffs = await git.diffFiles(path, { source: { kind: 'working' }, files: names.map((name) => [name]) })
    return diffs.map(({ files: [file] }) => ({ path: file!.path, working: file!.id! }))
  }
  const refusal = (kept: string[]) => ({ code: 'CHANGED_SINCE_SEEN', data: { kept } })
  const read = (name: string) => readFileSync(join(path, name), 'utf8')
  writeFiles(path, { notes: 'seen\n', other: 'seen\n' })

  const shown = await show('notes', 'other')
  writeFiles(path, { notes: 'more\n' })
  // Refused in part: `other` is as it was shown and gets staged, while `notes` stays as it is.
  await expect(git.stage(path, ['notes', 'other'], shown)).rejects.toMatchObject(refusal(['notes']))
  expect(await repository.git('status', '--porcelain')).toBe(' M notes\nM  other')

  await git.stage(path)
  const { staged } = await git.status(path)
  const expected = {
    stagedPaths: staged.map((file) => file.path),
    files: staged.map((file) => ({ path: file.path, staged: file.staged })),
  }
  writeFiles(path, { notes: 'and more\n' })
  await repository.git('add', 'notes')
  await expect(git.commit(path, 'Reviewed', { expected })).rejects.toMatchObject({
    code: 'INDEX_CHANGED',
    data: { changedPaths: ['notes'] },
  })

  await repository.git('reset', '--quiet')
  writeFiles(path, { 'new/a': 'seen\n', 'new/b': 'seen\n' })
  const { readAt: at } = await git.status(path)
  const seen = { at, files: await show('notes') }
  // Lets the clock pass `at`, so that the writes below carry a later time than the status that was
  // read.
  await vi.waitUntil(() => Date.now() > at + 20)
  writeFiles(path, { notes: 'last\n', 'new/b': 'agent\n' })
  // `notes` is judged by the id it was shown with, the others by the time `at`. So `other` and
  // `new/a` are discarded, while `notes` and `new/b` keep what was written since.
  await expect(git.discard(path, ['notes', 'other', 'new/'], { seen })).rejects.toMatchObject({
    code: 'CHANGED_SINCE_SEEN',
  })
  expect([read('notes'), read('other'), read('new/b'), existsSync(join(path, 'new/a'))]).toEqual([
    'last\n',
    'old\n',
    'agent\n',
    false,
  ])
  // Discarding has just rewritten `other`, so it too is newer than `at`.
  await expect(git.deleteWorktreeFiles(path, ['new/b', 'other'], { seen: { at } })).rejects.toMatchObject(
    refusal(['new/b', 'other']),
  )
  // With a time from after the last write, the same file counts as seen and is deleted.
  await git.deleteWorktreeFiles(path, ['new/b'], { seen: { at: (await git.status(path)).readAt + 1 } })
  expect(execFileSync('git', ['status', '--porcelain'], { cwd: path, encoding: 'utf8' })).toBe(' M notes\n')
})

test('an edit is saved together with what an agent has written in other lines since, and refused in the same ones', async () => {
  const { git, path } = await openGitPage({ notes: 'one\ntwo\nthree\n' })
  const base = 'one\ntwo\nthree\n'
  const save = (text: string) =>
    git.writeWorktreeFile(path, { path: 'notes', text, expectedHash: editHash(base), base })
  // The agent has added a line, and the file has other line ends than the base that the person
  // edited.
  writeFiles(path, { notes: 'one\r\ntwo\r\nthree\r\nagent\r\n' })
  // The hash is that of the text the person sent, not of the merged file, which also holds the
  // agent's line.
  expect(await save('person\ntwo\nthree\n')).toEqual({ hash: editHash('person\ntwo\nthree\n') })
  expect(readFileSync(join(path, 'notes'), 'utf8')).toBe('person\r\ntwo\r\nthree\r\nagent\r\n')
  // Still starts from the old base, but the first line in the file is `person` by now, and both
  // changes can't stand.
  await expect(save('another\ntwo\nthree\n')).rejects.toMatchObject({ code: 'STALE_EDIT' })
})
