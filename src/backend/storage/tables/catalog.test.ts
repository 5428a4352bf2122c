/*
 * Checks how places on disk are compared, trusted, recorded, moved and finally released for
 * removal. The first tests call pure path functions and the trusted folder finder directly. The
 * rest each open a database of their own with `using`, which disposes of it when the test's block
 * ends, so no rows pass from one test to the next. They go through the store's methods, and use
 * the fixture's `sql` to set up or inspect rows directly.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { holdsLocation, isOnWindowsDrive, locationKey } from './location-keys.ts'
import { openTestDatabase } from './testing/test-database.ts'
import { trustedFolderFinder } from './trusted-folders.ts'

// The platform is an argument, so each case gives the same result on any host. In the first case
// `/a/b/../c/` resolves to `/a/c` and loses its last separator, so the two keys are equal.
test.each([
  { name: 'steps up and a last separator do not count', paths: ['/a/b/../c/', '/a/c'], platform: 'linux', same: true },
  { name: 'on Linux the case counts', paths: ['/a/C', '/a/c'], platform: 'linux', same: false },
  { name: 'on a Mac it does not', paths: ['/a/C', '/a/c'], platform: 'darwin', same: true },
  { name: 'Windows takes both separators', paths: ['C:\\Work\\x', 'c:/work/X/'], platform: 'win32', same: true },
  { name: 'the root keeps its separator', paths: ['/', '/..'], platform: 'linux', same: true },
] as const)('$name', ({ paths: [first, second], platform, same }) => {
  // Comparing the result with `same` lets one assertion serve both the pairs that must match and
  // the pair that must not.
  expect(locationKey(first, platform) === locationKey(second, platform)).toBe(same)
})

test('a folder holds whole segments only', () => {
  // Both sides go through `locationKey` first, so steps up are resolved before the comparison.
  // `/a/../b` becomes `/b` and is outside `/a`, while `/ab` shares the characters of `/a` but not
  // a whole segment.
  const holds = (folder: string, path: string) => holdsLocation(locationKey(folder), locationKey(path))
  expect([holds('/a', '/a/b'), holds('/a', '/ab'), holds('/a', '/a/../b'), holds('/', '/b')]).toEqual([
    true,
    false,
    false,
    true,
  ])
  // A path under `/mnt/c` counts as a Windows drive on Linux only when the environment names a WSL
  // distribution. The environment is passed in, so the host's own variables play no part.
  expect(isOnWindowsDrive('/mnt/c/x', 'linux', { WSL_DISTRO_NAME: 'Debian' })).toBe(true)
  expect([isOnWindowsDrive('/mnt/c/x', 'linux', {}), isOnWindowsDrive('D:\\x', 'win32', {})]).toEqual([false, true])
})

test('the most specific trusted folder wins, also through its real path', () => {
  const find = trustedFolderFinder([
    { path: '/work', realPath: null },
    { path: '/work/inner', realPath: '/disk/inner' },
  ])
  // `/work/inner/x` lies in both folders and gets the longer one. `/disk/inner` matches by real
  // path, yet the answer is the folder's `path`, `/work/inner`. `/disk` is only a parent of a
  // trusted place, so it gets null.
  const paths = ['/work/inner/x', '/work/other', '/disk/inner', '/disk']
  expect(paths.map(find)).toEqual(['/work/inner', '/work', '/work/inner', null])
})

test('trust follows the trusted folders, and every change is announced with what depends on it', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const { id } = database.addRepo({ path: '/work/repo', name: 'repo' })
  database.addFsResource({ kind: 'folder', path: '/work/notes', name: 'notes' })
  const announced: string[][] = []
  // The listener is set after the repository and the folder are added, so those two changes are
  // not in the list. The families are copied and sorted because their order does not matter here.
  database.setCatalogChangeListener((families) => announced.push([...families].sort()))

  // `/work/` and `/work/x/..` are the same place, so the second call adds nothing and answers
  // false.
  expect([database.addTrustedFolder('/work/', null), database.addTrustedFolder('/work/x/..', null)]).toEqual([
    true,
    false,
  ])
  expect(database.getRepos()[0]).toMatchObject({ trusted: true, trustedVia: '/work' })
  expect(database.listFsResources()[0]).toMatchObject({ trusted: true, trustedVia: '/work' })
  expect([database.removeTrustedFolder('/work'), database.removeTrustedFolder('/work')]).toEqual([true, false])
  // Once the trusted folder is gone, the repository is trusted in its own right, which is why
  // `trustedVia` is null below.
  database.updateRepo(id, { trusted: true, syncMethod: 'merge' })
  expect(database.getRepos()[0]).toMatchObject({ trusted: true, trustedVia: null })
  expect(database.syncPreferences(id)).toEqual({ operation: 'merge' })
  const trust = ['fsResources', 'repos', 'trustedFolders']
  // There are three announcements for five calls: the added folder, the removed folder and the
  // updated repository. The repeated add and the repeated removal changed nothing and stay silent.
  // A trusted folder also announces repositories and resources, since their `trusted` value is
  // derived from it.
  expect(announced).toEqual([trust, trust, ['repos']])
})

test('a place is in the catalog once; one that the user removed stays known as removed until it is added again', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const repo = database.addRepo({ path: '/work/repo/', name: 'repo', addedAt: '2020', branchPrefix: 'me/' })
  // The path without its last separator is the same place, so the known record comes back with its
  // first name, and `again` is ignored.
  expect(database.addRepo({ path: '/work/repo', name: 'again' })).toEqual(repo)
  const other = database.addRepo({ path: '/work/other', name: 'other' })
  // A repository cannot move to a path that another one holds. The same call with a free path
  // succeeds.
  expect(database.relocateRepo(other.id, '/work/repo', 'repo')).toBe(false)
  expect(database.relocateRepo(other.id, '/work/new', 'new')).toBe(true)
  database.recordRepoUse(repo.id, '2021')
  // A recorded use raises the count but leaves `lastActivityAt` as it was.
  expect(database.getRepos()[0]).toMatchObject({ useCount: 1, lastActivityAt: repo.lastActivityAt })

  database.setRepoCommands(repo.id, [{ id: 'c', name: '', command: 'make', trigger: 'copy-created' }])
  // The project keeps the order in which the ids were given and drops `gone`, which names no
  // repository.
  const project = database.createProject('P', [other.id, repo.id, 'gone'])
  expect(project.repos).toEqual([{ id: other.id }, { id: repo.id }])
  expect([database.removeRepo(repo.id), database.removeRepo(repo.id)]).toEqual([true, false])
  expect(database.getProject(project.id)?.repos).toEqual([{ id: other.id }])
  // Removal also takes the repository out of the project and deletes its commands. Only its path
  // is remembered.
  expect([database.listRemovedLocations(), database.listRepoCommands(repo.id)]).toEqual([new Set(['/work/repo']), []])
  // Adding the place as a folder clears the mark as well, although it was a repository when it was
  // removed.
  database.addFsResource({ kind: 'folder', path: '/work/repo', name: 'repo' })
  expect(database.listRemovedLocations()).toEqual(new Set())
})

test('a folder that became a repository takes its tasks and sessions along', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  fixture.addTasks('t', 'removing')
  fixture.addSessions('s')
  const folder = database.addFsResource({ kind: 'folder', path: '/work/site', name: 'site', trusted: true })
  const at = '2026-01-01'
  sql('INSERT INTO task_fs_resources (task_id, resource_id, added_at) VALUES (?, ?, ?)', 't', folder.id, at)
  // This insert names no columns, so its values depend on the table's column order. It gives the
  // second task a binding that is already being removed.
  sql(`INSERT INTO task_fs_resources VALUES (?, ?, ?, 'removing', ?)`, 'removing', folder.id, at, at)
  sql(
    `INSERT INTO worktrees (id, repo_id, path, branch, added_at) VALUES ('w', ?, '/work/site', 'main', ?)`,
    folder.id,
    at,
  )
  // The session refers to the place as a folder, with `folder` as its worktree id. The promotion
  // must replace that with the main worktree's id, `w`.
  database.updateSessionMetadata('s', { repoId: folder.id, worktreeId: 'folder' })

  const promotion = { resourceId: folder.id, repoId: folder.id, repoPath: '/work/site', mainWorktreeId: 'w' }
  // Both tasks are reported as affected, but only `t` gets a worktree row below. The binding that
  // was being removed is not carried over.
  expect(database.promoteFolderToRepo(promotion)?.toSorted()).toEqual(['removing', 't'])
  expect(database.getRepos()).toMatchObject([{ id: folder.id, name: 'site', trusted: true }])
  expect(database.getSessionMetadata('s')).toMatchObject({ repoId: folder.id, worktreeId: 'w' })
  expect(sql('SELECT task_id, branch FROM task_worktrees')).toEqual([{ task_id: 't', branch: 'main' }])
  expect(fixture.countRows()).not.toHaveProperty('fs_resources')
  // The folder's row is gone after the first promotion, so a repeated call finds nothing to
  // promote and answers undefined.
  expect(database.promoteFolderToRepo(promotion)).toBeUndefined()
})

test('only a task’s own file moves, and never over another', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  const own = database.addFsResource({
    kind: 'file',
    path: '/t/a.txt',
    name: 'a.txt',
    ownerTaskId: 't',
    mimeType: 'text/plain',
  })
  const other = database.addFsResource({ kind: 'file', path: '/t/b.txt', name: 'b.txt' })
  // The first refusal is because `b.txt` already holds the target path. The second has a free
  // target, but that file has no owning task.
  expect(database.relocateOwnedFsResource(own.id, '/t/b.txt', 'b.txt')).toBeUndefined()
  expect(database.relocateOwnedFsResource(other.id, '/t/c.txt', 'c.txt')).toBeUndefined()
  expect(database.relocateOwnedFsResource(own.id, '/t/c.md', 'c.md', 'text/markdown')).toMatchObject({
    path: '/t/c.md',
    mimeType: 'text/markdown',
  })
})

test('a deleted task takes its own files, except those that another task uses', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  fixture.addTasks('gone', 'other')
  const add = (name: string) =>
    database.addFsResource({ kind: 'file', path: `/gone/${name}`, name, ownerTaskId: 'gone' }).id
  const [shared, own] = [add('shared'), add('own')]
  for (const [task, resource] of [
    ['gone', shared],
    ['gone', own],
    ['other', shared],
  ] as const) {
    sql('INSERT INTO task_fs_resources (task_id, resource_id, added_at) VALUES (?, ?, ?)', task, resource, '2026')
  }
  // The task is deleted with plain SQL, not through a store method, so the result cannot depend on
  // clean-up code in such a method.
  sql(`DELETE FROM tasks WHERE id = 'gone'`)
  // The shared file survives because `other` still has it, but it loses its owner. The file that
  // only `gone` used is deleted with the task.
  expect(database.listFsResources()).toMatchObject([{ id: shared, ownerTaskId: null }])
  expect(sql('SELECT task_id FROM task_fs_resources')).toEqual([{ task_id: 'other' }])
})

/**
 * The folder name has the form of a UUID. The case with `mine` in the same position shows that
 * another name does not qualify.
 */
const upload = '1c9a3d52-5f0e-4b8e-9d3a-0a1b2c3d4e5f'
test.each([
  { name: 'an upload in its task’s folder goes', file: ['task', 'attachments', upload, 'a.png'], recorded: true },
  { name: 'one in another folder stays', file: ['other', 'attachments', upload, 'a.png'], recorded: false },
  {
    name: 'so does one that is not alone in its folder',
    file: ['task', 'attachments', 'mine', 'a.png'],
    recorded: false,
  },
  {
    name: 'and one that leaves the folder on the way',
    file: ['task', 'attachments', '..', '..', upload, 'a'],
    recorded: false,
  },
])('$name', ({ file, recorded }) => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  fixture.sql('UPDATE tasks SET folder_path = ?', '/data/task')
  // `join` resolves the steps up before the store sees the path. In the last case
  // `/data/task/attachments/../..` becomes `/data`, so the file lies beside the task's folder and
  // nothing is recorded.
  const path = join('/data', ...file)
  database.recordUploadFolderRemoval('item', 't', path)
  // What is recorded is the folder around the file, not the file itself.
  const removal = { path: join(path, '..'), ownerKind: 'upload', ownerId: 'item' }
  expect(database.listPendingFsRemovals()).toEqual(recorded ? [removal] : [])
})

test('files wait for removal while nobody needs them', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  fixture.addSessions('s')
  const { id } = database.addFsResource({ kind: 'folder', path: '/work/notes', name: 'notes' })
  database.updateSessionMetadata('s', { worktreePath: '/work/tree', homePath: '/home/s' })
  // An owner must exist under the kind that is asked for, so the folder's id is not found as a
  // task. `constructor` is no kind, but plain objects inherit a property of that name, so a
  // careless lookup by kind would find something.
  const owners = [
    ['task', 't'],
    ['session', 's'],
    ['folder', id],
    ['task', id],
    ['constructor', 't'],
  ] as const
  expect(owners.map(([kind, owner]) => database.pendingFsRemovalOwnerExists(kind, owner))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ])
  expect(database.listPathsHeldByCatalog().toSorted()).toEqual(['/home/s', '/work/notes', '/work/tree'])

  database.recordPendingFsRemoval({ path: '/a', ownerKind: 'task', ownerId: 'x' })
  // A path has one pending removal at most. Recording it again replaces the owner, so `session`
  // and `y` take the place of `task` and `x`.
  database.recordPendingFsRemoval({ path: '/a', ownerKind: 'session', ownerId: 'y' })
  expect(database.listPendingFsRemovals()).toEqual([{ path: '/a', ownerKind: 'session', ownerId: 'y' }])
  database.clearPendingFsRemoval('/a')
  expect(database.getPendingFsRemoval('/a')).toBeUndefined()
  expect(database.profileStamp()).toMatch(/^[\da-f]{32}$/)
})
