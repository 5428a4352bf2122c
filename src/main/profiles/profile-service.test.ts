/*
 * Runs the profile service against real folders, databases and Git repositories: changes and order
 * first, then copies, then deletion. Each test makes its own rig, which `using` disposes of at the
 * end, so tests share nothing but the constant profiles in `three`. The rig also takes the place
 * of the outside world: `trashed` is where deleted folders arrive, `staying` holds profiles that
 * won't quit, and `asked` records requests.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { taskLockReason } from '#common/git/worktree-lock-reason.ts'
import { parseProfileSeed } from '#common/settings/profile-seed.ts'
import { parseWorktreeList } from '#backend/git/providers/worktrees/worktree-list.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { isolatedTasksRoot } from '#backend/tasks/service/task-folders.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestProfiles, testProfile } from './testing/test-profiles.ts'
import { createProfileService } from './profile-service.ts'
import { claimProfileTaskFolder } from './task-folder.ts'

/**
 * Ten lowercase characters, as `createProfileId` makes them, so that they pass the id check.
 */
const [a, b, c] = ['aaaaaaaaaa', 'bbbbbbbbbb', 'cccccccccc']
const three = { profiles: [testProfile(a, 'Ada'), testProfile(b, 'Bo'), testProfile(c, 'Cy')] }

test('a change of name or colour is stamped, and no two profiles get the same name', async () => {
  using rig = createTestProfiles(three)
  const { service } = rig
  const entry = () => service.state().entries[0]!
  // The profile's own name doesn't count as taken. A change of tint alone leaves `updatedAt` as it
  // was, which the exact comparison below proves.
  await service.update(a, { name: 'Ada', tint: true })
  expect(entry()).toEqual({ ...three.profiles[0], tint: true })
  await service.update(a, { color: 'red' })
  expect(entry()).toMatchObject({ color: 'red', updatedAt: 1_000 })

  // 'bo' differs from 'Bo' only in case. 'Default' is what the default profile is called as long
  // as it has no name of its own.
  for (const name of ['bo', 'Default']) await expect(service.update(a, { name })).rejects.toThrow('has this name')
  await service.update(null, { name: 'Home', color: 'blue' })
  expect(service.state().defaultProfile).toEqual({ name: 'Home', color: 'blue', tint: false })
  // Null takes the colour away and leaves the name.
  await service.update(null, { color: null })
  expect(service.state().defaultProfile).toEqual({ name: 'Home', color: null, tint: false })
  // Free now, because the default profile has been called 'Home' since.
  await service.update(a, { name: 'Default' })
  // Well formed, so it passes the id check and fails only because no such profile exists.
  await expect(service.update('dddddddddd', { tint: true })).rejects.toThrow('no longer exists')
})

test.each([
  ['behind the last', a, { after: c }, [b, c, a]],
  ['before the first', c, { before: a }, [c, a, b]],
  ['to one that is gone', a, { after: 'dddddddddd' }, [a, b, c]],
])('a profile moves %s', async (_name, id, anchor, order) => {
  using rig = createTestProfiles(three)
  // Errors are swallowed so that only the resulting order is judged, also for an anchor that
  // doesn't exist.
  await rig.service.reorder(id, anchor).catch(() => {})
  expect(rig.service.state().entries.map((each) => each.id)).toEqual(order)
})

test('a copy begins with what may be copied, and never with a secret or a folder of its source', async () => {
  using rig = createTestProfiles()
  const { db, service, dataDir, home } = rig
  // Among these are an endpoint with a key in its address and an agent whose environment isn't
  // sealed. Neither may turn up in the copy, while the sealed agent may.
  const stored = {
    locale: 'es',
    'agents.modelEndpoint': '"https://key@example.test"',
    'agent.customServers': '[{"env":{"KEY":"s"}},{"env":{"KEY":"…"},"envSealed":true}]',
    'agents.presets': '[{"id":"p"}]',
    actions: '[{"id":"own"}]',
    defaultTasksRoot: JSON.stringify('/disk/tasks'),
    'onboarding.guided': '{"enteredAt":5,"start":{"outcome":"done","at":6}}',
  }
  for (const [key, value] of Object.entries(stored)) db.setSetting(key, value)
  const ways = { branchPrefix: 'ada/', aliases: ['tools'], syncMethod: 'merge', syncPush: true } as const
  const { id: repoId } = db.addRepo({
    path: '/code/repo',
    name: 'repo',
    description: 'Tools',
    ...ways,
    aliases: ['tools'],
  })
  // Commands are stored as a setting under the repository's id, yet must arrive in the seed as
  // part of the repository.
  db.setRepoCommands(repoId, [{ id: 'c', name: 'Set up', command: 'npm ci', trigger: 'copy-created' }])
  mkdirSync(join(dataDir, 'themes/.trash'), { recursive: true })
  writeFileSync(join(dataDir, 'themes/harbor.json'), '{}')
  // Somebody has a folder of that name already.
  mkdirSync(join(home, 'orvane-work'))

  // 'Wörk' loses its mark and its capital and becomes 'work'. The folder made above already takes
  // that name, so the next number is tried: 'work-2'.
  const profile = await service.create({ name: 'Wörk', color: null, from: { kind: 'copy', profileId: null } })
  expect(profile).toMatchObject({ name: 'Wörk', folderName: 'work-2', copiedFrom: null })
  const folder = join(dataDir, 'profiles', profile.id)
  const { settings, ...seed } = parseProfileSeed(JSON.parse(readFileSync(join(folder, 'profile-seed.json'), 'utf8')))!
  // An exact comparison, so a setting that should have stayed behind fails it. The tasks root lay
  // on another disk and gets a folder of the profile there; no worktrees root was stored, so that
  // one goes into the profile's own task folder.
  expect(settings).toEqual({
    locale: 'es',
    'agent.customServers': '[{"env":{"KEY":"…"},"envSealed":true}]',
    'agents.presets': '[{"id":"p"}]',
    actions: '[{"id":"own"}]',
    defaultTasksRoot: '"/disk/tasks/work-2"',
    defaultWorktreeRoot: JSON.stringify(join(home, 'orvane-work-2/worktrees/<REPOSITORY_NAME>')),
    'onboarding.guided': '{"enteredAt":5,"appVersion":"","start":{"outcome":"done","at":6}}',
    'onboarding.welcomedAt': '1000',
    'onboarding.seenGuides': expect.stringContaining('"todo":{"status":"seen"'),
  })
  expect(seed).toMatchObject({
    repos: [
      {
        path: '/code/repo',
        customName: null,
        description: 'Tools',
        ...ways,
        commands: expect.stringContaining('npm ci'),
      },
    ],
    deviceId: expect.stringMatching(/^\w+$/),
  })
  // The hidden folder `.trash` inside the themes was not copied.
  expect(readdirSync(join(folder, 'themes'))).toEqual(['harbor.json'])
})

test('a copy of a profile shares no folder with it, opened or not', async () => {
  using rig = createTestProfiles()
  const { service, dataDir, home, db } = rig
  db.setSetting('locale', 'es')
  const first = await service.create({ name: 'One', color: null, from: { kind: 'copy', profileId: null } })
  // The first copy was never opened and has no database, so this one is made from its seed. The
  // roots in that seed lie in the first copy's own task folder; they are not extended but replaced
  // by ones in 'orvane-two'.
  const second = await service.create({ name: 'Two', color: null, from: { kind: 'copy', profileId: first.id } })
  const seed = readFileSync(join(dataDir, 'profiles', second.id, 'profile-seed.json'), 'utf8')
  expect(parseProfileSeed(JSON.parse(seed))?.settings).toMatchObject({
    locale: 'es',
    defaultTasksRoot: JSON.stringify(join(home, 'orvane-two/tasks')),
    defaultWorktreeRoot: JSON.stringify(join(home, 'orvane-two/worktrees/<REPOSITORY_NAME>')),
  })
})

test('a profile that could not be made leaves nothing behind', async () => {
  using rig = createTestProfiles(three)
  const { service, dataDir, home } = rig
  const from = { kind: 'empty' } as const
  await expect(service.create({ name: 'Bo', color: null, from })).rejects.toThrow('has this name')
  const copy = { kind: 'copy', profileId: a } as const
  // Ada is listed in the state but has no folder on disk, so there is nothing to copy from.
  await expect(service.create({ name: 'New', color: null, from: copy })).rejects.toThrow('no longer exists')
  // Only the state file and the data folder are there, so neither failure left a profile folder or
  // a task folder.
  expect([readdirSync(join(dataDir, 'profiles')), readdirSync(home)]).toEqual([['profiles.json'], ['data']])
})

test('the worktrees of a deleted profile are free again, and so are the branches of those that went with it', async () => {
  using rig = createTestProfiles(three)
  using repo = await createRepository()
  const { service, dataDir, home, options } = rig
  const folder = join(dataDir, 'profiles', a)
  mkdirSync(folder)
  const db = openAppDatabase(join(folder, 'app.db'))
  db.addRepo({ path: repo.path, name: 'repo' })
  // The id of this task goes into the lock reasons below; by it the service can tell the profile's
  // worktrees from others.
  const { id } = db.createTask({ name: 'Task', prompt: '' })
  db.close()
  // This worktree lies in the profile's task folder and goes to the trash with it, unsaved file
  // included.
  const inside = join(claimProfileTaskFolder(home, three.profiles[0]!, options.logger), 'gone')
  await repo.git('worktree', 'add', '-b', 'gone', inside)
  writeFileSync(join(inside, 'unsaved.txt'), 'Work')
  // Beside the first worktree and so in the same task folder. Its commit is on no branch and would
  // be reachable from none once the worktree is gone.
  const loose = `${inside}-loose`
  await repo.git('worktree', 'add', '--detach', loose)
  await repo.git('-C', loose, 'commit', '--allow-empty', '-m', 'On no branch')
  const [kept, foreign] = [await repo.addWorktree('kept'), await repo.addWorktree('foreign')]
  const away = await repo.addWorktree('away')
  // Git still lists and locks a worktree whose folder was removed by hand, so its lock has to be
  // released without the folder.
  rmSync(away, { recursive: true })
  for (const path of [inside, loose, kept, away])
    await repo.git('worktree', 'lock', path, '--reason', taskLockReason(id))
  // Locked for a task that the profile doesn't know, so this lock must survive the deletion.
  await repo.git('worktree', 'lock', foreign, '--reason', taskLockReason('another'))

  await service.delete(a, { deleteFolders: true })
  const worktrees = parseWorktreeList(`${await repo.git('worktree', 'list', '--porcelain')}\n\n`, repo.path, [])
  // The two worktrees from the task folder are no longer listed. The others remain, and only the
  // lock of the foreign task is still in place.
  expect(worktrees.map(({ branchName, locked }) => [branchName, locked])).toEqual([
    ['main', false],
    ['away', false],
    ['foreign', taskLockReason('another')],
    ['kept', false],
  ])
  expect(readFileSync(join(rig.trashed, 'orvane-ada/gone/unsaved.txt'), 'utf8')).toBe('Work')
  // `--branches` shows only what a branch can reach, so the detached commit must have been given
  // one.
  expect(await repo.git('log', '--branches', '--format=%s')).toContain('On no branch')
})

test('what agents wrote for tasks among the data of a deleted profile goes to the trash', async () => {
  using rig = createTestProfiles(three)
  writeFiles(isolatedTasksRoot(join(rig.dataDir, 'profiles', a)), { 'task/report.md': 'Work' })
  // No options are given: this work goes to the trash even when the deletion of folders wasn't
  // asked for.
  await rig.service.delete(a)
  expect(readFileSync(join(rig.trashed, 'tasks/task/report.md'), 'utf8')).toBe('Work')
})

test('a profile stays when the trash refuses its folders', async () => {
  using rig = createTestProfiles(three)
  const { dataDir, home, options } = rig
  mkdirSync(join(dataDir, 'profiles', a))
  const folder = claimProfileTaskFolder(home, three.profiles[0]!, options.logger)
  // Moves nothing and reports why, as a result and not as a rejection. The service has to turn
  // that into an error.
  const trash = async () => ({ moved: 0, failure: 'The disk is full' })
  const deletion = createProfileService({ ...options, trash }).delete(a, { deleteFolders: true })
  await expect(deletion).rejects.toThrow('orvane-ada to the trash: The disk is full')
  // The data folder is still there as well: it may only go once the trash has taken the task
  // folder.
  expect([folder, join(dataDir, 'profiles', a)].map((path) => existsSync(path))).toEqual([true, true])
})

test('what is deleted is a profile that has ended, with the folders that it has marked', async () => {
  using rig = createTestProfiles({ ...three, relaunchAfterUpdate: [a, b] })
  const { service, staying, dataDir, home, options, asked } = rig
  const folderOf = (id: string) => join(dataDir, 'profiles', id)
  for (const id of [a, b]) mkdirSync(folderOf(id))
  // A database that can't be read must not keep a profile from being deleted.
  writeFileSync(join(folderOf(b), 'app.db'), 'broken '.repeat(1000))
  claimProfileTaskFolder(home, three.profiles[0]!, options.logger)
  // Another installation has a profile of that name, too.
  claimProfileTaskFolder(home, { id: 'foreignfor', folderName: 'bo' }, options.logger)

  // Ada's instance now refuses to end, so the deletion has to stop before it touches the list or
  // the folder.
  staying.add(a)
  await expect(service.delete(a, { deleteFolders: true })).rejects.toThrow('still running')
  expect([service.state().entries.length, existsSync(folderOf(a))]).toEqual([3, true])
  staying.clear()
  await service.delete(a, { deleteFolders: true })
  await service.delete(b, { deleteFolders: true })
  expect(service.state().entries).toMatchObject([{ id: c }])
  expect([readdirSync(join(dataDir, 'profiles')), readdirSync(home)]).toEqual([
    ['profiles.json'],
    ['data', 'orvane-bo'],
  ])
  expect(asked).toContainEqual(['sign out', a])
  await expect(service.delete(null)).rejects.toThrow('The default profile cannot be deleted')
  // Refused for its form, before it could become part of a path.
  await expect(service.delete('../aaaaaaa')).rejects.toThrow('Invalid profile id')
})
