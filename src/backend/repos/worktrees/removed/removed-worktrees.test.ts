/*
 * Runs removals of worktrees on real git repositories in temporary folders, and checks what is
 * kept, what comes back with a later worktree, and what goes in time. The usual path is to open a
 * repository with the worktree `topic`, write into it, remove it, and then look at the store or
 * put the kept files into a new checkout. A removal returns before the store is tidied, so tests
 * wait for a committed file to vanish from there, or for the store to be empty. A crash is staged
 * by moving git's entry back out of the store, a later start by another instance on the same
 * database.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { partialOf } from '#backend/foundation/files/move-whole.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { findRegisteredWorktree } from '../listing.ts'
import { removeWorktree } from '../removal.ts'
import { createRemovedWorktrees } from './removed-worktrees.ts'

/**
 * One day in milliseconds, 86,400,000, to move the clock by whole days.
 */
const dayMs = 24 * 60 * 60_000

/** A repository with the worktree `topic`, and what removes it. */
async function openWorktree() {
  const kit = createTestLibrary()
  const folder = temporaryFolder()
  const repository = await createRepository({
    '.gitignore': 'node_modules/\n*.env\ndata/\n',
    'edited.txt': 'old',
    'deep/same.txt': 'same',
    'hidden.txt': 'old',
  })
  // The database lies beside the data folder and not in it, so a test can rename that folder while
  // the database stays open.
  const db = openAppDatabase(join(folder.path, 'app.db'), { warn() {} })
  const releases: (() => unknown)[] = []
  // The order matters: the instances work on the database and the folders, so they are released
  // first, then the database is closed, and the folders go last.
  onTestFinished(() => {
    for (const release of releases) release()
    db.close()
    for (const each of [kit, folder, repository]) each[Symbol.dispose]()
  })
  const { library: lib, logger } = kit
  const dataDir = join(folder.path, 'data')
  const { id: repoId } = db.addRepo({ path: repository.path, name: 'repository', trusted: true })
  const repo = lib.forRepo(repository.path)
  // Another call makes another instance on the same database, and only notes how to release it.
  // Two can therefore be alive at once, unless the test goes through `restart`. A test that has
  // renamed the data folder passes the new path.
  const start = (from = dataDir) =>
    createRemovedWorktrees({ lib, db, dataDir: from, logger, onRelease: (release) => void releases.push(release) })
  const removed = start()
  const at = await repository.addWorktree('topic')
  const store = join(dataDir, 'removed-worktrees')
  // Gives paths relative to the store, at any depth. The filter looks at the start of the whole
  // path, so `.spare` at the top is left out, while `<folder>/files/.env` stays in the list.
  // Without that the store would never count as empty.
  const listStore = () =>
    readdirSync(store, { recursive: true, encoding: 'utf8' }).filter((name) => !name.startsWith('.'))
  return {
    repository,
    repoId,
    db,
    dataDir,
    lib,
    removed,
    start,
    /** Ends the back end and starts the next one, as a data folder has one at a time. */
    restart(this: void) {
      // Taking the functions out of the list keeps them from running a second time when the test
      // ends. The new start then adds its own.
      for (const release of releases.splice(0)) release()
      return start()
    },
    at,
    store,
    listStore,
    inWorktree: (...args: string[]) => repository.git('-C', at, ...args),
    async remove(this: void, isChecked = false) {
      const place = { repoId, path: at, worktree: await findRegisteredWorktree(repo, at) }
      // By default this is a removal that somebody has confirmed: forced, and free to lose
      // commits. With `isChecked` both are false, as when git was asked before and found nothing
      // to lose.
      const facts = { isForced: !isChecked, losesCommits: !isChecked, taskIds: ['task'] }
      await removeWorktree({ lib, removed }, repo, place, facts)
    },
    async putBack(this: void) {
      // Git makes the checkout first, with the committed files alone. What was kept is then sorted
      // into it, so a file that the branch has by now is already there.
      await repository.git('worktree', 'add', '--quiet', at, 'topic')
      await removed.putBack(repo, { repoId, path: at, branch: 'topic' })
    },
    // A missing file gives undefined instead of an error, so one comparison can cover files that
    // came back and files that did not.
    read: (name: string) => (existsSync(join(at, name)) ? readFileSync(join(at, name), 'utf8') : undefined),
  }
}

test('of a clean worktree nothing is left, and git has forgotten it', async () => {
  const { repository, at, store, listStore, remove, inWorktree } = await openWorktree()
  writeFiles(at, { 'node_modules/a/index.js': '', 'deep/__pycache__/a.pyc': '', 'deep/target/CACHEDIR.TAG': '' })
  // The new rules are committed below, so that git ignores the caches and the worktree has no
  // changes. What remains is what tools can make again, and that is not worth keeping.
  writeFiles(at, { '.gitignore': 'node_modules/\n__pycache__/\ntarget/\n' })
  await inWorktree('commit', '--quiet', '--all', '-m', 'Ignore')
  await remove(true)
  expect([existsSync(at), await repository.git('worktree', 'list')]).toEqual([
    false,
    expect.not.stringContaining('topic'),
  ])
  // `removeWorktree` starts `tidyUp` without awaiting it, so the store may still hold the whole
  // folder when the removal has returned.
  await vi.waitFor(() => expect(listStore()).toEqual([]))
  // The mask strips the file type from the mode. Only the owner may enter, because ignored files
  // such as `.env` end up in here.
  expect(statSync(store).mode & 0o777).toBe(0o700)
})

// The layouts decide where the index lies. With `--split-index` a part of it is in a
// `sharedindex.` file beside it, which the removal has to join first. The last case removes
// unforced although there are changes: a folder that can be moved aside is kept with them, so
// nothing has to be refused.
test.each([
  { name: 'changes that somebody agreed to lose', layout: '--no-split-index', isChecked: false },
  { name: 'changes in a worktree whose index has two files', layout: '--split-index', isChecked: false },
  {
    name: 'changes made and staged right after git had said that there are none',
    layout: '--no-split-index',
    isChecked: true,
  },
])('$name are there again with the worktree', async ({ layout, isChecked }) => {
  const { at, remove, putBack, read, inWorktree, listStore } = await openWorktree()
  // Git now leaves this file out of its status, so a change to it can't be found by asking for the
  // status alone.
  await inWorktree('update-index', '--assume-unchanged', 'hidden.txt')
  // One file for each way to differ from the commit: changed, changed but hidden from the status,
  // staged, untracked, ignored by name, and inside an ignored folder.
  const mine = {
    'edited.txt': 'new',
    'hidden.txt': 'mine',
    'staged.txt': 'staged',
    'deep/notes.txt': 'notes',
    'deep/.env': 'KEY=a',
    'data/rows/1.csv': '1',
  }
  writeFiles(at, mine)
  await inWorktree('add', 'staged.txt')
  await inWorktree('update-index', layout)
  await remove(isChecked)
  await putBack()
  expect(Object.fromEntries(Object.keys(mine).map((name) => [name, read(name)]))).toEqual(mine)
  // A committed file without changes comes from git's checkout, not from the store.
  expect(read('deep/same.txt')).toBe('same')
  // The store ends up empty only if no kept file found another one in its way.
  await vi.waitFor(() => expect(listStore()).toEqual([]))
})

test('what lay only in a submodule is there again with the worktree, wherever that is, and the others need no room', async () => {
  const { repository, repoId, lib, at, removed, remove, inWorktree, listStore } = await openWorktree()
  const library = await createRepository({ '.gitignore': '*.env\n', 'code.txt': 'old' })
  onTestFinished(() => library[Symbol.dispose]())
  // Git refuses by default to clone a submodule from a path on the same machine.
  const allowed = ['-c', 'protocol.file.allow=always']
  // A submodule is a repository of its own and does not read the config of the one around it, so
  // the author is given with the command.
  const identity = ['-c', 'user.name=Sam', '-c', 'user.email=sam@example.test']
  // The three differ in what they will hold: `clean` has nothing of its own, `libs/mine` gets a
  // commit, an edit and a new file, and `secret` only a file that git ignores.
  for (const name of ['clean', 'libs/mine', 'secret'])
    await inWorktree(...allowed, 'submodule', '--quiet', 'add', library.path, name)
  await inWorktree('commit', '--quiet', '-m', 'Submodules')
  const inMine = (folder: string, ...args: string[]) =>
    repository.git('-C', join(folder, 'libs/mine'), ...identity, ...args)
  // This commit is in no other repository. It lies in the submodule's git directory, which is part
  // of the worktree's entry in git, so it survives only if that is kept too.
  await inMine(at, 'commit', '--quiet', '--allow-empty', '-m', 'Only here')
  writeFiles(at, { 'libs/mine/code.txt': 'mine', 'libs/mine/new.txt': 'new', 'secret/.env': 'KEY=a' })
  await remove(true)
  // Waits until the submodule with nothing of its own is gone from the store, its folder as well
  // as its git directory, and until nothing lies under `discarded` any more.
  await vi.waitFor(() =>
    expect(listStore().some((name) => name.endsWith('clean') || name.includes('/discarded/'))).toBe(false),
  )
  expect(listStore().filter((name) => name.endsWith('.env'))).toHaveLength(1)

  const elsewhere = `${at}-elsewhere`
  // Another path than the one in the record, with the same branch. Git leaves the folders of
  // submodules empty in a new worktree, so their content below can only come from the store.
  await repository.git('worktree', 'add', '--quiet', elsewhere, 'topic')
  await removed.putBack(lib.forRepo(repository.path), { repoId, path: elsewhere, branch: 'topic' })
  expect(readFileSync(join(elsewhere, 'secret/.env'), 'utf8')).toBe('KEY=a')
  expect(await inMine(elsewhere, 'log', '-1', '--format=%s')).toBe('Only here')
  // The edit is still unstaged and the new file still untracked, so the submodule came back with a
  // working index and not just with its files.
  expect((await inMine(elsewhere, 'status', '--porcelain')).split('\n')).toEqual([' M code.txt', '?? new.txt'])
  await vi.waitFor(() => expect(listStore()).toEqual([]))
})

test('commits on no branch that somebody agreed to lose outlive a gc, and get a branch with the next worktree', async () => {
  const { repository, repoId, lib, at, remove, restart, inWorktree, listStore } = await openWorktree()
  // Without a branch, the commit below is named by nothing but the HEAD of this worktree, and that
  // goes with the removal.
  await inWorktree('switch', '--quiet', '--detach')
  await inWorktree('commit', '--quiet', '--allow-empty', '-m', 'Only here')
  const sha = await inWorktree('rev-parse', 'HEAD')
  await remove()
  await vi.waitFor(() => expect(listStore().some((name) => name.endsWith('same.txt'))).toBe(false))
  const next = restart()
  await next.sweep()
  // With `--prune=now` git drops unreachable objects at once, without the usual grace period. The
  // commit outlives this only through the ref that is kept for it.
  await repository.git('gc', '--quiet', '--prune=now')
  await repository.git('worktree', 'add', '--quiet', at, 'topic')
  await next.putBack(lib.forRepo(repository.path), { repoId, path: at, branch: 'topic' })
  // The branch is named after that of the new worktree and the first seven digits of the commit,
  // so two lost commits rarely ask for the same name.
  expect(await repository.git('branch', '--contains', sha, '--format=%(refname:short)')).toBe(
    `topic-detached-${sha.slice(0, 7)}`,
  )
  await vi.waitFor(() => expect(listStore()).toEqual([]))
  // Once a branch holds the commit, the ref that kept it has to go as well, or the commit could
  // never be collected.
  expect(await repository.git('for-each-ref', 'refs/orvane')).toBe('')
})

test('nothing that is there by now is replaced, and what stands aside stays kept', async () => {
  const { at, repository, remove, removed, putBack, read, inWorktree, listStore } = await openWorktree()
  // Two of these will meet another file when they come back, `edited.txt` and `.env`. For the
  // other two the place stays free.
  writeFiles(at, { 'edited.txt': 'mine', 'deep/gone.txt': 'mine', '.env': 'KEY=mine', 'own.env': 'own' })
  await remove()
  const other = join(at, '../other')
  await repository.git('worktree', 'add', '--quiet', other, 'topic')
  // Emptying `.gitignore` lets `.env` be committed, so the next checkout of `topic` brings its
  // own.
  writeFiles(other, { 'edited.txt': 'theirs', '.gitignore': '', '.env': 'KEY=theirs' })
  await repository.git('-C', other, 'add', '--all')
  await repository.git('-C', other, 'commit', '--quiet', '-m', 'Work')
  // Git checks out a branch in one worktree at a time, so `topic` has to be free before `putBack`
  // can add its own.
  await repository.git('worktree', 'remove', other)
  await putBack()
  expect(['edited.txt', '.env', 'own.env', 'deep/gone.txt'].map(read)).toEqual(['theirs', 'KEY=theirs', 'own', 'mine'])
  expect(await inWorktree('status', '--porcelain')).not.toContain('edited')
  // Leaves only the kept files, by their path in the worktree: `<folder>/files/edited.txt` becomes
  // `edited.txt`. Records and git's entry do not count.
  const left = () =>
    listStore()
      .filter((name) => /files\/.*\.(?:txt|env)$/.test(name))
      .map((name) => name.split('files/')[1])
  await vi.waitFor(() => expect(new Set(left())).toEqual(new Set(['.env', 'edited.txt'])))
  // A sweep must not take what stood aside for a leftover: its time is not over yet.
  await removed.sweep()
  expect(left()).toHaveLength(2)
})

test('a removal that was cut off after the folder was moved is finished by the next start', async () => {
  const { at, repository, remove, restart, listStore, store } = await openWorktree()
  writeFiles(at, { '.env': 'KEY=a' })
  await remove()
  // `deep/same.txt` is as committed, so tidying drops it. Once it is gone the store can be changed
  // by hand without getting in the way of that work.
  await vi.waitFor(() => expect(listStore().some((name) => name.endsWith('same.txt'))).toBe(false))
  // As a kill in between leaves it.
  const [kept] = readdirSync(store).filter((name) => !name.startsWith('.'))
  mkdirSync(join(repository.path, '.git/worktrees'), { recursive: true })
  // Git's entry is moved last in a removal. Back in its old place, with the files still in the
  // store, it gives the state between the two moves.
  renameSync(join(store, kept!, 'git'), join(repository.path, '.git/worktrees/topic'))
  expect(await repository.git('worktree', 'list')).toContain('topic')
  await restart().sweep()
  expect(await repository.git('worktree', 'list')).not.toContain('topic')
  expect(existsSync(join(store, kept!, 'files/.env'))).toBe(true)
})

test('what a crash has left half removed comes back also when it was removed once more', async () => {
  const { at, repository, remove, restart, read, store, repoId, lib } = await openWorktree()
  writeFiles(at, { '.env': 'KEY=a' })
  const repo = lib.forRepo(repository.path)
  await remove()
  await vi.waitFor(() => expect(readdirSync(store).some((name) => existsSync(join(store, name, 'git')))).toBe(true))
  const next = restart()
  const [kept] = readdirSync(store).filter((name) => !name.startsWith('.'))
  mkdirSync(join(repository.path, '.git/worktrees'), { recursive: true })
  renameSync(join(store, kept!, 'git'), join(repository.path, '.git/worktrees/topic'))
  // Git lists the worktree again though its folder is gone, so the second removal gets an entry
  // without files. It must not replace or drop what the first one kept.
  const place = { repoId, path: at, worktree: await findRegisteredWorktree(repo, at) }
  await removeWorktree({ lib, removed: next }, repo, place, { isForced: false, losesCommits: false, taskIds: [] })
  await repository.git('worktree', 'add', '--quiet', at, 'topic')
  await next.putBack(repo, { repoId, path: at, branch: 'topic' })
  expect(read('.env')).toBe('KEY=a')
})

test('what lay only in a worktree goes after 30 days, and not because the clock is wrong for a while', async () => {
  const { at, remove, restart, putBack, read, listStore } = await openWorktree()
  const today = Date.now()
  onTestFinished(() => void vi.useRealTimers())
  writeFiles(at, { '.env': 'KEY=a' })
  // Without fake timers this moves only the date, so `waitFor` still works. The record then says
  // that the removal was a year from today.
  vi.setSystemTime(today + 365 * dayMs)
  await remove()
  await vi.waitFor(() => expect(listStore().some((name) => name.endsWith('same.txt'))).toBe(false))
  // Each round looks before it sweeps, so the file has to outlive the sweeps of days 0, 60, 1 and
  // 31, and only that of day 32 may take it. The step from 60 back to 1 is a clock that ran ahead
  // and was set right: one look at a late date is not enough.
  for (const days of [0, 60, 1, 31, 32]) {
    expect(listStore().some((name) => name.endsWith('files/.env'))).toBe(true)
    vi.setSystemTime(today + days * dayMs)
    await restart().sweep()
  }
  expect(listStore()).toEqual([])
  await putBack()
  expect(read('.env')).toBeUndefined()
})

test('folders without a record that a crash has left go, but for one that is being made and one that holds files', async () => {
  const { store, restart } = await openWorktree()
  writeFiles(store, { 'old/git/index': '', 'new/git/index': '', 'full/files/.env': 'KEY=a' })
  // Set after the files are written, since making something in a folder renews its time. Now `old`
  // and `full` are far past the hour that a folder without a record is given, while `new` is not.
  for (const name of ['old', 'full']) utimesSync(join(store, name), 0, 0)
  await restart().sweep()
  // `full` stays in spite of its age because it has a `files` folder. `.spare` is no folder, so it
  // can't be read as one and is passed over.
  expect(readdirSync(store).sort()).toEqual(['.spare', 'full', 'new'])
})

test('what a repository keeps itself goes in time also after it has left the catalogue', async () => {
  const { repository, repoId, db, dataDir, restart } = await openWorktree()
  const folder = join(repository.path, '.git/orvane-removed-worktrees')
  // The record names this data folder, as several profiles may keep worktrees in one repository
  // and each looks only after its own.
  const record = { dataDir, repoId, repoPath: repository.path, worktreePath: '/gone', branch: 'gone', head: null }
  // Its time was already found to be over long ago, so a single sweep is enough here.
  const times = { removedAt: '2020-01-01T00:00:00.000Z', foundOverAt: '2020-02-01T00:00:00.000Z' }
  writeFiles(join(folder, 'one'), {
    'record.json': JSON.stringify({ ...record, taskIds: [], ...times }),
    'files/.env': 'KEY=a',
  })
  db.removeRepo(repoId)
  await restart().sweep()
  expect(existsSync(join(folder, 'one'))).toBe(false)
})

test('a worktree stays where it is when what git knows of it cannot be moved', async () => {
  const { repository, repoId, lib, at, store, removed, read, inWorktree, listStore } = await openWorktree()
  writeFiles(at, { '.env': 'KEY=a' })
  const repo = lib.forRepo(repository.path)
  const place = { repoId, path: at, worktree: await findRegisteredWorktree(repo, at) }
  // Only the target for git's entry is replaced, by one whose parent folder does not exist. The
  // files are really moved aside, then the move of the entry fails, and `removeWorktree` has to
  // move the files back before it passes the error on.
  const stuck = { ...removed, gitEntryOf: () => join(store, 'missing/git') }
  const facts = { isForced: false, losesCommits: false, taskIds: [] }
  await expect(removeWorktree({ lib, removed: stuck }, repo, place, facts)).rejects.toThrow('ENOENT')
  // The status is empty because `.env` is ignored. An empty store shows that the record went too.
  expect([read('.env'), await inWorktree('status', '--porcelain'), listStore()]).toEqual(['KEY=a', '', []])
})

test('what a crash has left half removed comes back also before the next start has looked after it', async () => {
  const { at, repository, lib, remove, start, putBack, read, listStore, store } = await openWorktree()
  writeFiles(at, { '.env': 'KEY=a' })
  await remove()
  await vi.waitFor(() => expect(listStore().some((name) => name.endsWith('same.txt'))).toBe(false))
  const [kept] = readdirSync(store).filter((name) => !name.startsWith('.'))
  mkdirSync(join(repository.path, '.git/worktrees'), { recursive: true })
  renameSync(join(store, kept!, 'git'), join(repository.path, '.git/worktrees/topic'))
  // Finishes this one path without a sweep, as recreating a worktree does before it makes git
  // forget the old entry. The instance from the start of the test then puts the files back, so
  // what was finished must be readable from the disk.
  await start().finishAt(lib.forRepo(repository.path), at)
  expect(await repository.git('worktree', 'list')).not.toContain('topic')
  await putBack()
  expect(read('.env')).toBe('KEY=a')
})

/**
 * What ties kept files to a worktree to come. Any of these may change between the removal and the
 * return.
 */
interface Home {
  repoPath: string
  repoId: string
  dataDir: string
  branch: string
}

type Opened = Awaited<ReturnType<typeof openWorktree>>

// A case makes its change and returns just the values that are new. The rest stays as it was.
test.each<{ name: string; change: (home: Home, opened: Opened) => Partial<Home> | Promise<Partial<Home>> }>([
  {
    name: 'its repository has moved',
    change({ repoPath, repoId }, { db }) {
      const moved = `${repoPath}-moved`
      renameSync(repoPath, moved)
      // The repository no longer lies where the test kit made it, so the folder with the new name
      // is removed here.
      onTestFinished(() => rmSync(moved, { recursive: true, force: true }))
      db.relocateRepo(repoId, moved, 'moved')
      return { repoPath: moved }
    },
  },
  {
    name: 'its repository has left the catalogue and come back',
    change({ repoPath, repoId }, { db }) {
      db.removeRepo(repoId)
      // The record still has the id from before, so the files must be found without it.
      return { repoId: db.addRepo({ path: repoPath, name: 'repository', trusted: true }).id }
    },
  },
  {
    name: 'its branch has another name',
    async change({ repoPath, repoId, branch }, { repository, removed }) {
      await repository.git('branch', '--move', branch, 'renamed')
      const repo = { id: repoId, path: repoPath }
      // Git has renamed the branch already, but the records still give the old name until
      // `renameBranch` is called.
      expect(await removed.branchFacts.listBranches(repo)).toEqual([branch])
      await removed.branchFacts.renameBranch(repo, branch, 'renamed')
      return { branch: 'renamed' }
    },
  },
  {
    name: 'the home folder has another name',
    change({ dataDir }) {
      // The record inside still names the data folder by its old path.
      renameSync(dataDir, `${dataDir}-renamed`)
      return { dataDir: `${dataDir}-renamed` }
    },
  },
])('what lay only there comes back also when $name', async ({ change }) => {
  const opened = await openWorktree()
  const { repository, repoId, dataDir, lib, at, remove, read, start, listStore } = opened
  writeFiles(at, { '.env': 'KEY=a', 'edited.txt': 'mine' })
  await remove()
  await vi.waitFor(() => expect(listStore().some((name) => name.endsWith('same.txt'))).toBe(false))
  const before = { repoPath: repository.path, repoId, dataDir, branch: 'topic' }
  const now = { ...before, ...(await change(before, opened)) }
  const repo = lib.forRepo(now.repoPath)
  // Goes through the library at the present path, since the repository may have moved.
  await repo.worktrees.createWorktree(at, { commitish: now.branch })
  await start(now.dataDir).putBack(repo, { repoId: now.repoId, path: at, branch: now.branch })
  expect([read('.env'), read('edited.txt')]).toEqual(['KEY=a', 'mine'])
})

/** On Linux, a disk that is always another one. */
const otherDisk = '/dev/shm'

test.runIf(existsSync(otherDisk))(
  'a worktree on a disk of its own goes only while nothing that git ignores there is nowhere else',
  async () => {
    const { repository, lib, removed } = await openWorktree()
    const folder = mkdtempSync(join(otherDisk, 'orvane-test-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const path = join(folder, 'away')
    await repository.git('worktree', 'add', '--quiet', path)
    const repo = lib.forRepo(repository.path)
    // Nothing can be renamed from one disk to another, so this worktree can't simply be moved
    // aside into the store.
    const place = { repoId: '', path, worktree: await findRegisteredWorktree(repo, path) }
    const remove = () =>
      removeWorktree({ lib, removed }, repo, place, {
        isForced: false,
        losesCommits: false,
        taskIds: [],
      })
    writeFiles(path, { '.env': 'KEY=a', 'node_modules/a.js': '' })
    expect(await removed.canKeep(repo, path)).toBe(false)
    // With nothing kept, the removal looks at the ignored files itself. `.env` exists nowhere
    // else, so it refuses, and the folder must be untouched.
    await expect(remove()).rejects.toThrow('uncommitted changes')
    expect(existsSync(join(path, '.env'))).toBe(true)
    rmSync(join(path, '.env'))
    // `node_modules` is still there, but it can be installed again and holds nothing up.
    await remove()
    expect([existsSync(path), await repository.git('worktree', 'list')]).toEqual([
      false,
      expect.not.stringContaining('away'),
    ])
  },
)

test.runIf(existsSync(otherDisk))(
  'a full disk that only holds a repository and its worktrees has room for the record of the first one that goes',
  async () => {
    const { repository, db, restart } = await openWorktree()
    const folder = mkdtempSync(join(otherDisk, 'orvane-test-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const path = join(folder, 'repository')
    await repository.git('clone', '--quiet', repository.path, path)
    await repository.git('-C', path, 'worktree', 'add', '--quiet', join(folder, 'away'))
    db.addRepo({ path, name: 'away', trusted: true })
    await restart().sweep()
    // Counts the blocks and not the size: a file of holes would have its full size and yet free no
    // room when it is given up for a record.
    expect(statSync(join(path, '.git/orvane-removed-worktrees/.spare')).blocks).toBeGreaterThan(0)
    expect(existsSync(join(repository.path, '.git/orvane-removed-worktrees'))).toBe(false)
  },
)

test.runIf(existsSync(otherDisk))(
  'what comes back to another disk comes whole, whatever a kill has left there',
  async () => {
    const { repository, repoId, lib, at, removed, remove, listStore } = await openWorktree()
    // A name that passes through a string has to be valid UTF-8. As a Buffer it reaches the disk
    // byte for byte.
    const odd = Buffer.from([0x63, 0xe9, 0x2e, 0x65, 0x6e, 0x76])
    writeFiles(at, { 'edited.txt': 'mine', 'data/rows/1.csv': '1', 'deep/.env': 'KEY=a' })
    for (const folder of [at, join(at, 'data')]) writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), odd]), 'odd')
    await remove()
    const folder = mkdtempSync(join(otherDisk, 'orvane-test-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const path = join(folder, 'topic')
    // Remains of an earlier attempt, with an empty file under a name that also comes back. They
    // have to be cleared first, or they could mix with the real files.
    writeFiles(partialOf(path), { 'rows/1.csv': '' })
    await repository.git('worktree', 'add', '--quiet', path, 'topic')
    await removed.putBack(lib.forRepo(repository.path), { repoId, path, branch: 'topic' })
    const read = (name: string | Buffer) =>
      readFileSync(Buffer.concat([Buffer.from(`${path}/`), Buffer.from(name)]), 'utf8')
    expect(
      ['edited.txt', 'data/rows/1.csv', 'deep/.env', odd, Buffer.concat([Buffer.from('data/'), odd])].map(read),
    ).toEqual(['mine', '1', 'KEY=a', 'odd', 'odd'])
    // The partial folder lies beside the worktree, so this shows that it is gone too.
    expect(readdirSync(folder)).toEqual(['topic'])
    await vi.waitFor(() => expect(listStore()).toEqual([]))
  },
)
