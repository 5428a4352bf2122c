/*
 * Checks on real git repositories that stored facts stay with the right repository, worktree or
 * branch. Two tests unplug a mounted drive, so that a repository is missing while its linked
 * worktree remains, and then offer a copy at another path. A third does the same with a copied
 * disk image and a stub database. The tests on branches rename them with plain git and wait for
 * the stored facts to turn up under the new name. Rows are polled for after a sweep, not read just
 * once.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { maybeMovedCode, type RepoRecord } from '#common/repositories/catalog.ts'
import type { CodedError } from '#common/server/coded-error.ts'
import { openSettlingGitPage } from '#backend/server/handlers/git/testing/git-page.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { recognizeRepository } from './former-repository.ts'
import { readGitDirId } from './git-dir-ids.ts'

/** Whether this process may mount a drive. */
const canMount = process.platform === 'linux' && process.getuid?.() === 0

/** A file system of its own, which is gone from `path` while it is unplugged, and keeps what is on it. */
function openDrive() {
  const folder = temporaryFolder()
  const [store, path] = ['store', 'drive'].map((name) => join(folder.path, name)) as [string, string]
  for (const place of [store, path]) mkdirSync(place)
  // A tmpfs loses its content with its last mount. So it stays mounted at `store`, and only the
  // bind mount at `path` comes and goes.
  execFileSync('mount', ['-t', 'tmpfs', 'none', store])
  const drive = {
    path,
    plug: () => void execFileSync('mount', ['--bind', store, path]),
    // Detaches the mount even while a process still has a file or its working directory there,
    // where a plain `umount` would fail as busy.
    unplug: () => void execFileSync('umount', ['--lazy', path]),
  }
  drive.plug()
  onTestFinished(() => {
    // The drive may be unplugged by now, and `execFileSync` throws when a command fails, so a
    // failed `umount` is swallowed. Both mounts must be gone before the folder is removed. The
    // place reaches the shell as `$0`, so it needs no escaping.
    for (const place of [path, store]) execFileSync('sh', ['-c', 'umount --lazy "$0" 2>/dev/null || true', place])
    folder[Symbol.dispose]()
  })
  return drive
}

/**
 * Throws when the program exits with an error, so a failed step of the setup ends the test there.
 */
const run = (program: string, ...args: string[]) => void execFileSync(program, args)

/**
 * `asks` is whether adding the copy must first be refused with the question if the repository was
 * moved. `cp -a` takes along the worktree folders in `.git` and the logs.
 */
const copies = [
  { name: 'cp', asks: true, copy: (from: string, to: string) => run('cp', '-a', from, to) },
  {
    name: 'a mirror',
    // It has neither the worktrees nor the history of HEAD.
    asks: false,
    copy: (from: string, to: string) => {
      // A mirror is bare. Cloned into `.git` and then told that it isn't bare, it passes for the
      // repository of the folder `to`, though no files are checked out there.
      run('git', 'clone', '--quiet', '--mirror', from, `${to}/.git`)
      run('git', '-C', to, 'config', 'core.bare', 'false')
    },
  },
]

/** A trusted repository on a drive, with a worktree that isn't on it. */
async function openOnDrive() {
  const page = await openSettlingGitPage()
  const { app, root, repository, path, folder } = page
  const drive = openDrive()
  const original = join(drive.path, 'shop')
  run('cp', '-a', path, original)
  const { id: repoId } = await app.addRepo({ path: original })
  await app.trustLocations([{ kind: 'repo', id: repoId }])
  // This lies beside the drive, so it is still there after an unplug, but its `.git` file then
  // points to a folder that is gone.
  const worktree = join(folder, 'topic')
  await repository.git('-C', original, 'worktree', 'add', '--quiet', '-b', 'topic', worktree)
  await root.discovery.sweep(repoId)
  await expect.poll(() => root.db.listWorktrees(repoId)).toHaveLength(2)
  const code = join(folder, 'code')
  mkdirSync(code)
  await app.setSetting('defaultRepositoriesRoot', '"~/code"')
  return { ...page, drive, original, repoId, worktree, code }
}

test.runIf(canMount).each(copies)(
  'a backup by $name, met while the drive of its repository is away, takes nothing of that',
  async ({ copy, asks }) => {
    const { app, git, root, repository, drive, original, repoId, worktree, code } = await openOnDrive()
    const backup = join(code, 'shop')
    // The copy is made before the commit below, so it knows an older `topic`. Were the worktree
    // tied to it, `HEAD` would differ from `head`, and `later` would show as untracked, because
    // the index of a linked worktree lies in its repository.
    copy(original, backup)
    writeFiles(worktree, { later: 'the agent went on' })
    await repository.git('-C', worktree, 'add', '--all')
    await repository.git('-C', worktree, 'commit', '--quiet', '--message', 'Later')
    const head = await repository.git('-C', worktree, 'rev-parse', 'HEAD')
    // The file names the worktree's folder in the repository on the drive. It is compared as a
    // whole later, to show that nothing pointed it at the backup.
    const pointer = readFileSync(join(worktree, '.git'), 'utf8')
    drive.unplug()

    await app.rescanDefaultRepositoriesRoot()
    // Turns the rejection into a value, so that one comparison serves both copies: the question
    // for `cp`, and null for the mirror, which is added right here.
    const refusal = await app.addRepo({ path: backup }).then(
      () => null,
      ({ code, data }: CodedError) => ({ code, data }),
    )
    const { name } = root.db.getRepos().find(({ id }) => id === repoId)!
    const question = { code: maybeMovedCode, data: { repoId, name, formerPath: original, path: backup } }
    expect(refusal).toEqual(asks ? question : null)
    // Null answers that this is no moved repository, so the backup gets an entry of its own beside
    // the missing one.
    const { id: backupId } = await app.addRepo({ path: backup, movedFrom: null })
    await app.trustLocations([{ kind: 'repo', id: backupId }])
    await root.discovery.sweep(backupId)
    // The `cp` backup also lists the worktree `topic` in its `.git`, but may not claim it.
    await expect.poll(() => root.db.listWorktrees(backupId).map(({ path }) => path)).toEqual([backup])
    await expect(git.deleteWorktree(backup, backupId, worktree, { force: true })).rejects.toThrow(/delete|worktree/i)
    expect((await app.getRepos()).find(({ id }) => id === repoId)).toMatchObject({ path: original })
    expect(readFileSync(join(worktree, '.git'), 'utf8')).toBe(pointer)

    drive.plug()
    await root.discovery.sweep(repoId)
    expect(await repository.git('-C', worktree, 'rev-parse', 'HEAD')).toBe(head)
    expect((await git.status(worktree)).untracked).toEqual([])
  },
)

// A git directory is known by its inode number and birth time. Both are kept in the file system
// itself, so a copy of the whole image has the same ones, and the id alone can't tell a moved
// folder from a copied one.
test.runIf(canMount)('a copy on the image of a disk that is unplugged is not taken for what was moved', async () => {
  const folder = temporaryFolder()
  const [image, backup, disk, other] = ['image', 'backup', 'disk', 'other'].map((name) => join(folder.path, name)) as [
    string,
    string,
    string,
    string,
  ]
  onTestFinished(() => {
    for (const place of [disk, other]) run('sh', '-c', 'umount --lazy "$0" 2>/dev/null || true', place)
    folder[Symbol.dispose]()
  })
  for (const place of [disk, other]) mkdirSync(place)
  writeFileSync(image, '')
  // The file system gets its size from the file: 8 * 2 ** 20 is 8,388,608 bytes.
  truncateSync(image, 8 * 2 ** 20)
  run('mkfs.ext4', '-q', image)
  run('mount', '-o', 'loop', image, disk)
  const [shop, moved] = [join(disk, 'shop'), join(disk, 'moved')]
  mkdirSync(join(shop, '.git'), { recursive: true })
  const repo = { id: 'shop', path: shop } as RepoRecord
  // Read before the rename, as an id that was stored earlier would be.
  const gitDirId = await readGitDirId(join(shop, '.git'))
  const db = { getRepos: () => [repo], getRepoGitDirId: () => gitDirId!, listWorktrees: () => [] }
  const recognize = async (path: string) => (await recognizeRepository(db, join(path, '.git'))).is
  renameSync(shop, moved)
  expect(await recognize(moved)).toBe('same')

  // Not lazy, unlike the clean-up: the file system must be written out to the image before that is
  // copied.
  run('umount', disk)
  copyFileSync(image, backup)
  run('mount', '-o', 'loop', backup, other)
  // The former path is missing and the id matches, just as after the rename above, but now the
  // disk is merely away.
  expect(await recognize(join(other, 'moved'))).toBe('unclear')
})

test.runIf(canMount)(
  'a repository that a person says was moved to another drive keeps its tasks and worktrees',
  async () => {
    const { app, git, root, repository, drive, original, repoId, worktree, code } = await openOnDrive()
    // This worktree lies within the repository and is copied along with it, so its `.git` file and
    // the repository's record of it both name former places. For `topic`, which stays where it is,
    // only the `.git` file does.
    await repository.git('-C', original, 'worktree', 'add', '--quiet', '-b', 'inner', 'trees/inner')
    await root.discovery.sweep(repoId)
    await expect.poll(() => root.db.listWorktrees(repoId)).toHaveLength(3)
    // The id of a worktree depends on its place and changes with the move. Each task is therefore
    // named after its branch, by which the pairs are checked later.
    const tasks = root.db.listWorktrees(repoId).map(({ id, branch }) => {
      const task = root.db.createTask({ name: branch!, prompt: '' })
      root.db.addTaskWorktree(task.id, repoId, id, branch, {})
      return task.id
    })
    const moved = join(code, 'shop')
    run('cp', '-a', original, moved)
    drive.unplug()
    await app.rescanDefaultRepositoriesRoot()
    expect((await app.getRepos()).some(({ path }) => path === moved)).toBe(false)

    // The answer names the former repository, so its id stays, while trust is withdrawn until it
    // is given for the new place.
    expect(await app.addRepo({ path: moved, movedFrom: repoId })).toMatchObject({
      id: repoId,
      path: moved,
      trusted: false,
    })
    await app.trustLocations([{ kind: 'repo', id: repoId }])
    const found = await git.discoverWorktrees(moved, repoId)
    expect(found.map(({ path }) => path).toSorted()).toEqual([moved, join(moved, 'trees/inner'), worktree].toSorted())
    const taskOf = new Map(tasks.map((id) => [root.db.getTaskName(id), id]))
    expect(found.map(({ id }) => root.db.boundTaskIds(id))).toEqual(found.map(({ branch }) => [taskOf.get(branch!)]))
    // Git fails here if a `.git` file still leads to the unplugged drive.
    for (const { path, branch } of found)
      expect(await repository.git('-C', path, 'status', '--short', '--branch')).toMatch(`## ${branch}`)
  },
)

test('what is known of a branch and of its update goes along when an agent renames it', async () => {
  const { root, repository, path, repoId, connect } = await openSettlingGitPage()
  const { sync } = connect('owner')
  await repository.git('switch', '--quiet', '--create', 'topic')
  // The tip before the rebase, to which the undo at the end must return under the branch's new
  // name.
  const before = await repository.commit({ mine: '' })
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ theirs: '' })
  await repository.git('switch', '--quiet', 'topic')
  const { resultSha } = await sync.run(path, { type: 'rebase', target: 'main' })
  await sync.apply(path, 'topic', resultSha)
  await root.lib.forRepo(path).branches.storeUserMergeTargetBranchName('topic', 'origin/release')
  const other = join(path, '../other')
  await repository.git('worktree', 'add', '--quiet', '-b', 'upper', other)
  // Here the renamed branch is the stored value, not the name that something is stored under. The
  // planned place below holds it in the same way.
  await root.lib.forRepo(path).branches.storeBaseBranchName('upper', 'topic')

  const task = root.db.createTask({ name: 'Task', prompt: '' })
  const reclaimed = await repository.addWorktree('later')
  await root.discovery.sweep(repoId)
  const later = await vi.waitUntil(() => root.db.listWorktrees(repoId).find((row) => row.path === reclaimed))
  root.db.addTaskWorktree(task.id, repoId, later.id, 'later', {})
  root.db.saveTaskPlannedPlace(task.id, repoId, { branchName: 'new', baseBranch: 'topic' })
  await repository.git('worktree', 'remove', reclaimed)
  await root.discovery.sweep(repoId)
  // The row is gone before its branch is renamed, and must follow all the same. Git logs whole
  // seconds: if the folder is missed at 10.4 s and the rename at 10.9 s is logged as 10, the row
  // still counts as earlier, since 10.4 is less than 10 + 1.
  await expect.poll(() => root.db.getWorktree(later.id)?.goneAt).toBeTruthy()

  await repository.git('branch', '-m', 'topic', 'better')
  await repository.git('branch', '-m', 'later', 'soon')
  await root.discovery.sweep(repoId)
  await expect.poll(async () => (await sync.status(path, 'better')).applied).toBe(true)
  const { branches } = root.lib.forRepo(path)
  expect([
    await branches.getStoredUserMergeTargetBranchName('better'),
    await branches.getBaseBranchName('upper'),
  ]).toEqual(['origin/release', 'better'])
  // The worktree that comes back is on the renamed branch, not on a new one of the old name.
  await expect.poll(() => root.db.getWorktree(later.id)?.branch).toBe('soon')
  expect(root.db.listTaskPlannedPlaces(task.id)[0]?.config).toEqual({ branchName: 'new', baseBranch: 'better' })
  await sync.undoApply(path, 'better', resultSha)
  expect(await repository.git('rev-parse', 'better')).toBe(before)
})

test('whoever opens a worktree finds the merge target of a branch that was renamed while nobody watched', async () => {
  const { repository, path, repoId, root, git } = await openSettlingGitPage()
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ mine: '' })
  await repository.git('branch', 'release', 'main')
  await repository.addRemote()
  await git.setMergeTarget(path, 'topic', 'origin/release')
  // By itself, after which it looks only when it is told of something.
  await expect.poll(() => root.db.listWorktrees(repoId), { timeout: 30_000 }).not.toEqual([])
  await repository.git('branch', '-m', 'topic', 'better')
  // No sweep is asked for after the rename. The declared interest is the only prompt.
  await git.declareInterest({ leaseId: 'page', worktreePaths: [path] })
  await expect.poll(() => git.getMergeTargetState(path, 'better')).toMatchObject({ effective: 'origin/release' })
})

test('a branch that was deleted is not taken for an earlier one of its name, which was renamed', async () => {
  const { root, repository, path, repoId } = await openSettlingGitPage()
  await repository.git('branch', 'work')
  await repository.git('branch', '-m', 'work', 'earlier')
  const log = join(path, '.git/logs/refs/heads/earlier')
  // Sets the time after the address in each log line, so that the rename is long past. Logged as
  // 1,700,000,000 s, it doesn't apply to a row of that name that went missing at 1,700,000,001 s
  // or later.
  writeFileSync(log, readFileSync(log, 'utf8').replace(/(?<=> )\d+/g, '1700000000'))

  // The second branch called `work`, which has nothing to do with the one that became `earlier`.
  const places = [await repository.addWorktree('work'), await repository.addWorktree('topic')]
  const rows = () => places.map((place) => root.db.listWorktrees(repoId).find((row) => row.path === place))
  await root.discovery.sweep(repoId)
  await expect.poll(() => rows().every(Boolean)).toBe(true)
  for (const place of places) await repository.git('worktree', 'remove', place)
  await root.discovery.sweep(repoId)
  await expect.poll(() => rows().every((row) => row?.goneAt)).toBe(true)
  await repository.git('branch', '-D', 'work')
  await repository.git('branch', '-m', 'topic', 'renamed')
  await root.discovery.sweep(repoId)
  // Waited for first, because the row of `work` would also look right if no rename had been
  // followed yet.
  await expect.poll(() => rows()[1]!.branch).toBe('renamed')
  expect(rows()[0]!.branch).toBe('work')
})
