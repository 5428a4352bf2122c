/*
 * Sends catalog and repository requests to the backend while real git commands shape the folders
 * under them, then checks the answers, the events and the database. Each test opens a page of its
 * own: app and git send the requests, root gives the database and discovery behind them, and
 * record collects events from the moment it is called, so it has to precede the request it
 * watches. What has been added stays untrusted until trustLocations or a trusted parent folder
 * changes that. Discovery partly runs in the background, hence the polling before a test moves or
 * deletes anything.
 */
import { cpSync, existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { argumentNames, handleRequest, requestMethods } from '#contract/requests/calls.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openGitPage, openSettlingGitPage, outcomeOf } from './testing/git-page.ts'

test('an untrusted repository is inspected, added and listed, and no request runs git there', async () => {
  const { app, git, root, folder, record } = await openSettlingGitPage()
  using foreign = await createRepository({
    'README.md': '# Foreign\n\n![badge](x)\n\nDoes [many](y) things.\n',
    'src/a': '',
  })
  const { path } = foreign
  const linked = await foreign.addWorktree('ana')
  await foreign.git('remote', 'add', 'origin', 'git@github.com:ana/foreign.git')
  // Packing moves main and ana into one packed-refs file, while loose/one, created afterwards,
  // stays a file of its own. The expected branchNames therefore need both kinds of storage to be
  // read.
  await foreign.git('pack-refs', '--all')
  await foreign.git('branch', 'loose/one')
  const marker = join(folder, 'monitor-ran')
  // Git runs the program named here when it refreshes its view of the working tree, so the marker
  // file betrays a git command that ran under this repository's configuration.
  await foreign.git('config', 'core.fsmonitor', `touch '${marker}'; false`)

  const facts = { branchNames: ['ana', 'loose/one', 'main'], provider: 'github', defaultBranch: 'main' }
  // The question is asked from a subfolder of the linked worktree, yet rootPath is that of the
  // main one. The description skips the heading and the badge and keeps just the text of the link.
  expect(await app.inspectRepoSource(join(linked, 'src'))).toMatchObject({
    kind: 'local',
    rootPath: path,
    alreadyTracked: false,
    facts: { ...facts, description: 'Does many things.', descriptionOrigin: 'readme' },
  })
  const lists = record('repos-changed')
  // The cast slips trusted past the type. The request schema has no such key and zod drops unknown
  // keys, so the repository is still added as untrusted, and under its root instead of src.
  const repo = await app.addRepo({ path: join(path, 'src'), trusted: true } as { path: string })
  expect(repo).toMatchObject({ path, name: 'repository', trusted: false, useCount: 1 })
  expect(await app.addLocationByPath(linked)).toMatchObject({ repo, worktree: { path: linked, branch: 'ana' } })
  expect(lists).toEqual([await app.getRepos()])
  await git.declareInterest({ leaseId: 'page', worktreePaths: [path, linked] })
  await root.discovery.sweep(repo.id)
  const remotes = [{ name: 'origin', host: 'github.com', owner: 'ana', repoName: 'foreign' }]
  // The untrusted repository counts as failed and still lists its remotes. The entry before it
  // belongs to the page's own repository.
  expect(await git.listCatalogRemotes()).toMatchObject([{ failed: false }, { repoId: repo.id, failed: true, remotes }])

  // One record that passes for the options of every request.
  const params = {
    path: 'src/a',
    text: '',
    expectedHash: '',
    files: [],
    branch: 'ana',
    expectedBranch: 'ana',
    newBranch: 'b',
    source: { kind: 'working' },
    query: 'a',
    from: 'main',
    to: 'ana',
    startLine: 1,
    endLine: 1,
  }
  // Values by argument name, so that one table serves requests with different signatures. A name
  // that is absent here gets 'main' below, while the names listed as undefined stay undefined.
  const given: Record<string, unknown> = {
    repoPath: path,
    worktreePath: linked,
    repoId: repo.id,
    files: ['src/a'],
    paths: ['src/a'],
    side: 'current',
    params,
    options: undefined,
    opts: undefined,
    limit: 10,
    page: { offset: 0, limit: 10 },
    known: undefined,
    seen: undefined,
  }
  const outcomes: Record<string, unknown> = {}
  for (const method of requestMethods.filter(({ group }) => group === 'git')) {
    const names = argumentNames(method.entry)
    // A request that takes none of these three arguments cannot be pointed at the foreign
    // repository here, so its outcome would say nothing about trust.
    if (!names.some((name) => /^(?:repoPath|worktreePath|repoId)$/.test(name))) continue
    const args = names.map((name) => (name in given ? given[name] : 'main'))
    const outcome = await outcomeOf(handleRequest(root.handlers, method, args))
    // Collecting the exceptions by name makes a failed comparison print which requests were not
    // refused and what they returned instead.
    if (outcome !== 'REPO_UNTRUSTED') outcomes[method.name] = outcome
  }
  expect(outcomes).toEqual({})
  await git.fetchRepoRemotes([repo.id], 'user')
  // The loop covers the git group alone, so this app request is made separately. It returns
  // without an error, and the marker must still be missing afterwards.
  await app.checkBranchPrefix('ana/')
  expect(existsSync(marker)).toBe(false)

  const remotesChanged = record('catalog-remotes-changed')
  await app.trustLocations([{ kind: 'repo', id: repo.id }])
  await git.worktreeSignals(linked)
  // The marker is read before the prefix check starts, so an earlier step after the trust has run
  // git. That also proves the trap works. The branch ana is reported for 'ana/' because git cannot
  // hold both ana and ana/x as branches.
  expect([existsSync(marker), await app.checkBranchPrefix('ana/')]).toEqual([
    true,
    [{ repoId: repo.id, branch: 'ana' }],
  ])
  await vi.waitFor(() => expect(remotesChanged).not.toEqual([]))
})

test('a clone goes to the repositories root, is not trusted, and a scan never brings back what was removed', async () => {
  const { app, git, folder, repository, path } = await openSettlingGitPage()
  const url = `file://${await repository.addRemote()}`
  // The setting is stored as JSON text, hence the inner quotes. The folder does not exist yet,
  // which the rescan reports as nothing to scan instead of failing.
  await app.setSetting('defaultRepositoriesRoot', '"~/code"')
  expect(await app.rescanDefaultRepositoriesRoot()).toMatchObject({
    added: 0,
    scannedFolder: join(folder, 'code'),
    nothingToScan: true,
  })
  const options = { url, folderName: 'shop' }
  const target = join(folder, 'code/shop')
  expect(await git.inspectCloneTarget(options)).toEqual({ status: 'clone', target })
  // Two clones race for the same folder. The set ignores which of them wins, but demands that one
  // succeeds and the other finds the folder taken.
  const both = await Promise.all([outcomeOf(git.cloneRepo(options)), outcomeOf(git.cloneRepo(options))])
  expect([new Set(both), existsSync(join(target, 'README.md'))]).toEqual([new Set(['folder_not_empty', 'ok']), true])
  expect(await git.inspectCloneTarget(options)).toEqual({ status: 'adopt', target })
  expect(await git.inspectCloneTarget({ url: 'git@host:a/Größe.git' })).toMatchObject({
    target: join(folder, 'code/Größe'),
  })
  // An address may be a bare host alias with neither user nor slash. The folder name is then what
  // follows the colon, without .git.
  expect(await git.inspectCloneTarget({ url: 'work:web.git' })).toMatchObject({ target: join(folder, 'code/web') })
  expect(await app.inspectRepoSource('https://dev.azure.com/ana/web/_git/cart')).toMatchObject({
    facts: { name: 'cart', provider: 'azure' },
  })
  expect(await git.inspectCloneTarget({ ...options, url: 'https://host/a/b' })).toMatchObject({
    reason: 'different-repo',
  })
  // The folder code holds the clone but is no repository itself, so it can be neither adopted nor
  // cloned into.
  expect(await git.inspectCloneTarget({ url, parentPath: folder, folderName: 'code' })).toMatchObject({
    reason: 'not-empty',
  })
  // Git would read an address with leading dashes as an option, and the second folder name would
  // leave the parent folder.
  for (const refused of [{ url: '--upload-pack=x' }, { url, folderName: '../out' }])
    expect(await outcomeOf(git.cloneRepo(refused))).not.toBe('ok')
  // The new folder is gone by then, which is not what went wrong.
  await expect(git.cloneRepo({ url: `${path}-nowhere` })).rejects.toThrow(/nowhere' does not exist/)

  // Of these four, the rescan finds just a/b/made. The others lie one level deeper, in a hidden
  // folder and inside the clone shop, which is itself the second repository found.
  for (const parent of ['a/b', 'a/b/too', '.hidden', 'shop'])
    await git.initRepo({ parentPath: join(folder, 'code', parent), folderName: 'made' })
  const { addedRepoIds } = await app.rescanDefaultRepositoriesRoot()
  const added = (await app.getRepos()).filter(({ id }) => addedRepoIds.includes(id))
  expect(added.map((repo) => [repo.path, repo.trusted]).sort((a, b) => String(a).localeCompare(String(b)))).toEqual([
    [join(folder, 'code/a/b/made'), false],
    [target, false],
  ])
  expect(await git.inspectCloneTarget(options)).toMatchObject({ status: 'tracked' })
  expect((await app.removeUnusedRepos(addedRepoIds)).removedRepoIds).toHaveLength(2)
  expect((await app.rescanDefaultRepositoriesRoot()).added).toBe(0)
})

test('a clone whose files cannot be checked out names no folder to go on in, since it leaves none', async () => {
  const { git, folder, repository, path } = await openGitPage()
  const blob = await repository.git('rev-parse', 'HEAD:README.md')
  // A loose object is filed under the first two digits of its id, with the rest as the file name.
  // Without this blob the commit and its tree are still there, but README.md cannot be checked
  // out.
  rmSync(join(path, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  // Git's own message for a failed checkout says that the clone succeeded and can be resumed. That
  // advice must not reach the user, because the folder is removed.
  const cloning = git.cloneRepo({ url: path, parentPath: folder, folderName: 'shop' })
  await expect(cloning).rejects.toMatchObject({
    message: expect.stringContaining(blob),
    data: { stderr: expect.not.stringContaining('Clone succeeded') },
  })
  expect(existsSync(join(folder, 'shop'))).toBe(false)
})

test('a clone in whose midst git was killed is not taken for a repository that could be added', async () => {
  const { git, folder } = await openGitPage()
  const url = 'https://example.com/ada/shop.git'
  // What git leaves behind while it downloads.
  writeFiles(join(folder, 'shop/.git'), {
    HEAD: 'ref: refs/heads/main\n',
    config: `[core]\n\tbare = false\n[remote "origin"]\n\turl = ${url}\n\tfetch = +refs/heads/*:refs/remotes/origin/*\n`,
    'objects/pack/tmp_pack_TqdhUg': 'PACK',
  })
  // Git recognises a repository by HEAD, objects and refs together, so without this folder the
  // leftover would be rejected for a simpler reason. The configured address even matches the one
  // asked for, and still the answer is not to adopt it.
  mkdirSync(join(folder, 'shop/.git/refs/heads'), { recursive: true })
  expect(await git.inspectCloneTarget({ url, parentPath: folder })).toMatchObject({ reason: 'not-empty' })
})

test('a folder is trusted through the folder above it, and becomes a repository after git init', async () => {
  const { app, git, root, folder } = await openSettlingGitPage()
  const notes = join(folder, 'work/notes')
  writeFiles(notes, { 'Cargo.toml': '[package]\ndescription = "My \\"notes\\""\n' })
  // The home folder is replaced just for the request that expands the tilde, and restored before
  // the checks so that a failing one cannot leave it changed.
  vi.stubEnv('HOME', folder).stubEnv('USERPROFILE', folder)
  const added = await app.addLocationByPath('~/work/notes')
  vi.unstubAllEnvs()
  expect(added).toMatchObject({ kind: 'folder', resource: { description: 'My "notes"', trusted: false } })
  expect(await app.addLocationByPath(join(notes, 'Cargo.toml'))).toMatchObject({ kind: 'not-directory' })
  // Given by its own path, the link looks like an ordinary folder. It is refused because it leads
  // to the root of the disk.
  symlinkSync('/', join(folder, 'drive'))
  for (const refused of ['work', '/', join(folder, 'drive')])
    expect(await outcomeOf(app.addTrustedFolder(refused))).toBe('trusted-folder-refused')

  const [{ id } = { id: '' }] = await app.listFsResources()
  const task = root.db.createTask({ name: 'Write', prompt: '' })
  root.db.bindTaskFsResource(task.id, id)
  mkdirSync(join(folder, 'empty'))
  // Moving the .git folder out of another new repository turns notes into one without a request
  // that names notes, as git init in a terminal would.
  renameSync(join(await git.initRepo({ parentPath: folder, folderName: 'empty' }), '.git'), join(notes, '.git'))
  await app.addTrustedFolder(join(folder, 'work'))
  await vi.waitFor(async () =>
    expect(await app.getRepos()).toContainEqual(expect.objectContaining({ id, path: notes })),
  )
  const [main] = await git.discoverWorktrees(notes, id)
  // The folder entry is gone, its id lives on as the repository's, and the task that was bound to
  // the folder now belongs to the main worktree.
  expect([await app.listFsResources(), root.db.boundTaskIds(main!.id)]).toEqual([[], [task.id]])
})

test.each(['added', 'found by a scan'])(
  'a repository without worktrees is still the same one when it was moved and is %s',
  async (way) => {
    const { app, git, root, path, repoId, repository, folder } = await openSettlingGitPage()
    const [main] = await git.discoverWorktrees(path, repoId)
    const task = root.db.createTask({ name: 'Task', prompt: '' })
    root.db.addTaskWorktree(task.id, repoId, main!.id, null, {})
    await expect.poll(() => root.db.listWorktrees(repoId)).toContainEqual(expect.objectContaining({ isMain: true }))
    // The checked-out branch changes after the main worktree was recorded, so recognising the
    // repository must not require the same branch as before.
    await repository.git('switch', '--quiet', '--create', 'later')

    const code = join(folder, 'code')
    const [moved, copy] = [join(code, 'moved'), join(code, 'copy')]
    mkdirSync(code)
    cpSync(path, copy, { recursive: true })
    renameSync(path, moved)
    await app.setSetting('defaultRepositoriesRoot', '"~/code"')
    // The copy is offered first. If the first match were taken for the moved repository, the known
    // id would end up at the wrong place.
    if (way === 'added') for (const place of [copy, moved]) await app.addRepo({ path: place, movedFrom: null })
    else await app.rescanDefaultRepositoriesRoot()
    const repos = await app.getRepos()
    // Moving costs the repository its trust, so it has to be trusted again before its worktrees
    // are discovered and the task is found on the main one.
    expect([repos.length, repos.find(({ id }) => id === repoId)]).toMatchObject([2, { path: moved, trusted: false }])
    await app.trustLocations([{ kind: 'repo', id: repoId }])
    const [found] = await git.discoverWorktrees(moved, repoId)
    await expect.poll(() => root.db.boundTaskIds(found!.id)).toEqual([task.id])
  },
)

test('a scan finds no repository anew whose former path has become a link', async () => {
  const { app, git, folder } = await openSettlingGitPage()
  const [before, now] = [join(folder, 'before'), join(folder, 'now')]
  mkdirSync(before)
  await app.addRepo({ path: await git.initRepo({ parentPath: before, folderName: 'shop' }) })
  renameSync(before, now)
  // The recorded path before/shop now leads to now/shop through the link. Compared as plain text,
  // the two would look like two repositories.
  symlinkSync(now, before)
  await app.setSetting('defaultRepositoriesRoot', '"~/now"')
  expect((await app.rescanDefaultRepositoriesRoot()).added).toBe(0)
})

test('a scan takes no copy of a repository for the one that was moved', async () => {
  const { app, root, path, repoId, repository, folder } = await openSettlingGitPage()
  await repository.addWorktree('topic')
  await expect.poll(() => root.db.listWorktrees(repoId)).toContainEqual(expect.objectContaining({ isMain: true }))
  const [code, moved] = ['code', 'code/moved'].map((name) => join(folder, name)) as [string, string]
  // The names sort on both sides of 'moved', so neither the first nor the last folder in the scan
  // happens to be the right one.
  for (const name of ['a', 'b', 'c', 'x', 'y', 'z']) cpSync(path, join(code, name), { recursive: true })
  renameSync(path, moved)
  await app.setSetting('defaultRepositoriesRoot', '"~/code"')
  // Six copies and the moved repository make seven: the moved one is counted as added although it
  // keeps its id.
  expect(await app.rescanDefaultRepositoriesRoot()).toMatchObject({ added: 7 })
  expect((await app.getRepos()).find(({ id }) => id === repoId)).toMatchObject({ path: moved })
})

test('a bare repository is added as what it is, and gets worktrees', async () => {
  const { app, git, path, repository, folder } = await openSettlingGitPage()
  const bare = join(folder, 'shop.git')
  await repository.git('clone', '--quiet', '--bare', path, bare)
  expect(await app.inspectRepoSource(bare)).toMatchObject({ rootPath: bare, facts: { defaultBranch: 'main' } })
  const added = await app.addLocationByPath(bare)
  if (added.kind !== 'repo') throw new Error(`It was added as ${added.kind}`)
  const { id } = added.repo
  await app.trustLocations([{ kind: 'repo', id }])
  await git.createWorktree(bare, id, { path: join(folder, 'work'), branch: 'work' })
  expect(await git.discoverWorktrees(bare, id)).toMatchObject([{ path: bare, bare: true }, { branch: 'work' }])
})

test('a worktree that is added after another one of its bare repository was deleted is a place of its own', async () => {
  const { app, root, path, repository, folder } = await openSettlingGitPage()
  const [bare, one, two] = ['bare', 'one', 'two'].map((name) => join(folder, name)) as [string, string, string]
  await repository.git('clone', '--quiet', '--bare', path, bare)
  for (const place of [one, two]) await repository.git('-C', bare, 'worktree', 'add', '--quiet', place)
  const first = await app.addRepo({ path: one })
  await app.trustLocations([{ kind: 'repo', id: first.id }])
  // The bare repository and both of its worktrees make three. Waiting for them ensures that two is
  // already on record as a sibling before one disappears.
  await expect.poll(() => root.db.listWorktrees(first.id)).toHaveLength(3)
  // Deleting the folder by hand leaves its entry in the bare repository. From there it looks like
  // a move, but two existed all along and must not inherit the id.
  rmSync(one, { recursive: true })
  expect((await app.addRepo({ path: two })).id).not.toBe(first.id)
})

test('a repository that was moved on the disk is added as the same one, with its tasks and worktrees', async () => {
  const { app, git, root, path, repoId, repository } = await openSettlingGitPage()
  const linked = await repository.addWorktree('topic')
  writeFiles(linked, { unsaved: '' })
  const discover = async (repoPath: string) => (await git.discoverWorktrees(repoPath, repoId)).map(({ id }) => id)
  // One task per worktree, in the order of discovery, so the tasks can be compared by position
  // after the move.
  const tasks = (await discover(path)).map((worktreeId) => {
    const { id } = root.db.createTask({ name: 'Task', prompt: '' })
    root.db.addTaskWorktree(id, repoId, worktreeId, null, {})
    return id
  })
  await root.discovery.sweep(repoId)
  // A sweep that is asked for during another one runs after it.
  await expect.poll(() => root.db.listWorktrees(repoId)).toHaveLength(2)

  const copy = `${path}-copy`
  cpSync(path, copy, { recursive: true })
  // The original still stands at its path, so an identical copy gets an id of its own.
  expect((await app.addRepo({ path: copy })).id).not.toBe(repoId)
  const moved = `${path}-moved`
  renameSync(path, moved)
  await root.discovery.sweep(repoId)
  // Which of them depends on who has noticed the move.
  await expect(git.status(linked)).rejects.toThrow(/moved or deleted|not trusted/)
  expect(await app.addRepo({ path: moved })).toMatchObject({ id: repoId, path: moved, trusted: false })
  await app.trustLocations([{ kind: 'repo', id: repoId }])
  const found = await discover(moved)
  await expect.poll(() => found.map((worktreeId) => root.db.boundTaskIds(worktreeId))).toEqual(tasks.map((id) => [id]))
  // A linked worktree names its repository by path in its .git file, which the move made stale.
  // Status works here only once that connection is restored, and the untracked file has survived
  // it.
  expect((await git.status(linked)).untracked).toEqual(['unsaved'])
})
