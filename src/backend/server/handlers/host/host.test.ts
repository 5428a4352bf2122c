/*
 * Tests the host requests against real repositories, folders and links on disk. openGitPage
 * supplies the back end, a page's handlers and a repository; each test adds the files or refs it
 * needs and compares the answers. The last test plays both sides: the back end asks, and pages
 * answer.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { statPaths } from '#backend/server/files/path-facts.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { openGitPage } from '../git/testing/git-page.ts'

test('a page finds its way among repositories and folders', async () => {
  const { root, app, path, repoId, folder } = await openGitPage({ '.gitignore': 'out/\n', 'src/Cart.ts': '' })
  writeFiles(path, { 'out/report.html': '<script>1</script>' })
  const notes = join(folder, 'notes')
  const linked = join(folder, 'linked')
  mkdirSync(notes)
  symlinkSync(notes, linked)
  // A link within the repository that leads out of it, to the folder around it.
  symlinkSync(folder, join(path, 'away'))
  // The folder is registered under the path of its link and not under its real path, which the
  // lookups below depend on.
  root.db.addFsResource({ kind: 'folder', path: linked, name: 'notes' })

  // The relative path is resolved against the second argument. The file is reported as ignored
  // because .gitignore names out/.
  expect(await app.locateFile('out/report.html', path)).toMatchObject({
    kind: 'file',
    container: { kind: 'worktree', repoId, relPath: 'out/report.html', ignored: true },
  })
  // A file that does not exist yet still gets its container.
  expect(await app.locateFile(join(path, 'src/new.ts'))).toMatchObject({ exists: false, container: { ignored: false } })
  // The link is followed first, so the answer has the real path and no container, although the
  // link itself lies in the worktree.
  expect(await app.locateFile(join(path, 'away'))).toEqual({ path: folder, exists: true, kind: 'directory' })
  // Creating keeps the path as it was given, while locating gives the real one. The container is
  // still found, although the root was registered by its link.
  expect(await app.createDirectory(linked, 'ideas')).toBe(join(linked, 'ideas'))
  expect(await app.locateFileForPreview(join(linked, 'ideas'))).toMatchObject({
    path: join(notes, 'ideas'),
    container: { kind: 'folder', relPath: 'ideas' },
  })
  // 256 characters are one more than allowed. "ideas" was created above through the link, so here
  // the file system itself refuses it.
  for (const [name, refusal] of [
    ['', 'Folder name cannot be empty'],
    ['x'.repeat(256), 'Folder name is too long (max 255 characters)'],
    ['a\\b', 'Folder name cannot contain path separators'],
    ['..', 'Folder name cannot be "." or ".."'],
    ['ideas', 'EEXIST'],
  ] as const) {
    await expect(app.createDirectory(notes, name)).rejects.toThrow(refusal)
  }

  expect((await app.listRootDir(path, 'src')).entries).toMatchObject([{ name: 'Cart.ts' }])
  expect(await app.searchRootFiles(path, 'CART')).toEqual([{ path: 'src/Cart.ts', name: 'Cart.ts', isDir: false }])
  await expect(app.listRootDir(path, '..')).rejects.toThrow('outside the file root')
  // The folder holds the repository, but that does not make it a registered root.
  await expect(app.searchRootFiles(folder, 'a')).rejects.toThrow('File root is not registered')

  const preview = await app.openHtmlPreview(join(path, 'out/report.html'))
  const capability = preview.status === 'ok' ? preview.capability : ''
  expect(await root.artifactPreview.resolveRequest(capability, '')).toMatchObject({ policy: 'static' })
  expect(await app.openHtmlPreview(join(path, 'src/Cart.ts'))).toEqual({ status: 'refused' })
})

test.skipIf(process.platform === 'win32')(
  'on Windows, a path in a text reaches a server only where the person works on it',
  async () => {
    // Only the repository is a registered root here; notes.md lies beside it, in the folder that
    // relative paths start from.
    const { root, path, folder } = await openGitPage({ 'src/Cart.ts': '' })
    writeFiles(folder, { 'notes.md': '' })
    // On Windows the second slash makes the first name that of a server; here both lead to the same file.
    const paths = [`/${path}/src/Cart.ts`, `/${folder}/notes.md`, 'notes.md']
    // The platform is an argument, so the rule for Windows can be tested on other systems. The
    // test needs paths that begin with a slash, and is therefore skipped on Windows itself.
    const look = async (platform: NodeJS.Platform) =>
      (await statPaths(paths, folder, root.fileLocator.isInRegisteredRoot, platform)).map(({ exists }) => exists)
    // notes.md is there both times. As win32, its path with two slashes counts as missing because
    // it lies in no registered root, while the plain relative name still finds it.
    expect(await look('win32')).toEqual([true, false, true])
    expect(await look('linux')).toEqual([true, true, true])
  },
)

test('a branch is offered every base but itself and its namesakes', async () => {
  const { repository, path, connect } = await openGitPage()
  await repository.git('remote', 'add', 'origin', 'https://example.test/cart.git')
  // The remote branches are written as refs directly, so nothing is fetched and the address is
  // never contacted.
  for (const name of ['main', 'work']) await repository.git('update-ref', `refs/remotes/origin/${name}`, 'HEAD')
  await repository.git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main')
  await repository.git('switch', '-c', 'work')
  // The current branch is work, so both work and origin/work are left out. origin/HEAD only points
  // to origin/main and is no candidate of its own.
  expect(await connect('owner').sync.baseCandidates(path)).toEqual([
    { ref: 'origin/main', remote: true, isDefault: false },
    { ref: 'main', remote: false, isDefault: true },
  ])
})

test('windows answer what they were asked, and hand over what their person has seen', async () => {
  const { root, app, connect, record } = await openGitPage()
  // Recording starts before the requests are made, since their ids are taken from the recorded
  // events.
  const [shows, applies] = [record('ui-request'), record('setting-apply-request')]
  // Ten minutes, so that no request runs out while the test is answering it.
  const patient = { timeoutMs: 600_000 }
  const callerId = 'test-page'
  const shown = root.pageRequests.ui.request({ callerId, action: { kind: 'do', shortcut: 'x' } }, patient)
  const applied = root.pageRequests.settingApply.request({ callerId, settingId: 'a', value: '1' }, patient)
  const { requestId } = shows[0]!
  // The request was addressed to test-page, so another page of the same owner is turned away. That
  // must not use the request up: the right page can still answer it afterwards.
  expect(await connect('owner', 'other-page').app.claimUiRequest(requestId, 'act')).toEqual({ accepted: false })
  expect(await app.claimUiRequest(requestId, 'refuse-typing')).toEqual({ accepted: true })
  await app.ackSettingApply(applies[0]!.requestId, { applied: true, previous: '0' })
  expect([await shown, await applied]).toEqual(['refuse-typing', { applied: true, previous: '0' }])

  const projection = { welcomedAt: 5, guideSuppressions: { tabs: { at: 6, revision: 2 } } }
  const changes = record('settings-changed')
  const first = await app.mergeOnboardingHostProjection(projection)
  expect(first).toMatchObject({ projectionAccepted: true, legacyProjection: { guideSuppressions: {} } })
  // The second answer now contains the whole projection, and the single change counted below shows
  // that repeating it writes nothing new.
  expect(await app.mergeOnboardingHostProjection(projection)).toEqual({ ...first, legacyProjection: projection })
  expect(changes).toHaveLength(1)
})
