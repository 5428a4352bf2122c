/*
 * Runs listing, completing and importing against real files in a temporary home folder and a test
 * database. Each test lays out a home folder, may age files or fill the database, and then checks
 * both the answers and what was stored. Checkouts are made of a few files under .git, which is
 * enough because they are recognised by reading files. File times drive the order and the ticks,
 * so tests that depend on age set them explicitly.
 */
import { rmSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { RepoRegistry } from '#backend/repos/catalog/registry.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { createOnboardingContext } from './onboarding-context.ts'
import { createOnboardingRepositories } from './onboarding-repositories.ts'

const git = 'ref: refs/heads/main\n'
/**
 * A day has 86,400,000 milliseconds. Tests use 90 and 200 days, well beyond the 30 days that count
 * as recent.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)

/** A person's home folder, and a profile that knows nothing of it yet. */
function openHome(files: Files = {}) {
  const home = temporaryFolder(files)
  // Has to be set before the context is made, which reads the home folder once. The two XDG
  // variables are cleared so that the settings of whoever runs the tests don't lead out of the
  // temporary home.
  vi.stubEnv('HOME', home.path)
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  vi.stubEnv('XDG_DATA_HOME', undefined)
  const stored = openTestDatabase()
  onTestFinished(() => {
    stored[Symbol.dispose]()
    home.remove()
    vi.unstubAllEnvs()
  })
  const { database: db } = stored
  const { logger, lines } = createRecordingLogger()
  const at = (...path: string[]) => join(home.path, ...path)
  const roots = {
    repositoriesGetDefaultRoot: () => at('Projects'),
    tasksGetDefaultRoot: () => at('OrvaneWork', 'tasks'),
    worktreeGetDefaultRoot: () => at('OrvaneWork', 'worktrees', '<REPOSITORY_NAME>'),
  }
  // The home folder of a test lies in the temporary folder, of which nothing is offered.
  const context = {
    ...createOnboardingContext({ db, git: roots, logger }),
    tempDirs: [at('temporary')],
    programFolder: at('orvane/builds/1'),
  }
  // Plays the registry's part with plain database writes. It passes over removed places as well as
  // known ones, so a removed repository can come back only if its mark was cleared before this
  // call.
  const importDiscoveredRepos: RepoRegistry['importDiscoveredRepos'] = (paths, { trusted }) => {
    const known = new Set([...db.getRepos().map(({ path }) => locationKey(path)), ...db.listRemovedLocations()])
    const fresh = paths.filter((path) => !known.has(locationKey(path)))
    const addedRepoIds = fresh.map((path) => db.addRepo({ path, name: path, trusted }).id)
    return { added: addedRepoIds.length, addedRepoIds }
  }
  const settingsWriter = createSettingsWriter({ db, events: new BackendEventEmitter({ logger }) })
  const repositories = createOnboardingRepositories(context, { settingsWriter, importDiscoveredRepos })
  return { db, lines, at, repositories }
}

// Covers the four ways for a place to drop out or stay unticked: excluded, removed, missing, or
// too old.
test('the repositories of a home folder are offered, the newest first and the recent ones ticked', async () => {
  const { at, db, repositories } = openHome({
    'code/cart/.git/HEAD': git,
    'code/cart/.git/logs/HEAD': '',
    'code/old/.git/HEAD': git,
    'code/old/.git/logs/HEAD': '',
    'code/removed/.git/HEAD': git,
    'code/known/.git/HEAD': git,
    'temporary/scratch/.git/HEAD': git,
    'notes/todo.md': '',
    '.qm/clones.json': '',
  })
  // Written in a second step because the record holds absolute paths, which are known only once
  // the home folder exists. The number 7 is no path and must be ignored without being counted as
  // missing.
  writeFiles(at('.qm'), {
    'clones.json': JSON.stringify({ a: { paths: [at('temporary/scratch'), at('gone'), at('notes'), 7] } }),
  })
  utimesSync(at('code/old/.git/logs/HEAD'), daysAgo(90), daysAgo(90))
  // Set after the files are written, since creating a file in a folder renews the folder's own
  // time.
  utimesSync(at('notes'), daysAgo(200), daysAgo(200))
  db.removeRepo(db.addRepo({ path: at('code/removed'), name: 'removed' }).id)

  const listing = await repositories.listCandidates()
  // Three places are hidden: scratch lies in the temporary folder, removed was taken out of the
  // catalogue, and gone is recorded but not on the disk. Having removed a repository doesn't make
  // somebody an existing user.
  expect(listing).toMatchObject({
    existingUser: false,
    hidden: { total: 3, excluded: 1, removed: 1, missing: 1 },
    folder: { path: at('code'), source: 'commonParent' },
  })
  const rows = listing.candidates.map(({ name, kind, preselected, trusted }) => [name, kind, preselected, trusted])
  expect(rows.slice(-2)).toEqual([
    ['old', 'repo', false, false],
    ['notes', 'folder', false, false],
  ])
  // Both were written moments ago, so their order depends on tiny differences in time. Sorting by
  // name keeps the check steady.
  expect(rows.slice(0, 2).toSorted(([one], [other]) => String(one).localeCompare(String(other)))).toEqual([
    ['cart', 'repo', true, false],
    ['known', 'repo', true, false],
  ])

  expect(await repositories.importPreselected()).toMatchObject({ added: 2 })
  // The first import filled the catalogue, so the person is an existing user now and nothing more
  // is added unasked.
  expect(await repositories.importPreselected()).toEqual({ added: 0, addedRepoIds: [] })
  expect(await repositories.listCandidates()).toMatchObject({
    existingUser: true,
    candidates: [{ name: 'old' }, { name: 'notes' }],
  })
})

// The shop was last active 90 days ago and the program's checkout just now, yet the shop comes
// first, because the program's own source sorts behind everything else. As first in the list it is
// ticked despite its age.
test('the checkout that Orvane was started from is offered last, and ticked only for who looks for it', async () => {
  const { at, repositories } = openHome({ 'orvane/.git/HEAD': git, 'shop/.git/HEAD': git, 'shop/.git/logs/HEAD': '' })
  utimesSync(at('shop/.git/logs/HEAD'), daysAgo(90), daysAgo(90))
  const ticked = async (folder?: string) =>
    (await repositories.listCandidates({ folder })).candidates.map(({ name, preselected }) => [name, preselected])
  expect(await ticked()).toEqual([
    ['shop', true],
    ['orvane', false],
  ])
  // Whoever asks for this very folder gets it treated like any other repository.
  expect(await ticked(at('orvane'))).toEqual([['orvane', true]])
})

// The shop lies three levels down, deeper than the scan of the home folder goes, so it has to be
// found from a folder such as Projects. The link src leads to the same place, and real paths keep
// it from being listed twice. The home folder and the tool in the hidden folder must not appear.
test('repositories are found once, wherever people put them in their home folder, which may be a repository itself', async () => {
  const { at, repositories } = openHome({
    '.git/HEAD': git,
    'site/.git/HEAD': git,
    'Documents/thesis/.git/HEAD': git,
    'Projects/acme/shop/.git/HEAD': git,
    'code/cart/.git/HEAD': git,
    '.cache/tool/.git/HEAD': git,
  })
  symlinkSync(at('Projects'), at('src'))
  const { candidates } = await repositories.listCandidates()
  expect(candidates.map(({ path }) => path).toSorted()).toEqual(
    ['Documents/thesis', 'Projects/acme/shop', 'code/cart', 'site'].map((path) => at(path)),
  )
})

test('a folder is looked at by itself, and what is picked there comes back though it was once removed', async () => {
  const { at, db, repositories } = openHome({
    'things/cart/.git/HEAD': git,
    'empty/a.txt': '',
    'things/gone/.git/HEAD': git,
  })
  // Adding and then removing leaves the mark that would hide the repository from a general
  // listing.
  db.removeRepo(db.addRepo({ path: at('things/cart'), name: 'cart' }).id)
  expect(await repositories.listCandidates({ folder: at('empty') })).toMatchObject({
    candidates: [{ path: at('empty'), kind: 'folder', preselected: true }],
  })
  await expect(repositories.listCandidates({ folder: at('empty/a.txt') })).rejects.toThrow('There is no folder at')
  const { candidates } = await repositories.listCandidates({ folder: at('things') })
  expect(candidates.map(({ name }) => name).toSorted()).toEqual(['cart', 'gone'])

  // Deleted between listing and completing, so the pick is still in the recalled listing but fails
  // the second look at the disk.
  rmSync(at('things/gone'), { recursive: true })
  const add = candidates.map(({ path }) => ({ path }))
  expect(await repositories.complete({ add, folder: at('things'), saveFolder: true })).toMatchObject({
    addedRepoIds: [expect.any(String)],
    skipped: [{ path: at('things/gone'), reason: 'missing' }],
  })
  // The picks name no kind, which would mean trust for a folder that was browsed to. These come
  // from the listing, whose candidates aren't trusted, and that decides.
  expect(db.getRepos()).toMatchObject([{ path: at('things/cart'), trusted: false }])
  expect(db.getSettingParsed('defaultRepositoriesRoot')).toBe(at('things'))
})

test('a folder inside a repository and a linked worktree stand for their repository, but not for the home folder', async () => {
  const { at, repositories } = openHome({
    '.git/HEAD': git,
    'notes/a.md': '',
    'away/cart/.git/HEAD': git,
    'away/cart/.git/worktrees/next/HEAD': git,
    'away/cart/.git/worktrees/next/commondir': '../..',
    'away/cart/src/a.ts': '',
    'away/next/a.ts': '',
  })
  // A linked worktree has a file named .git that points at its entry in the main repository. From
  // that entry, commondir climbs two levels to the shared .git folder, which is how next leads to
  // cart.
  writeFiles(at('away'), {
    'next/.git': `gitdir: ${at('away/cart/.git/worktrees/next')}`,
    'cart/.git/worktrees/next/gitdir': at('away/next/.git'),
  })
  const offered = async (folder: string) => {
    const { candidates } = await repositories.listCandidates({ folder: at(folder) })
    return candidates.map(({ path, kind }) => [path, kind])
  }
  expect(await offered('away/cart/src')).toEqual([[at('away/cart'), 'repo']])
  expect(await offered('away/next')).toEqual([[at('away/cart'), 'repo']])
  // The home folder is the only repository around the notes, and it is passed over, so the folder
  // stands for itself.
  expect(await offered('notes')).toEqual([[at('notes'), 'folder']])
})

// The first two picks lead to the same repository, once with trust and once without, and must end
// as one trusted entry. The last two fail for different reasons: one is a file, the other a
// relative path.
test('a pick that was browsed to is trusted only where nothing else is said, and never by way of the home folder', async () => {
  const { at, db, repositories } = openHome({
    '.git/HEAD': git,
    'notes/a.md': '',
    'away/cart/.git/HEAD': git,
    'away/cart/src/a.ts': '',
    'away/shop/.git/HEAD': git,
  })
  const result = await repositories.complete({
    add: [
      { path: at('away/cart/src') },
      { path: at('away/cart'), kind: 'repo' },
      { path: at('away/shop'), kind: 'repo' },
      { path: at('notes') },
      { path: at('notes/a.md') },
      { path: 'notes' },
    ],
  })
  // Picks that couldn't be resolved come before those that the adding step turned down, whatever
  // their order in the request.
  expect(result.skipped).toEqual([
    { path: at('notes/a.md'), reason: 'missing' },
    { path: 'notes', reason: 'missing' },
    { path: at('away/cart'), reason: 'alreadyAdded' },
  ])
  expect(Object.fromEntries(db.getRepos().map(({ path, trusted }) => [path, trusted]))).toEqual({
    [at('away/cart')]: true,
    [at('away/shop')]: false,
  })
  // The home folder is a repository around the notes as well, but only the folder itself is added
  // and trusted. Its use is recorded once, along with the adding.
  expect(db.listFsResources()).toMatchObject([{ path: at('notes'), kind: 'folder', trusted: true, useCount: 1 }])
})

// The cases go down in precedence: a stored setting beats the editor's clone folder, which beats
// the common parent of the repositories found. The second case has a trailing comma and a comment,
// which strict JSON doesn't allow but editor settings do. An empty expected path means the home
// folder itself.
test.each([
  {
    name: 'the stored setting',
    stored: '/srv/code',
    vscode: '"~"',
    expected: { path: '/srv/code', source: 'setting' },
  },
  { name: 'the clone folder of the editor', vscode: '"~", // mine', expected: { path: '', source: 'vscode' } },
  {
    name: 'the repositories, not a relative clone folder',
    vscode: '"code"',
    expected: { path: 'work', source: 'commonParent' },
  },
])('new repositories go where $name says', async ({ stored, vscode, expected }) => {
  const { at, db, repositories } = openHome({
    '.config/Code/User/settings.json': `{ "git.defaultCloneDirectory": ${vscode}\n }`,
    'work/a/.git/HEAD': git,
    'work/b/.git/HEAD': git,
  })
  // Settings are stored as JSON text, so the path needs its quotes.
  if (stored) db.setSetting('defaultRepositoriesRoot', JSON.stringify(stored))
  const { folder } = await repositories.listCandidates()
  expect(folder).toEqual({ ...expected, path: stored ?? (expected.path ? at(expected.path) : at()) })
})

// Only the home folder holds both repositories, and it isn't taken as a common parent, so a
// conventional folder that exists is named instead.
test('repositories that are spread over the home folder have no common place', async () => {
  const { at, repositories } = openHome({ 'dev/a/.git/HEAD': git, 'src/b/.git/HEAD': git })
  expect((await repositories.listCandidates()).folder).toEqual({ path: at('src'), source: 'conventional' })
})

test('the repositories of a tracker’s project are remembered, and what nobody can mean is mended', () => {
  const { db, repositories } = openHome()
  const key = 'trackerProject.repos.jira.CART'
  // The first entry has a broken count and a time far in the future, the second names no
  // repository, and the third has no time.
  const odd = [
    { repoId: 'a', hits: 2.5, lastUsedAt: '2999-01-01T00:00:00.000Z' },
    { hits: 3 },
    { repoId: 'b', hits: 4 },
  ]
  db.setSetting(key, JSON.stringify(odd))
  repositories.rememberTrackerProjectRepos([{ key, repoIds: ['c'] }])
  // The repository just used leads with a single hit, ahead of one with 4, and the others follow
  // by their hits. The count of 2.5 becomes 1, the time in 2999 is emptied, and the entry without
  // a repository is gone.
  expect(db.getSettingParsed(key)).toEqual([
    { repoId: 'c', hits: 1, lastUsedAt: expect.stringMatching(/Z$/) },
    { repoId: 'b', hits: 4, lastUsedAt: '' },
    { repoId: 'a', hits: 1, lastUsedAt: '' },
  ])
})
