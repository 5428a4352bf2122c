/*
 * Runs real git in temporary repositories to check when the library lets git start in a folder.
 * The tests register repositories, worktrees or folders in the database, then ask both the library
 * and the git service about places on disk. Where a test must show that git ran nothing, the
 * repository's own configuration would create a proof file. The last test goes through the test
 * server instead and follows a file change up to the page's socket.
 */
import { copyFileSync, existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { findCheckoutOf } from '#backend/sync/engine/git-port.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openTestBackend, startTestServer } from '../testing/test-backend.ts'

test('an untrusted repository runs nothing, until it is trusted', async () => {
  using repo = await createRepository()
  const { db, lib } = openTestBackend().root
  const linked = await repo.addWorktree('linked')
  const proof = `${repo.path}/.git/ran`
  // `git status` runs the command in `core.fsmonitor`, so the proof file appears as soon as git
  // really works here. The trailing `#` turns the arguments that git appends into a shell comment.
  await repo.git('config', 'core.fsmonitor', `touch ${proof} #`)
  const { id } = db.addRepo({ path: repo.path, name: 'repo' })

  for (const cwd of [repo.path, linked]) {
    await expect(lib.provider.git.run({ cwd }, 'status')).rejects.toMatchObject({ name: 'UntrustedPathError' })
    expect(lib.untrustedLocations(cwd)).toEqual([{ kind: 'repo', id }])
    // Opening has to succeed for an untrusted folder as well, and the check after the loop shows
    // that it ran nothing either.
    await lib.open(cwd)
  }
  expect(existsSync(proof)).toBe(false)
  db.updateRepo(id, { trusted: true })
  // Only the row of the repository became trusted, yet the status runs in the linked worktree,
  // which therefore shares that trust.
  await lib.provider.git.run({ cwd: linked }, 'status')
  expect(existsSync(proof)).toBe(true)
})

test('no git runs in a repository that lies among the files of a trusted one, where a commit may have brought it', async () => {
  using repo = await createRepository()
  const { db, lib, git } = openTestBackend().root
  db.addRepo({ path: repo.path, name: 'repo', trusted: true })
  const [inner, proof] = [`${repo.path}/docs/example`, `${repo.path}/ran`]
  // A bare repository is a plain folder with files such as `HEAD`, which a commit can hold, while
  // git refuses to commit a `.git` folder. The settings below give it a work tree, so that `git
  // status` would work in it and run its `core.fsmonitor`.
  await repo.git('init', '-q', '--bare', inner)
  await repo.git('--git-dir', inner, 'config', 'core.bare', 'false')
  await repo.git('--git-dir', inner, 'config', 'core.worktree', inner)
  await repo.git('--git-dir', inner, 'config', 'core.fsmonitor', `touch ${proof} #`)
  // Asks both the provider and the service, whose error must carry an empty list of locations.
  const expectRefused = async (folder: string) => {
    await expect(lib.provider.git.run({ cwd: folder }, 'status')).rejects.toMatchObject({ name: 'UntrustedPathError' })
    await expect(git.currentBranch(folder)).rejects.toMatchObject({ data: { locations: [] } })
  }
  for (const folder of [inner, `${inner}/hooks`]) await expectRefused(folder)
  // Git takes a link to a branch that isn't there for a `HEAD`, too.
  rmSync(`${inner}/HEAD`)
  // The link's target doesn't exist, so `existsSync` would return false for this `HEAD`; a check
  // has to look at the link itself.
  symlinkSync('refs/heads/none', `${inner}/HEAD`)
  await expectRefused(inner)
  // The folder around the inner repository stays trusted, so the refusal is no broader than
  // needed.
  expect([lib.isPathTrusted(`${repo.path}/docs`), existsSync(proof)]).toEqual([true, false])
})

test('trust goes by real paths, and no folder can claim to be a worktree', async () => {
  using repo = await createRepository()
  using outside = temporaryFolder()
  const { db, lib, events } = openTestBackend().root
  const { id: repoId } = db.addRepo({ path: repo.path, name: 'repo', trusted: true })
  const linked = await repo.addWorktree('linked')
  const [forged, alias, folder] = ['forged', 'alias', 'folder'].map((name) => `${outside.path}/${name}`) as [
    string,
    string,
    string,
  ]
  mkdirSync(forged)
  // The copied file names the entry of the real worktree, but that entry points back to `linked`
  // and not to this folder.
  copyFileSync(`${linked}/.git`, `${forged}/.git`)
  // By its name this path lies in the trusted repository, by its real path outside.
  symlinkSync(forged, `${repo.path}/link`)
  symlinkSync(repo.path, alias)
  db.addTrustedFolder(folder, null)

  const trusted = [`${linked}/not/there/yet`, `${alias}/.git`, `${folder}/inside`]
  // The neighbour shares the repository's path as a text prefix only, so a comparison without a
  // separator would wrongly accept it.
  const others = [forged, `${repo.path}/link`, `${repo.path}-neighbour`, outside.path]
  // The filter keeps the order, so one comparison shows both that the first three paths pass and
  // that the other four don't.
  expect([...trusted, ...others].filter(lib.isPathTrusted)).toEqual(trusted)

  const known = { branch: 'linked', head: null, isMain: false, base: null, createdBy: null, sessionId: null }
  db.upsertWorktree({ id: 'linked', repoId, path: linked, ...known })
  rmSync(linked, { recursive: true })
  // The listener must be in place before git is called, or the event could pass unheard.
  const gone = new Promise((resolve) => events.once('worktree-gone', resolve))
  await expect(lib.provider.git.run({ cwd: linked }, 'status')).rejects.toMatchObject({ exitCode: 'ENOENT' })
  expect(await gone).toEqual({ worktreePath: linked })
  // An empty folder at the old path has no `.git` file that ties it to the repository, so the
  // remaining row alone must not make it trusted.
  mkdirSync(linked)
  expect(lib.isPathTrusted(linked)).toBe(false)
})

test.each([
  { name: 'its `.git` file', lose: (path: string) => rmSync(`${path}/.git`) },
  {
    name: 'its entry in the repository',
    // The worktree keeps its `.git` file, which now names an entry that doesn't exist.
    lose: (path: string, repo: string) => rmSync(`${repo}/.git/worktrees/linked`, { recursive: true }),
  },
  {
    name: 'the first file of that entry, as while it is deleted',
    // `gitdir` holds the way back to the worktree, so the entry still exists but no longer
    // confirms the folder.
    lose: (path: string, repo: string) => rmSync(`${repo}/.git/worktrees/linked/gitdir`),
  },
])('a known worktree that has lost $name is told as gone, not as untrusted', async ({ lose }) => {
  using repo = await createRepository()
  using outside = temporaryFolder()
  const { db, lib, git } = openTestBackend().root
  const { id: repoId } = db.addRepo({ path: repo.path, name: 'repo', trusted: true })
  const linked = await repo.addWorktree('linked')
  const known = { branch: 'linked', head: null, isMain: false, base: null, createdBy: null, sessionId: null }
  db.upsertWorktree({ id: 'linked', repoId, path: linked, ...known })

  lose(linked, repo.path)
  // A place below the lost worktree has to get the same answer as its top folder.
  mkdirSync(`${linked}/inner`)
  for (const place of [linked, `${linked}/inner`]) {
    await expect(git.currentBranch(place)).rejects.toMatchObject({ code: 'PATH_NOT_FOUND' })
    expect(lib.isPathTrusted(place)).toBe(false)
  }
  // No row knows this folder, so it counts as untrusted and not as gone.
  await expect(git.currentBranch(outside.path)).rejects.toMatchObject({ code: 'REPO_UNTRUSTED' })
  rmSync(`${linked}/.git`, { force: true })
  // With a repository of its own, the folder is no longer a lost worktree but an unknown
  // repository, despite the row that still names its path.
  await repo.git('init', '-q', linked)
  await expect(git.currentBranch(linked)).rejects.toMatchObject({ code: 'REPO_UNTRUSTED' })
})

test.each([
  { name: 'lies elsewhere, as that of a submodule does', clone: ['--separate-git-dir', '../store'], pointer: false },
  { name: 'is a bare one behind a .git file', clone: ['--bare'], pointer: true },
  { name: 'is the repository itself', clone: ['--bare'], pointer: false },
])('a worktree shares the trust of a repository whose git directory $name', async ({ clone, pointer }) => {
  using source = await createRepository()
  using folder = temporaryFolder()
  const { db, lib, git } = openTestBackend().root
  const [path, linked] = [`${folder.path}/repo`, `${folder.path}/linked`]
  mkdirSync(path)
  // The three cases put the git directory into `store` beside the repository's folder, into
  // `.bare` within it, and into the folder itself.
  await source.git('-C', path, 'clone', '-q', ...clone, source.path, pointer ? '.bare' : '.')
  if (pointer) writeFiles(path, { '.git': 'gitdir: ./.bare\n' })
  await source.git('-C', path, 'worktree', 'add', '-q', linked)
  // From then on, only a bare repository itself knows that it is bare.
  await source.git('-C', linked, 'sparse-checkout', 'set', 'folder')
  const { id } = db.addRepo({ path, name: 'repo' })
  expect(lib.untrustedLocations(linked)).toEqual([{ kind: 'repo', id }])

  db.updateRepo(id, { trusted: true })
  for (const place of [path, linked]) {
    const listed = await git.worktreeDiscover(place, id)
    // Behind a `.git` file, the listing names the bare directory and not the folder around it.
    expect(listed).toMatchObject([{ path: pointer ? `${path}/.bare` : path }, { path: linked }])
    // A bare repository has no checkout of `main`, so only the first case finds one.
    expect(await findCheckoutOf(createSyncGitPort(lib, place), 'main')).toBe(listed[0]!.bare ? undefined : path)
  }
  await git.worktreeDelete(linked, id, linked)
  expect([existsSync(linked), lib.isPathTrusted(folder.path)]).toEqual([false, false])
})

test('a page that watches a file hears of its change', async () => {
  using folder = temporaryFolder()
  const { signIn } = await startTestServer()
  const page = signIn()
  const frames: string[] = []
  const socket = page.openSocket().on('message', (frame: Buffer) => frames.push(frame.toString()))
  // The socket must be open before the file is watched and changed, or the frame could be missed.
  await new Promise((resolve) => socket.once('open', resolve))
  const watch = (path: string) =>
    page.request('/api/file-watch', { method: 'POST', body: { leaseId: 'view', paths: [path] } })

  expect((await watch('relative.txt')).status).toBe(400)
  expect((await watch(`${folder.path}/a.txt`)).status).toBe(200)
  writeFiles(folder.path, { 'a.txt': 'new' })
  // The text `new` has three bytes. Until the frame arrives, `find` gives undefined, the
  // expectation throws and `waitFor` tries again.
  await vi.waitFor(() => expect(frames.find((frame) => frame.includes('file-changed'))).toContain('"sizeBytes":3'))
})
