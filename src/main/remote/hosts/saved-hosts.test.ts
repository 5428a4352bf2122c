import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostKeys } from '#common/remote/remote-bridge.ts'
import { unknownRemains } from '#common/remote/cleanup-report.ts'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { savedConnectionsKey } from '#common/settings/profile-seed.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import type { Page } from '#platform/page.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import type { JoinHost } from './cleanup/host-cleanup.ts'
import { applyDisplayPatch } from './display-patch.ts'
import { findSavedConnection } from './find-saved-connection.ts'
import { createHostChannels } from './host-channels.ts'
import { generateSshKey } from './keys/generated-keys.ts'
import { scanSshKeyFolder } from './keys/local-keys.ts'
import { renameWithBackup } from './keys/rename-with-backup.ts'
import { createSavedHosts } from './saved-hosts.ts'

afterEach(() => void vi.unstubAllEnvs())

function openSavedHosts(home: string, stored: unknown = []) {
  const settings = new Map([[savedConnectionsKey, JSON.stringify(stored)]])
  const options = {
    db: {
      getSettingParsed: (key: string): unknown => JSON.parse(settings.get(key) ?? 'null'),
      setSetting: (key: string, text: string) => void settings.set(key, text),
    },
    home,
    dataDir: join(home, 'data'),
    remoteDirName: defaultServerDirName,
    onChanged: vi.fn<() => void>(),
    sessionPasswordOf: () => undefined,
    joinHost: vi.fn<JoinHost>().mockResolvedValue(undefined),
    leaveHost: vi.fn<(id: string) => Promise<void>>().mockResolvedValue(undefined),
  }
  const hosts = createSavedHosts(options)
  const channels = createHostChannels(hosts, options)
  const ask = async <Answer>(name: string, ...args: unknown[]) =>
    (await channels[`native:remote:${name}`]!({} as Page, ...args)) as Answer
  return { ...hosts, ...options, ask, stored: () => options.db.getSettingParsed(savedConnectionsKey) }
}

test.skipIf(missingSshHost())(
  'a host is confirmed, signed in to, given a key, and left without a trace',
  { timeout: 120_000 },
  async () => {
    await using host = await openHost()
    const home = host.clientHome
    const { ask, saved, leaveHost, onChanged } = openSavedHosts(home)
    const { knownHostsPath: _known, ...config } = host.config
    const others = 'ssh-ed25519 AAAA someone@else\n'
    host.write('.ssh/authorized_keys', others)
    const readKeys = () => readFileSync(join(host.home, '.ssh/authorized_keys'), 'utf8')

    const keys = await ask<HostKeys>('get-host-fingerprint', config)
    expect(keys.fingerprint).toMatch(/^SHA256:/)
    await ask('save-with-host-key', { config, hostKeys: keys.raw })
    const pinned = saved.getSaved()[0]!
    expect(pinned).toEqual({ ...config, knownHostsPath: join(home, 'data/known-hosts', config.id) })

    const { password } = host
    const isWrong = { ok: false, stderr: 'SSH_AUTH_NEEDED: the host did not accept the password' }
    expect(await ask('test-ssh-connection', pinned, { password: 'wrong' })).toEqual(isWrong)
    expect(await ask('test-ssh-connection', pinned, { password })).toEqual({ ok: true, stderr: '' })
    const refused = await ask('install-ssh-key-with-password', { config: pinned, password: 'wrong' })
    expect(refused).toEqual(isWrong)
    expect(readdirSync(join(home, '.ssh'))).toEqual([])

    const install = () =>
      ask<{ sshIdentityFile: string }>('install-ssh-key-with-password', { config: pinned, password })
    const { sshIdentityFile } = await install()
    const withKey: ConnectionConfig = { ...pinned, sshIdentityFile }
    expect(await ask('test-ssh-connection', withKey)).toEqual({ ok: true, stderr: '' })
    expect(await ask('list-local-ssh-keys')).toEqual([
      { privatePath: sshIdentityFile, publicPath: `${sshIdentityFile}.pub` },
    ])
    const undone = await ask('rollback-ssh-key-install', { config: pinned, sshIdentityFile, password })
    expect(undone).toEqual({ authorizedKeys: { status: 'ok' }, localKey: { status: 'ok' } })
    expect([readKeys(), readdirSync(join(home, '.ssh'))]).toEqual([others, []])

    await install()
    await ask('save', withKey)
    host.write(`${defaultServerDirName}/VERSION`, 'x')
    const all = { knownHosts: true, localKey: true, remoteAuthorizedKeys: true, remoteUninstall: true }
    const ok = { status: 'ok' }
    expect(await ask('remove-with-cleanup', config.id, { ...all, forceRemoteUninstall: false })).toEqual({
      isRemoved: true,
      remains: { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' },
      authorizedKeys: ok,
      usage: { value: null },
      uninstall: ok,
      knownHosts: ok,
      localKey: ok,
    })
    expect([readKeys(), readdirSync(host.home)]).toEqual([others, ['.ssh']])
    expect([saved.getSaved(), readdirSync(join(home, '.ssh'))]).toEqual([[], []])
    expect(existsSync(pinned.knownHostsPath!)).toBe(false)
    expect(leaveHost).toHaveBeenCalledWith(config.id)
    expect(onChanged).toHaveBeenCalledTimes(3)
  },
)

test.skipIf(missingSshHost())(
  'a host whose connection breaks while it is cleaned up stays with its key, and is removed later',
  async () => {
    await using host = await openHost()
    const hosts = openSavedHosts(host.clientHome)
    const { config, password } = host
    const { sshIdentityFile } = await hosts.setUpKey(config, password)
    hosts.saved.save({ ...config, sshIdentityFile: sshIdentityFile! })
    const isWorking = join(host.home, 'working')
    const endAgents = `#!/bin/sh\n[ -f '${isWorking}' ] || { : >'${isWorking}'; sleep 30; }\n`
    host.write(`${defaultServerDirName}/${serverFiles.node}`, endAgents, 0o755)
    host.write(`${defaultServerDirName}/${serverFiles.entry}`, '')
    const wish = { ...nothing, localKey: true, remoteAuthorizedKeys: true, remoteUninstall: true }

    const removing = hosts.removeWithCleanup(config.id, wish, undefined)
    await waitUntil(() => existsSync(isWorking), { what: 'the host to end its agents' })
    await host.drop()
    expect(await removing).toMatchObject({ isRemoved: false, remains: unknownRemains })
    expect([hosts.saved.getSaved().length, existsSync(sshIdentityFile!)]).toEqual([1, true])

    await host.restart()
    expect(await hosts.removeWithCleanup(config.id, wish, undefined)).toMatchObject({
      isRemoved: true,
      remains: { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' },
    })
    expect([hosts.saved.getSaved(), existsSync(sshIdentityFile!)]).toEqual([[], false])
    expect(readdirSync(host.home).toSorted()).toEqual(['.ssh', 'working'])
  },
)

test.skipIf(missingSshHost())('each way to fail has its own sentence, and changes nothing', async () => {
  await using host = await openHost()
  const { ask } = openSavedHosts(host.clientHome)
  const { config } = host
  const fail = async (change: Partial<ConnectionConfig>) =>
    (await ask<{ stderr: string }>('test-ssh-connection', { ...config, ...change })).stderr
  expect(await fail({ sshPort: await findFreePort() })).toContain('Connection refused')
  writeFiles(host.clientHome, { known: host.hostKeys.replace(/ \S+ \S+/, ' ssh-ed25519 AAAA') })
  expect(await fail({ knownHostsPath: join(host.clientHome, 'known') })).toContain('never confirmed')
  expect(await fail({})).toContain('Permission denied')
  vi.stubEnv('PATH', '/nowhere')
  expect(await fail({})).toContain('Install the OpenSSH client')
  expect(await ask('detect-ssh-toolchain')).toEqual({ ssh: false, sshKeygen: false, sshKeyscan: false })
})

const box = { id: 'a', name: 'Box', type: 'ssh', sshHost: 'box', sshUser: 'me' } as const
const nothing = {
  knownHosts: false,
  localKey: false,
  remoteAuthorizedKeys: false,
  remoteUninstall: false,
  forceRemoteUninstall: false,
}

test('a list that holds what only a newer version can read keeps it', async () => {
  using folder = temporaryFolder()
  const future = { id: 'f', type: 'teleport' }
  const { saved, stored } = openSavedHosts(folder.path, [future, box])
  saved.save({ ...box, name: 'New' })
  saved.save({ ...box, id: 'b' })
  expect(saved.getSaved().map(({ name }) => name)).toEqual(['New', 'Box'])
  expect(saved.remove('a')).toMatchObject({ name: 'New' })
  expect(stored()).toEqual([future, { ...box, id: 'b' }])
})

test('a connection forgets a key of ours that is gone, and no other one', async () => {
  using folder = temporaryFolder({ 'home/.ssh/id_ed25519_orvane_00000002': '' })
  const home = join(folder.path, 'home')
  const at = (id: string, name: string) => ({ ...box, id, sshIdentityFile: join(home, '.ssh', name) })
  const gone = at('gone', 'id_ed25519_orvane_00000001')
  const rest = [at('there', 'id_ed25519_orvane_00000002'), at('own', 'id_mine')]
  const { saved } = openSavedHosts(home, [gone, ...rest])
  expect(await saved.pruneStaleWizardIdentities()).toEqual(['gone'])
  expect(saved.getSaved()).toEqual([{ ...box, id: 'gone' }, ...rest])
})

test('a key stays while another saved host signs in with it', async () => {
  using folder = temporaryFolder()
  const desktopId = 'desk'
  const key = await generateSshKey(box, { home: folder.path, desktopId })
  expect(key.publicKey).toMatch(/ orvane:desk:me@box:22$/)
  const { privatePath } = await key.finalize()
  await expect(key.finalize()).rejects.toThrow('generateSshKey.finalize: already finalized')
  const config = { ...box, sshIdentityFile: privatePath }
  const hosts = openSavedHosts(folder.path, [config, { ...config, id: 'b' }])
  expect(await hosts.removeWithCleanup('a', { ...nothing, localKey: true }, undefined)).toMatchObject({
    localKey: { status: 'skipped' },
  })
  // The last one was made for another profile.
  expect(await hosts.removeWithCleanup('b', { ...nothing, localKey: true }, undefined)).toMatchObject({
    localKey: { status: 'skipped' },
  })
  expect(existsSync(privatePath)).toBe(true)
})

test('a host that its windows do not leave stays, and the connection to it is let go', async () => {
  using folder = temporaryFolder()
  const hosts = openSavedHosts(folder.path, [box])
  const release = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  hosts.joinHost.mockResolvedValue({ release })
  hosts.leaveHost.mockRejectedValue(new Error('not saved'))
  const removing = hosts.removeWithCleanup('a', { ...nothing, remoteUninstall: true }, undefined)
  await expect(removing).rejects.toThrow('not saved')
  expect([hosts.saved.getSaved(), release.mock.calls.length]).toEqual([[box], 1])
})

test('only private keys are listed, without what a replacement set aside', async () => {
  const header = '-----BEGIN OPENSSH PRIVATE KEY-----\n'
  using folder = temporaryFolder({
    id_rsa: header,
    'id_rsa.pub': '',
    'id_ed25519.pub': '',
    'id_rsa.orvane-backup-1-00': header,
    id_note: 'no key',
    config: '',
  })
  const privatePath = join(folder.path, 'id_rsa')
  expect(await scanSshKeyFolder(folder.path)).toEqual([{ privatePath, publicPath: `${privatePath}.pub` }])
  expect(await scanSshKeyFolder(join(folder.path, 'none'))).toEqual([])
})

test('files are replaced all or none', async () => {
  using folder = temporaryFolder({ a: 'new a', b: 'new b', 'to-a': 'old a', 'to-b': 'old b' })
  const at = (name: string) => join(folder.path, name)
  const move = (from: string, to: string) => ({ from: at(from), to: at(to) })
  await expect(renameWithBackup([move('a', 'to-a'), move('none', 'to-b')])).rejects.toThrow('ENOENT')
  expect([readFileSync(at('to-a'), 'utf8'), readFileSync(at('to-b'), 'utf8')]).toEqual(['old a', 'old b'])
  await renameWithBackup([move('b', 'to-b')])
  expect(readdirSync(folder.path).toSorted()).toEqual(['to-a', 'to-b'])
  expect(readFileSync(at('to-b'), 'utf8')).toBe('new b')
})

test.each([
  [undefined, {}, 'unbound'],
  ['none', {}, 'unknown-host'],
  ['fixed', {}, 'unknown-host'],
  ['a', { accent: 'teal', sshHost: 'evil' }, 'invalid-patch'],
  ['a', { notificationsMuted: 1 }, 'invalid-patch'],
])('the page of %s may not change %j', (id, patch, refuse) => {
  expect(applyDisplayPatch(id, [box, { ...box, id: 'fixed', builtin: true }], patch)).toEqual({ refuse })
})

test('a host page marks its own host alone', () => {
  const marked = { ...box, accent: 'teal' } as const
  expect(applyDisplayPatch('a', [marked], { accent: null, notificationsMuted: true })).toEqual({
    config: { ...box, notificationsMuted: true },
  })
})

test.each([
  [{ kind: 'id', id: 'b' }, 'b'],
  [{ kind: 'ssh', host: 'BOX', user: 'me' }, 'a'],
  [{ kind: 'ssh', host: 'box' }, undefined],
  [{ kind: 'ssh', host: 'prod' }, 'b'],
  [{ kind: 'ssh', host: 'box', user: 'you', port: 22 }, undefined],
  [{ kind: 'wsl', distro: 'debian' }, 'w'],
  [{ kind: 'local' }, undefined],
] as const)('%j means the saved connection %s', (target, id) => {
  const saved: ConnectionConfig[] = [
    box,
    { ...box, id: 'b', sshUser: 'you', sshPort: 2222, sshAlias: 'prod' },
    { id: 'w', name: '', type: 'wsl', wslDistro: 'Debian' },
  ]
  expect(findSavedConnection(target, saved)?.id).toBe(id)
})
