/*
 * Checks how profiles that run on another machine are offered, opened, switched to, merged and
 * removed. Most tests go through `createTestHosts`, which joins the real services to a fake
 * `HostServers` that gives one prepared answer and notes its calls in `done`, while `asked` shows
 * which profiles were told to quit or open. One test uses a local box with real folders instead,
 * and the last two call the batch removal and the record merge directly.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CleanupRunResult } from '#common/remote/cleanup-report.ts'
import { parseProfileSeed } from '#common/settings/profile-seed.ts'
import { storedTokenFileName } from '#backend/account/stored-token.ts'
import { openLocalHost } from '#backend/remote/testing/local-host.ts'
import type { Page } from '#platform/page.ts'
import { createSecrets } from '#platform/secrets.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createHostCleanup } from '../../remote/hosts/cleanup/host-cleanup.ts'
import { parseProfilesState, type HostProfileRecord, type ProfilesState } from '../state/profiles-state.ts'
import { hostIdOf } from '../state/snapshot.ts'
import { createHostProfileChannels } from '../profile-channels.ts'
import { createProfileService } from '../profile-service.ts'
import { createTestProfiles, testProfile } from '../testing/test-profiles.ts'
import { createHostProfileService } from './host-profiles.ts'
import type { HostServers } from './host-servers.ts'
import { mergeHostProfileRecord } from './merge-host-record.ts'
import { remoteDirNameForServer } from './server-folders.ts'
import { removeProfileServers } from './remove-several-servers.ts'

/**
 * The first two are profiles of this computer. The others are servers on the box: `far` is free,
 * `taken` is used by Bo, and `going` has a cleanup waiting.
 */
const [a, b, far, taken, going] = ['aaaaaaaaaa', 'bbbbbbbbbb', 'farfarfarf', 'takentaken', 'goinggoing']
const target = { type: 'ssh', sshHost: 'Box', sshUser: 'me' } as const
/**
 * The merge cases at the end depend on `updatedAt`: 50 counts as newer than the local profile, 1
 * as older.
 */
const record = { name: 'Far', color: 'red', updatedAt: 50, lastConnectedAt: 40, account: { id: 'u1', email: 'm@x.y' } }
/**
 * The key has to equal what `serverKey` gives for connection `c1`, or `hostChoice` finds no
 * machine. The host name is in lower case there, and 22 stands in although the target names no
 * port.
 */
const host: HostProfileRecord = {
  key: 'ssh:box|me|22',
  target,
  machine: 'Box',
  seenAt: 7,
  profiles: [
    { id: far, record },
    { id: taken, record: null },
    { id: going, record: null },
  ],
}
const hostId = hostIdOf(host)
/**
 * Leaves the secrets with nothing but the key file in their folder, so a token can be opened only
 * where that file is too.
 */
const noKeyring = () => {
  throw new Error('no keyring')
}
const state: Partial<ProfilesState> = {
  profiles: [testProfile(a, 'Ada'), { ...testProfile(b, 'Bo'), serverId: taken }],
  hostProfiles: [host],
  serverCleanups: [{ id: 'x', machine: 'Box', target, remoteDirName: `.orvane-server-profiles/${going}` }],
}

/**
 * `answer` is returned for each cleanup that a test triggers. `current` is the profile that this
 * instance runs as, where null means the default one.
 */
function createTestHosts(answer: CleanupRunResult = {}, current: string | null = a) {
  const rig = createTestProfiles(state)
  const done: unknown[] = []
  const servers: HostServers = {
    // Only `c1` is known, so another id such as `c2` acts like a connection that does not exist.
    findConnection: (id) => (id === 'c1' ? { id, name: 'Box', ...target } : undefined),
    passwordOf: () => 'secret',
    stop: async (_config, dirName) => void done.push(['stop', dirName]),
    async runCleanup(_config, options, password, dirName) {
      done.push([options, password, dirName])
      return answer
    },
  }
  const options = { ...rig.options, servers, profiles: { ...rig.profiles, current } }
  const service = createProfileService(options)
  return { ...rig, service, done, hosts: createHostProfileService(options, service) }
}

// Of the three servers only `far` is left: `taken` belongs to Bo, and the cleanup `x` names the
// folder of `going`.
test('a machine offers the profiles that nobody here uses and that are to stay', () => {
  using rig = createTestHosts()
  const offered = { id: far, name: 'Far', color: 'red', lastConnectedAt: 40, serverAccountEmail: 'm@x.y' }
  expect(rig.hosts.hostChoice('c1')).toEqual({ hostId, machine: 'Box', profiles: [offered] })
  expect(rig.hosts.hostChoice('c2')).toBeNull()
  expect(rig.service.state().hostProfiles).toEqual([{ id: hostId, machine: 'Box', seenAt: 7, profiles: [offered] }])
})

// The default profile has no entry among the profiles, so null matches none. Bo already uses
// `taken` on this machine, which rules out a second choice there.
test.each([
  ['the default profile', null],
  ['a profile that uses a server there', b],
])('%s has no choice', (_name, current) => {
  using rig = createTestHosts({}, current)
  expect(rig.hosts.hostChoice('c1')).toBeNull()
})

test('a profile ends, takes another server and comes back', async () => {
  using rig = createTestHosts()
  const { hosts, service, asked } = rig
  await expect(hosts.useHostProfile(null, hostId, far)).rejects.toThrow('The default profile cannot use another')
  // `b` is a profile of this computer, but not an id that the machine lists.
  await expect(hosts.useHostProfile(a, hostId, b)).rejects.toThrow('No machine lists that profile')
  await expect(hosts.useHostProfile(a, hostId, taken)).rejects.toThrow('Another profile of this computer uses')
  await hosts.useHostProfile(a, hostId, far)
  expect(service.state().entries[0]).toMatchObject({ id: a, serverId: far })
  // The three refusals came before anybody was asked to quit. No open follows the quit, since the
  // profile was not running before the switch.
  expect(asked).toEqual([['quit', [a], 'update']])
})

test('a profile of another machine gets one here, whose first window is there', async () => {
  using rig = createTestHosts()
  const { hosts, service, dataDir, home, asked } = rig
  await hosts.openHostProfile(hostId, far)
  const created = service.state().entries.at(-1)!
  expect(created).toMatchObject({ name: 'Far', color: 'red', serverId: far })
  const file = join(dataDir, 'profiles', created.id, 'profile-seed.json')
  const { connections, reopenConnectionId } = parseProfileSeed(JSON.parse(readFileSync(file, 'utf8')))!
  // The target names no known hosts file, so the connection points to the standard one under the
  // home folder and nothing is copied.
  expect(connections).toEqual([
    { id: reopenConnectionId, name: 'Box', ...target, knownHostsPath: join(home, '.ssh/known_hosts') },
  ])
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(asked).toEqual([['open', created.id]])
})

test('a profile of another machine begins with the sign-in that the person chose', async () => {
  using rig = createTestHosts()
  const { hosts, service, dataDir } = rig
  const open = () => hosts.openHostProfile(hostId, far, { accountId: 'u1', profileId: null })
  // Nothing is cached about an account yet, so the sign-in is refused before a profile is created.
  await expect(open()).rejects.toThrow('not signed in any more')
  const user = { id: 'u1', email: 'm@x.y', name: 'M' }
  // A sign-in needs both this cached account and the token file written below. They lie with the
  // default profile's data, which `profileId: null` selects.
  rig.db.setSetting('provider.whoami.cache', JSON.stringify({ user, organization: null, otherOrganizations: [] }))
  const secrets = createSecrets({ folder: dataDir, openKeyring: noKeyring })
  writeFileSync(join(dataDir, storedTokenFileName), secrets.encrypt('the token'))
  await open()
  const folder = join(dataDir, 'profiles', service.state().entries.at(-1)!.id)
  const sealed = readFileSync(join(folder, storedTokenFileName))
  // Decrypting in the new folder works only if the key file was copied along with the sealed
  // token.
  expect(createSecrets({ folder, openKeyring: noKeyring }).decrypt(sealed)).toBe('the token')
})

const session = { label: 'Fix it', adapterName: 'codex', worktreePath: '/w', createdAt: 5 }
/**
 * Two sessions and one client, which the case of a server in use expects back as plain counts.
 */
const usage = {
  value: {
    agentSessions: ['s1', 's2'].map((id) => ({ id, ...session })),
    connectedClients: [{ id: 'c', label: 'Laptop' }],
  },
}
// Each row gives the cleanup's answer, whether force is used, and the result. A skipped uninstall
// means in use when nothing was forced, but a failure when it was. A transport warning becomes the
// failure's message.
test.each<[string, CleanupRunResult, boolean, unknown]>([
  ['goes', { uninstall: { status: 'ok' } }, false, { status: 'removed' }],
  [
    'is in use',
    { uninstall: { status: 'skipped' }, usage },
    false,
    { status: 'in-use', sessions: 2, clients: 1, localProfile: null },
  ],
  [
    'stays in spite of force',
    { uninstall: { status: 'skipped' } },
    true,
    { status: 'failed', message: 'The server folder was not removed.' },
  ],
  ['is out of reach', { transportWarning: 'no route' }, false, { status: 'failed', message: 'no route' }],
])('a server that %s', async (_name, answer, force, expected) => {
  using rig = createTestHosts(answer)
  expect(await rig.hosts.removeFromHost(hostId, far, { force })).toEqual(expected)
  const dirName = `.orvane-server-profiles/${far}`
  const options = { uninstall: true, forceUninstall: force, authorizedKeys: false }
  // Force stops the server before the cleanup runs. Without it the cleanup is the only call, so
  // that a server in use keeps running.
  expect(rig.done).toEqual([...(force ? [['stop', dirName]] : []), [options, 'secret', dirName]])
})

test('a server that a profile here uses is removed only by force', async () => {
  using rig = createTestHosts({ uninstall: { status: 'not-found' } })
  const { hosts } = rig
  // The counts are zero because the local user is found first and the machine is not asked at all.
  const inUse = { status: 'in-use', sessions: 0, clients: 0, localProfile: 'Bo' }
  expect(await hosts.removeFromHost(hostId, taken)).toEqual(inUse)
  // A server that is not found counts as removed, since there is nothing left to take away.
  expect(await hosts.removeFromHost(hostId, taken, { force: true })).toEqual({ status: 'removed' })
  await hosts.retryServerCleanup('x')
  expect(rig.service.state().serverCleanups).toEqual([])
})

test("another machine's page has a server removed only when the person agrees", async () => {
  using rig = createTestHosts({ uninstall: { status: 'ok' } })
  const answers = [false, true]
  const channels = createHostProfileChannels({
    hosts: rig.hosts,
    showsRemotePage: () => true,
    // The answers are used up only when the window is asked about the right server: first a
    // refusal, then consent. A wrong id would leave both attempts refused.
    confirmRemoteRemoval: async (_window, ...server) =>
      server.join() === `${hostId},${far}` && answers.shift() === true,
  })
  // `Promise.try` turns an error that the channel throws at once into a rejection, so both
  // attempts can be awaited alike.
  const remove = () =>
    Promise.try(channels['orvane:profiles:remove-from-host']!, { window: {} } as Page, hostId, far, { force: true })
  await expect(remove()).rejects.toThrow('The profile was not deleted')
  expect(rig.done).toEqual([])
  expect(await remove()).toEqual({ status: 'removed' })
})

test.skipIf(process.platform === 'win32')('a deleted profile takes its server along', async () => {
  using rig = createTestProfiles({ profiles: [testProfile(a, 'Ada')] })
  using box = openLocalHost()
  // The WSL executor is the box's own, so the real cleanup runs against folders in a local home.
  const cleanup = createHostCleanup({
    desktopId: 'desk',
    joinHost: async () => undefined,
    openWsl: () => box.executor,
  })
  const wsl = { type: 'wsl', wslDistro: 'Debian' } as const
  const on = { key: 'wsl:debian', target: wsl, machine: 'Debian', seenAt: 7 }
  await rig.profiles.update((before) => ({
    ...before,
    hostProfiles: [{ ...on, profiles: [a, far].map((id) => ({ id, record: null })) }],
  }))
  for (const id of [a, far]) writeFiles(join(box.home, remoteDirNameForServer(id)), { VERSION: '1' })
  const servers: HostServers = {
    ...rig.options.servers,
    runCleanup: (...args) => cleanup.runCleanup(...args),
  }
  // Without `deleteFolders` no removal of the server would be planned.
  await createProfileService({ ...rig.options, servers }).delete(a, { deleteFolders: true })
  // An empty id leaves only the parent of the server folders. It held one for `a` and one for
  // `far`, and just the latter remains.
  expect(readdirSync(join(box.home, remoteDirNameForServer('')))).toEqual([far])
  const { entries, serverCleanups, hostProfiles } = rig.service.state()
  expect([entries, serverCleanups, hostProfiles[0]!.profiles.map(({ id }) => id)]).toEqual([[], [], [far]])
})

test('the server of a deleted profile waits for the person while somebody uses it', async () => {
  using rig = createTestHosts({ uninstall: { status: 'skipped' }, usage })
  const { service, profiles, done } = rig
  // A profile without a `serverId` uses the server under its own id, so listing `a` here gives Ada
  // a server on the box.
  const mine = { ...host, profiles: [...host.profiles, { id: a, record: null }] }
  await profiles.update((before) => ({ ...before, hostProfiles: [mine], serverCleanups: [] }))
  await service.delete(a, { deleteFolders: true })
  const options = { uninstall: true, forceUninstall: false, authorizedKeys: false }
  // The removal that follows a deletion is not forced, so people who still use the server are not
  // cut off.
  expect(done).toEqual([[options, 'secret', `.orvane-server-profiles/${a}`]])
  const { serverCleanups, hostProfiles } = service.state()
  expect(serverCleanups).toMatchObject([{ machine: 'Box' }])
  // It isn't offered any more.
  expect(hostProfiles[0]!.profiles.map(({ id }) => id)).not.toContain(a)
})

test('a server stays where its profile leaves its folders, or another one uses it', async () => {
  using rig = createTestHosts()
  const { service, profiles, done } = rig
  await profiles.update((before) => ({
    ...before,
    profiles: [...before.profiles, { ...testProfile('cccccccccc', 'Cy'), serverId: taken }],
  }))
  // Cy uses the same server, so deleting Bo with his folders must not plan its removal. Cy is the
  // last user, but goes without `deleteFolders`, so the server stays then as well.
  await service.delete(b, { deleteFolders: true })
  await service.delete('cccccccccc')
  expect(done).toEqual([])
  expect(service.state().hostProfiles[0]!.profiles.map(({ id }) => id)).toContain(taken)
})

test('accounts are listed once, with the profiles that are signed in with them', () => {
  using rig = createTestHosts()
  const user = { id: 'u1', email: 'm@x.y', name: 'M' }
  rig.db.setSetting('provider.whoami.cache', JSON.stringify({ user, organization: null, otherOrganizations: [] }))
  // Ada and Bo have no account in their data, so only the default profile is named. `onServer` is
  // true because the machine's record carries the same account id, `u1`.
  expect(rig.hosts.localAccounts(hostId, far)).toEqual([
    { accountId: 'u1', email: 'm@x.y', profiles: ['Default'], sourceProfileId: null, onServer: true },
  ])
})

test('whoever removes several servers waits no longer than the budget', async () => {
  using rig = createTestHosts()
  const settled: unknown[] = []
  // Settled by hand after the budget has run out, to play a server that answers late.
  const { promise: later, resolve: finish } = Promise.withResolvers<CleanupRunResult>()
  const config = { id: 'c', name: 'Box', ...target }
  const jobs = ['quick', 'broken', 'slow'].map((key) => ({ key, config, dirName: key, password: undefined }))
  const outcome = await removeProfileServers(jobs, 'unforced', {
    stop: async () => {},
    runCleanup(_config, _options, _password, dirName) {
      if (dirName === 'broken') return Promise.reject(new Error('no'))
      return dirName === 'slow' ? later : Promise.resolve({ uninstall: { status: 'ok' } })
    },
    log: rig.options.logger,
    budgetMs: 50,
    onSettled: (key, removed) => settled.push([key, removed]),
  })
  // A failed job and one that is still going both count as left when the 50 ms are over.
  expect(outcome).toEqual({ removed: ['quick'], left: ['broken', 'slow'] })
  finish({ uninstall: { status: 'ok' } })
  // The job was not cancelled: its late success still reaches `onSettled`, after the outcome was
  // returned.
  await expect.poll(() => settled).toContainEqual(['slow', true])
})

// A clash of names holds back only the name. For "bo", which meets "Bo" in spite of the case, Ada
// keeps her name but turns red; with no colour to change either, there is no entry at all. The
// spaces around " New " are dropped.
test.each([
  ['older', { updatedAt: 1 }, { entry: null, nameKept: false }],
  ['newer', { name: ' New ' }, { entry: { name: 'New', color: 'red', updatedAt: 50 }, nameKept: false }],
  ['taken by another profile', { name: 'bo' }, { entry: { name: 'Ada', color: 'red' }, nameKept: true }],
  ['taken, in the same colour', { name: 'bo', color: null }, { entry: null, nameKept: true }],
])('a name from another machine that is %s', (_name, change, expected) => {
  const seen = { localId: a, record: { ...record, ...change } }
  expect(mergeHostProfileRecord(parseProfilesState(state), seen, 'Default')).toMatchObject(expected)
})
