/*
 * Runs capture, commit building, applying and undoing against real repositories, and asks git
 * itself what came of it. `openRepository` provides a repository with the git port under test, and
 * `openComposition` adds a planner without a model, which makes one commit for each changed file.
 * Most tests follow one path: change files, apply, compare history and status, undo, and compare
 * again. Within a test the steps build on each other, so their order matters.
 */
import { chmodSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { applyUndoManifest } from '../engine/apply-undo-manifest.ts'
import { applyCompose, type ApplyComposeRequest } from './apply-compose.ts'
import { buildPlanCommits, verifyComposed } from './build-commits.ts'
import { captureComposeChanges } from './capture.ts'
import { findInseparable, type ComposeHunk } from './hunks.ts'

/**
 * Cleans up after the test by itself, the library first and then the repository that it worked on.
 */
async function openRepository(files?: Files) {
  const kit = createTestLibrary()
  const repository = await createRepository(files)
  onTestFinished(() => {
    kit[Symbol.dispose]()
    repository[Symbol.dispose]()
  })
  return { repository, git: createSyncGitPort(kit.library, repository.path) }
}

const everything = { type: 'workdir', stagedOnly: false, noUntracked: false } as const
/**
 * Counts from 0: `numbered(3)` is '0\n1\n2\n'. `change` can replace single lines by their number.
 */
const numbered = (count: number, change: (line: number) => string = String) =>
  Array.from({ length: count }, (_, line) => `${change(line)}\n`).join('')

test('commits made of single hunks add up to the captured tree, whatever the files hold', async () => {
  // Every file is a case of its own. In `alike` all lines are equal, so the context can't tell
  // where a hunk belongs. Others have CRLF, no newline at the end, or a name that git quotes.
  const { repository, git } = await openRepository({
    alike: 'same\n'.repeat(90),
    'old name.txt': numbered(60),
    crlf: 'one\r\ntwo\r\n',
    open: 'no end',
    script: numbered(40),
    linked: 'text\n',
    folder: 'a file\n',
    'é"q.txt': numbered(5),
  })
  const { path } = repository
  // Written as bytes, because a lone `\xe9` is not valid UTF-8 and would not survive being handled
  // as such text.
  writeFileSync(join(path, 'latin'), Buffer.from('caf\xe9\n', 'latin1'))
  writeFileSync(join(path, 'image'), Buffer.from([0, 1, 2, 255]))
  await repository.commit({})

  const alike = 'same\n'.repeat(90).split('\n')
  // From the bottom up, so that an insertion doesn't shift the places of those still to come. They
  // are far enough apart to become three hunks.
  alike.splice(70, 0, 'third')
  alike.splice(40, 0, 'second', 'same', 'same')
  alike.splice(10, 0, 'first')
  await repository.git('mv', 'old name.txt', 'new name.txt')
  rmSync(join(path, 'linked'))
  rmSync(join(path, 'folder'))
  writeFiles(path, {
    alike: alike.join('\n'),
    'new name.txt': numbered(60, (line) => (line % 25 === 3 ? `changed ${line}` : String(line))),
    crlf: 'one\r\nchanged\r\n',
    open: 'still no end',
    script: numbered(40, (line) => (line % 30 === 1 ? 'changed' : String(line))),
    'folder/inside': 'now a folder\n',
    'é"q.txt': numbered(4),
    empty: '',
  })
  symlinkSync('alike', join(path, 'linked'))
  chmodSync(join(path, 'script'), 0o755)
  writeFileSync(join(path, 'latin'), Buffer.from('caf\xe9 \xfc\n', 'latin1'))
  writeFileSync(join(path, 'image'), Buffer.from([0, 9, 2, 255, 7]))
  // Kept to show later that capturing and building leave the index and the files alone.
  const before = await repository.git('status', '--porcelain')

  const { hunks, finalTreeSha, snapshot } = await captureComposeChanges(git, everything)
  expect(hunks.filter(({ fileName }) => fileName === 'alike')).toHaveLength(3)
  const inseparable = findInseparable(hunks)
  // A file can't exist beside a folder of the same name, and a file that became a link is a
  // deletion and a creation of one path. Neither pair could be committed in halves.
  expect(inseparable.map((group) => group.map(({ fileName }) => fileName).toSorted())).toEqual([
    ['folder', 'folder/inside'],
    ['linked', 'linked'],
  ])
  // Backwards, so that no hunk meets its file as the diff saw it.
  const groups = [...inseparable, ...hunks.filter((hunk) => !inseparable.flat().includes(hunk)).map((hunk) => [hunk])]
  const commits = groups.toReversed().map((group, at) => ({
    id: `c${at}`,
    message: `Part ${at}`,
    hunkIndices: group.map(({ index }) => index).toReversed(),
  }))
  const built = await buildPlanCommits(git, {
    baseSha: snapshot.baseSha,
    commits,
    hunks,
    signing: { enabled: false },
  })
  // Compares with the tree that was captured; the lines below ask git for the same, independently
  // of the code under test.
  verifyComposed(built, finalTreeSha)
  const { headSha } = built
  expect(await repository.git('rev-parse', `${headSha}^{tree}`)).toBe(finalTreeSha)
  expect(await repository.git('rev-list', '--count', `HEAD..${headSha}`)).toBe(String(commits.length))
  expect(await repository.git('status', '--porcelain')).toBe(before)
  // Comes last because it changes the index. What git stages by itself has to be the very tree
  // that was captured.
  await repository.git('add', '--all')
  expect(await repository.git('write-tree')).toBe(finalTreeSha)
})

test('a file that became a folder of many files is held together without a pause', () => {
  // A bare hunk without content: the name and the mode line in the header are what sets these
  // apart. `mode` is 'new' or 'deleted'.
  const file = (fileName: string, mode: string, index: number): ComposeHunk => ({
    index,
    fileName,
    diffHeader: `diff --git a/${fileName} b/${fileName}\n${mode} file mode 100644`,
    hunkHeader: '',
    content: '',
    additions: 0,
    deletions: 0,
    isRename: false,
    isBinary: false,
  })
  // Large enough that comparing every file with every other, some 10,000,000,000 times, would be
  // noticed as a pause.
  const count = 100_000
  const within = Array.from({ length: count }, (_, at) => file(`folder/${at}`, 'new', at + 1))
  const [group, ...others] = findInseparable([file('folder', 'deleted', 0), ...within, file('other', 'new', count + 1)])
  // The deleted file and the 100,000 within the folder make 100,001. `other` depends on nothing,
  // so it forms no group.
  expect([group?.length, others]).toEqual([count + 1, []])
})

/** Plans one commit for each file, named after it. */
async function openComposition(files: Files, source: ApplyComposeRequest['source'] = everything) {
  const { repository, git } = await openRepository(files)
  // Captures afresh on each call. The id of a commit is its file name, which lets tests pick
  // commits with `applyCommitIds: ['b']`.
  const plan = async () => {
    const { hunks, snapshot } = await captureComposeChanges(git, source)
    const commits = [...Map.groupBy(hunks, ({ fileName }) => fileName)].map(([id, own]) => ({
      id,
      message: `Change ${id}`,
      explanation: '',
      hunkIndices: own.map(({ index }) => index),
    }))
    // The name is empty because commits that stay on their branch need none. Tests with a `branch`
    // target fill it in.
    return { snapshot, plan: { branches: [{ id: 'default', name: '', title: '', description: '', commits }] } }
  }
  const signing = { enabled: false }
  return {
    repository,
    git,
    plan,
    // `more` is spread last, so a test can replace the plan, the snapshot or the git port. What it
    // leaves out is captured at the moment of the call.
    apply: async (target: ApplyComposeRequest['target'], more: Partial<ApplyComposeRequest> = {}) =>
      applyCompose({ git, source, target, signing, ...(await plan()), ...more }),
    undo: (manifestId: string, force = false) => applyUndoManifest({ git, manifestId, force }),
    state: () => repository.git('status', '--porcelain', '--branch'),
    log: (range: string) => repository.git('log', '--format=%s', range),
  }
}

test('a composed file comes back also where git shows no untracked files', async () => {
  const { repository, apply, undo } = await openComposition({ a: '1\n' })
  // With this setting `git status` keeps quiet about new files, so a capture that went by the
  // default listing would miss `draft`.
  await repository.git('config', 'status.showUntrackedFiles', 'no')
  writeFiles(repository.path, { draft: 'mine\n' })
  const { undoId } = await apply({ type: 'head' })
  expect((await undo(undoId)).warnings).toEqual([])
  expect(readFileSync(join(repository.path, 'draft'), 'utf8')).toBe('mine\n')
})

test('what was staged before its file was deleted comes back staged', async () => {
  const { repository, apply, undo, state } = await openComposition({ a: '1\n', b: '1\n', c: '1\n' })
  // Sets up four cases: `a` is staged and then deleted, `b` is deleted without staging, `c` is
  // changed but not staged, and `draft` is new, staged and then deleted.
  writeFiles(repository.path, { a: '2\n', c: '2\n', draft: 'mine\n' })
  await repository.git('add', 'a', 'draft')
  for (const name of ['a', 'b', 'draft']) rmSync(join(repository.path, name))
  const { undoId } = await apply({ type: 'head' })
  expect((await undo(undoId)).warnings).toEqual([])
  // The first column is the index, the second the files: `MD` is a staged change whose file is
  // gone, and `AD` the same for a new file.
  expect(await state()).toBe('## main\nMD a\n D b\n M c\nAD draft')
  // Reads from the index, the one place where these contents still are.
  expect(await repository.git('show', ':a', ':draft')).toBe('2\nmine')
})

test('uncommitted changes become commits without a file being touched, and come back', async () => {
  const { repository, apply, undo, log, state } = await openComposition({ a: '1\n', b: '1\n' })
  writeFiles(repository.path, { a: '2\n', b: '2\n', c: 'new\n' })
  await repository.git('add', 'b')
  const first = await repository.git('rev-parse', 'HEAD')

  // Git's own lock on the index. While it exists, applying has to fail before HEAD or the index
  // has changed.
  writeFiles(repository.path, { '.git/index.lock': '' })
  await expect(apply({ type: 'head' })).rejects.toMatchObject({ code: 'INDEX_LOCKED' })
  rmSync(join(repository.path, '.git/index.lock'))
  expect([await repository.git('rev-parse', 'HEAD'), await state()]).toEqual([first, '## main\n M a\nM  b\n?? c'])

  // Another repository within this one is no change of it, and nobody could commit it.
  await repository.git('init', '--quiet', 'inner')
  writeFiles(repository.path, { 'inner/file': '' })
  expect((await undo((await apply({ type: 'head' })).undoId)).warnings).toEqual([])
  // `inner/` is still listed as untracked: it was neither committed nor lost on the way there and
  // back.
  expect(await state()).toBe('## main\n M a\nM  b\n?? c\n?? inner/')
  rmSync(join(repository.path, 'inner'), { recursive: true })

  // Commits `c` alone. Hunks 0 and 1 belong to `a` and `b`, which stay uncommitted, `b` still
  // staged.
  const partly = await apply({ type: 'head' }, { applyCommitIds: ['c'] })
  expect([partly.appliedCommitIds, partly.unappliedHunkIndices]).toEqual([['c'], [0, 1]])
  expect(await state()).toBe('## main\n M a\nM  b')
  const { undoId } = await apply({ type: 'head' })
  // The newest comes first: `c` was committed by the previous call, then `a` and `b` by this one.
  expect([await log(`${first}..`), await state()]).toEqual(['Change b\nChange a\nChange c', '## main'])

  // A later commit moves the branch, which is the first reason to refuse the undo.
  await repository.commit({ later: '' }, 'Later')
  await expect(undo(undoId)).rejects.toThrow("Branch 'main' has been modified since the operation")
  // Takes the branch back but leaves `later` staged, so now the second check has to refuse, the
  // one for changes.
  await repository.git('reset', '--quiet', '--soft', 'HEAD~')
  await expect(undo(undoId)).rejects.toThrow('has changes made after the operation')
  await repository.git('reset', '--quiet', '--hard')
  // Deletes all objects that no ref reaches. The undo below works only if its refs have held on to
  // what it restores.
  await repository.git('gc', '--quiet', '--prune=now')
  expect((await undo(undoId)).warnings).toEqual([])
  expect(await state()).toBe('## main\n M a\nM  b')
  // The older composition is undone after the newer one, which leads back to the very beginning,
  // with `c` untracked again.
  expect(await undo(partly.undoId)).toMatchObject({ restoredWorkdir: true, warnings: [] })
  expect([await state(), await repository.git('rev-parse', 'HEAD')]).toEqual(['## main\n M a\nM  b\n?? c', first])
  // An undo that was used takes its ref along.
  expect(await repository.git('for-each-ref', '--format=%(refname)', 'refs/undo')).not.toContain(undoId)
})

test('a change keeps the author of most of its lines, and names the others', async () => {
  const source = { type: 'branch', name: 'topic', mergeTarget: 'main' } as const
  const { repository, git } = await openComposition({ a: '1\n' }, source)
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Made under the default identity of the test repository, before the name is changed to Grace.
  await repository.commit({ b: '1\n2\n', c: '1\n' })
  await repository.git('config', 'user.name', 'Grace')
  await repository.git('config', 'user.email', 'grace@example.com')
  await repository.commit({ b: '1\n2\n3\n4\n5\n', c: '1\n2\n' })
  const { hunks } = await captureComposeChanges(git, source)
  const [ada, grace] = ['Ada Lovelace', 'Grace'].map((name) => expect.objectContaining({ name }))
  // In `b`, Grace wrote 3 of 5 lines and becomes the author. In `c` it is one line each, and the
  // tie goes to Ada, who came first.
  expect(hunks).toMatchObject([
    { fileName: 'b', author: grace, coAuthors: [ada] },
    { fileName: 'c', author: ada, coAuthors: [grace] },
  ])
})

test('rewritten commits take along what is built on them, and refuse what would keep the old ones', async () => {
  const source = { type: 'branch', name: 'topic', mergeTarget: 'main' } as const
  const { repository, git, apply, undo, log } = await openComposition({ a: '1\n' }, source)
  await repository.git('switch', '--quiet', '--create', 'topic')
  // The trailer has to reach the new commits, which is checked further down.
  await repository.commit({ b: '1\n', c: '1\n' }, 'First\n\nCo-authored-by: Grace <grace@example.com>')
  // Points at a commit in the middle of the branch. After regrouping no commit corresponds to it,
  // so applying refuses.
  await repository.git('tag', 'within')
  await repository.commit({ b: '2\n' }, 'Second')
  await repository.git('switch', '--quiet', '--create', 'above')
  await repository.commit({ d: '1\n' }, 'Above')
  // An offset of its own, so that a date which was converted on the way to the new commit would
  // show.
  const written = '2024-05-05T10:00:00+05:30'
  await repository.git('commit', '--quiet', '--amend', '--no-edit', '--date', written)
  // An annotated tag is an object that names its commit, so it has to be written anew to follow
  // `above`.
  await repository.git('tag', '-a', '-m', 'Release notes', 'v1')
  await repository.git('switch', '--quiet', 'topic')
  // An uncommitted change to a file that no commit of `topic` touches. It has to outlast the
  // rewriting and the undo.
  writeFiles(repository.path, { a: 'edited\n' })

  await expect(apply({ type: 'auto' })).rejects.toThrow('  - refs/tags/within → ')
  await repository.git('tag', '--delete', 'within')
  // Leaves the branch after its first commit. Unlike `above`, which stands on the tip, it has no
  // place to go to.
  await repository.git('branch', 'fork', 'topic~')
  await repository.git('switch', '--quiet', 'fork')
  await repository.git('commit', '--quiet', '--allow-empty', '-m', 'Fork')
  await repository.git('switch', '--quiet', 'topic')
  await expect(apply({ type: 'auto' })).rejects.toThrow('Interior fork(s) detected')
  await repository.git('branch', '-D', 'fork')
  // Applying a part needs the tip of the source to be checked out, and here the branch above it
  // is.
  await repository.git('switch', '--quiet', 'above')
  await expect(apply({ type: 'auto' }, { applyCommitIds: ['b'] })).rejects.toThrow("HEAD to be at the source's tip")

  await repository.git('switch', '--quiet', 'topic')
  // Now HEAD is right, but `above` and `v1` contain commits of which only a part would be written.
  await expect(apply({ type: 'auto' }, { applyCommitIds: ['b'] })).rejects.toThrow('above, v1 have the commits')
  await repository.git('switch', '--quiet', 'above')

  // For `v1` this gives the tag object and not its commit, so the undo has to bring back that
  // object too.
  const tips = () => repository.git('rev-parse', 'topic', 'above', 'v1', 'main')
  const before = await tips()
  const { undoId } = await apply({ type: 'auto' })
  // Asked from the tag, which shows that it moved along: 'Above' now stands on the regrouped
  // commits.
  expect(await log('main..v1')).toBe('Above\nChange c\nChange b')
  expect(await repository.git('log', '-1', '--format=%aI', 'above')).toBe(written)
  // Still an annotated tag with its message, not a light one on the new commit.
  expect([
    await repository.git('cat-file', '-t', 'v1'),
    await repository.git('tag', '-l', '--format=%(contents)', 'v1'),
  ]).toEqual(['tag', 'Release notes\n'])
  expect(await repository.git('log', '-1', '--format=%an %(trailers:key=Co-authored-by,valueonly)', 'topic')).toContain(
    'Grace',
  )
  // The branch that is checked out was itself moved, yet HEAD stays on it and the edit in `a` is
  // untouched.
  expect(await repository.git('status', '--porcelain', '--branch')).toBe('## above\n M a')
  expect((await undo(undoId)).warnings).toEqual([])
  expect([await tips(), await repository.git('status', '--porcelain')]).toEqual([before, ' M a'])
  expect(await git.exec(['diff', 'topic', 'above', '--name-only'])).toBe('d\n')
})

test('what goes to new branches leaves the files only if it is told to, and alone', async () => {
  const { repository, apply, plan, undo, state, log } = await openComposition({ a: '1\n', b: '1\n' })
  writeFiles(repository.path, { a: '2\n', b: '2\n', c: 'new\n' })
  const { plan: planned } = await plan()
  const [first] = planned.branches
  // A copy of the planned branch under a new name, with just the commits for the given files.
  const named = (name: string, ids: string[]) => ({
    ...first!,
    id: name,
    name,
    commits: first!.commits.filter(({ id }) => ids.includes(id)),
  })
  const branches = [named('one', ['a', 'c']), named('two', ['b'])]
  const kept = await apply({ type: 'branch', preserveOriginal: true }, { plan: { branches } })
  expect([await log('main..one'), await log('main..two')]).toEqual(['Change c\nChange a', 'Change b'])
  // With the original preserved, the changes are on the new branches and still uncommitted here.
  expect(await state()).toBe('## main\n M a\n M b\n?? c')
  // A file made later doesn't stand in the way, since undoing this composition only has to remove
  // branches.
  writeFiles(repository.path, { later: '' })
  await undo(kept.undoId)
  expect([await state(), await repository.git('branch')]).toEqual(['## main\n M a\n M b\n?? c\n?? later', '* main'])

  rmSync(join(repository.path, 'later'))
  // Git can't hold a branch `taken` beside `taken/by`, as the one name would have to be both a ref
  // and a folder of refs.
  await repository.git('branch', 'taken')
  const clash = { plan: { branches: [{ ...first!, name: 'taken/by' }] } }
  await expect(apply({ type: 'branch', preserveOriginal: false }, clash)).rejects.toThrow(
    "'taken/by' can't be made beside the branch 'taken'",
  )
  // Moves `b` and `c` but not `a`, so only the change to `a` may be left in the files.
  const some = { plan: { branches: [{ ...first!, name: 'moved' }] }, applyCommitIds: ['b', 'c'] }
  const moved = await apply({ type: 'branch', preserveOriginal: false }, some)
  expect([await state(), await log('main..moved')]).toEqual(['## main\n M a', 'Change c\nChange b'])
  // `a` was not moved, yet an edit to it stops the undo. Writing the former content back lets it
  // through, so it is the content that counts.
  writeFiles(repository.path, { a: '3\n' })
  await expect(undo(moved.undoId)).rejects.toThrow('has changes made after the operation')
  writeFiles(repository.path, { a: '2\n' })
  expect((await undo(moved.undoId)).warnings).toEqual([])
  expect(await state()).toBe('## main\n M a\n M b\n?? c')
  // Both compositions are undone by now, so no ref of theirs may be left.
  expect(await repository.git('for-each-ref', 'refs/orvane', 'refs/undo')).toBe('')
})

test('no file is taken out where another one would have to come back under a folder that stays', async () => {
  // Leaves out untracked files, so `b/draft` is no part of the plan and has to stay where it is.
  const source = { type: 'workdir', stagedOnly: false, noUntracked: true } as const
  const { repository, plan, apply, state } = await openComposition({ a: '1\n', b: '1\n' }, source)
  rmSync(join(repository.path, 'b'))
  // `b` is now a folder. Taking its deletion out of the working copy would mean restoring the file
  // `b` in the same place.
  writeFiles(repository.path, { a: '2\n', 'b/draft': 'mine\n' })
  const before = await state()
  const [whole] = (await plan()).plan.branches
  const moved = { plan: { branches: [{ ...whole!, name: 'moved' }] } }
  await expect(apply({ type: 'branch', preserveOriginal: false }, moved)).rejects.toThrow('Keep the original')
  // `a` could have been put back without trouble. That it still holds '2\n' shows that the refusal
  // came before any file was written.
  expect([await state(), readFileSync(join(repository.path, 'a'), 'utf8')]).toEqual([before, '2\n'])
})

test('a branch is parted in two around uncommitted changes, unless they are in what leaves it', async () => {
  const source = { type: 'branch', name: 'topic', mergeTarget: 'main' } as const
  const { repository, plan, apply, undo, state } = await openComposition({ a: '1\n' }, source)
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ b: '1\n', c: '1\n' }, 'Both')
  const before = await repository.git('rev-parse', 'topic')
  const [whole] = (await plan()).plan.branches
  // Parts the one commit by file: `b` goes to `other`, while `c` stays on `topic`, which is
  // rewritten.
  const branches = ['b', 'c'].map((id) => ({
    ...whole!,
    id,
    name: id === 'c' ? 'topic' : 'other',
    commits: whole!.commits.filter((commit) => commit.id === id),
  }))
  const part = () => apply({ type: 'branch', preserveOriginal: false }, { plan: { branches } })
  // The edit is in a file that leaves `topic`, so there would be nothing here for it to be a
  // change of.
  writeFiles(repository.path, { b: '2\n' })
  await expect(part()).rejects.toThrow('are in files that go to another branch')
  // Back to the committed content of `b`. The changes left are in `a` and `d`, which neither
  // branch takes away.
  writeFiles(repository.path, { a: '2\n', b: '1\n', d: '' })
  const { undoId } = await part()
  // `b` is gone from the index, and the uncommitted changes are as they were.
  expect([await state(), await repository.git('ls-files')]).toEqual(['## topic\n M a\n?? d', 'a\nc'])
  expect((await undo(undoId)).warnings).toEqual([])
  expect([await state(), await repository.git('rev-parse', 'HEAD')]).toEqual(['## topic\n M a\n?? d', before])
})

// `meanwhile` lists git commands that run while applying is under way. The last case commits the
// very change that is being moved.
test.each<{ name: string; meanwhile: string[][]; target: ApplyComposeRequest['target'] }>([
  { name: 'a commit', meanwhile: [['commit', '--quiet', '-m', 'Meanwhile', 'b']], target: { type: 'head' } },
  { name: 'another branch', meanwhile: [['switch', '--quiet', '--create', 'other']], target: { type: 'head' } },
  {
    name: 'a commit of what moves elsewhere',
    meanwhile: [['commit', '--quiet', '-m', 'Meanwhile', 'a']],
    target: { type: 'branch', preserveOriginal: false },
  },
])('$name, made while the new commits are built, is never overrun', async ({ meanwhile, target }) => {
  const { repository, git, plan, apply } = await openComposition({ a: '1\n', b: '1\n' })
  writeFiles(repository.path, { a: '2\n' })
  const planned = await plan()
  // The `branch` target needs a name, and the plan comes without one.
  planned.plan.branches[0]!.name = 'moved'
  let seen = ''
  const state = async () =>
    (await repository.git('for-each-ref', 'refs/heads')) + (await repository.git('status', '--porcelain', '--branch'))
  // Stands in for the port's `exec` to interrupt at the first `commit-tree`, when applying has
  // begun but no ref has moved. `seen` being set keeps it from happening twice.
  const exec: typeof git.exec = async (args, options) => {
    if (args.includes('commit-tree') && !seen) {
      // `b` is unchanged up to here, and git would refuse a commit without changes. `a` has been
      // edited already.
      if (meanwhile[0]!.at(-1) === 'b') writeFiles(repository.path, { b: '2\n' })
      for (const command of meanwhile) await repository.git(...command)
      seen = await state()
    }
    return git.exec(args, options)
  }
  await expect(apply(target, { ...planned, git: { ...git, exec } })).rejects.toThrow('HEAD changed from')
  // Refs, index and files have to be exactly as the other party left them.
  expect(await state()).toBe(seen)
  expect(seen).not.toBe('')
})
