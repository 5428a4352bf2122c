/*
 * Drives the ssh code against a test host and checks three sides of each sign-in: what the command
 * returns, which questions the person got, and how many sign-ins the host counted. Tests begin
 * with `openHost`, which also points the environment at the host's client files, so it has to run
 * before ssh starts. A scripted person or a stored password then feeds an askpass handle, and that
 * handle goes to a master connection or to an executor. Host-side counts and client lists are
 * polled, because they can lag behind what the client has already seen.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { connect, createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, expect, test, vi } from 'vitest'
import { once } from '#common/collections/once.ts'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { missingSshHost, startSshHost, type SshHost } from '#test/kit/ssh-host.ts'
import { waitForAnnounce } from '../install/announce.ts'
import { runProbe } from '../install/probe.ts'
import { readDaemonStamps } from '../uncalled/server-control.ts'
import { installOn } from '../install/testing/install-on.ts'
import { packSmallBuild } from '../install/testing/small-build.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { createCredentialMemory, type SshPromptAnswer, type SshPromptRequest } from './askpass/credentials.ts'
import { connectAnswersAskpass, passwordAskpass } from './askpass/handles.ts'
import { promptingAskpass } from './askpass/prompting-askpass.ts'
import { resolveDialAlias } from './dial-alias.ts'
import { openPortForward } from './forward/port-forward.ts'
import { findFreePort } from './forward/wait-for-port.ts'
import { captureHostKeysViaSsh, fingerprintOf, scanHostKeys, sshConfigRedirects } from './host-keys.ts'
import { installPublicKeyWithPassword } from './install-key.ts'
import { startMasterConnection } from './master-connection.ts'
import { runSsh } from './run-ssh.ts'
import { explainSshFailure } from './ssh-errors.ts'
import { SshCommandExecutor } from './ssh-executor.ts'
import { createPerson, openHost, type Person } from './testing/signing-in.ts'

/**
 * Worked out once as the file loads and handed to each test, so one missing requirement skips them
 * all instead of failing them one by one.
 */
const skipReason = missingSshHost()
// `openHost` stubs the environment and leaves it stubbed. Without this step a later test would
// start with the variables of a host that is already gone.
afterEach(() => void vi.unstubAllEnvs())

/**
 * The stored password and the session passphrases are left undefined, so an answer can come only
 * from the person or from `memory`. The default memory is new for each call; a test that needs to
 * see what was remembered passes its own.
 */
function askWith({ config }: SshHost, { prompter }: Person, memory = createCredentialMemory()) {
  const common = { target: config, exec: runSsh, storedPassword: undefined, sessionPassphrases: undefined, memory }
  return promptingAskpass({ ...common, prompter, connectionName: config.name }) as Promise<AskpassHandle>
}

test.skipIf(skipReason).each(['password', 'keyboard-interactive'] as const)(
  'after one answer to %s, commands and copies run without a further question',
  async (asks) => {
    await using host = await openHost({ asks, homeName: 'a tester' })
    const person = createPerson(host.password)
    const askpass = await askWith(host, person)
    const master = await startMasterConnection(host.config, askpass, undefined)
    // The handle goes away before the first command, so everything below has to work through the
    // shared connection alone.
    await askpass.cleanup()
    // One entry means one question for the whole sign-in. The origin differs because ssh itself
    // words the question for `password`, while the server words it for `keyboard-interactive`.
    expect(person.asked).toEqual([
      {
        kind: 'password',
        origin: asks === 'password' ? 'ssh' : 'server',
        connectionName: 'Test host',
        account: { user: host.user, host: '127.0.0.1' },
      },
    ])

    // No askpass is passed, only the control path. A command that left the shared connection would
    // have no password to sign in with.
    const executor = new SshCommandExecutor(host.config, undefined, undefined, master.controlPath)
    // The argument holds a quote, a dollar sign, a semicolon, a backslash and a star, which a
    // shell would change if they arrived unquoted. `printf` returns `$1` as the remote shell got
    // it, and the exit code 3 shows that the command's own code comes through.
    const command = await executor.execFile('sh', ['-c', 'printf %s "$1"; exit 3', 'x', `it's "$HOME"; \\ *`])
    expect(command).toEqual({ stdout: `it's "$HOME"; \\ *`, stderr: '', exitCode: 3 })
    const source = join(host.clientHome, 'source')
    // At 300,000 bytes the file is larger than a Linux pipe usually holds (65,536), so the copy
    // can't pass in a single write.
    writeFileSync(source, 'x'.repeat(300_000))
    await executor.copyToRemote(source, "it's here")
    expect(readFileSync(join(host.home, "it's here"), 'utf8')).toBe(readFileSync(source, 'utf8'))
    // The two targets fail at different moments: the missing folder when the file is opened,
    // `/dev/full` only when bytes are written to it. The second must still bring the remote
    // message back.
    await expect(executor.copyToRemote(source, 'no/such/folder')).rejects.toThrow('ssh copy exited with code')
    await expect(executor.copyToRemote(source, '/dev/full')).rejects.toThrow('No space left on device')
    // The command and the three copies add nothing to the count, so the one accepted sign-in is
    // that of the master connection.
    await expect.poll(() => host.signIns()).toEqual({ accepted: 1, failed: 0 })

    await master.cleanup()
    // With the master gone the executor has neither a connection to share nor a password, so ssh
    // fails with 255, the code it keeps for its own errors.
    expect((await executor.execFile('true', [])).exitCode).toBe(255)
  },
)

test.skipIf(skipReason)('a host whose shell greets each command gets a server', async () => {
  await using host = await openHost({ shell: '/bin/bash' })
  // The second greeting sets the title of a terminal, and ends no line.
  host.write('.bashrc', `echo Welcome; printf '\\033]0;host\\007'`)
  // The key has no phrase, so the executor needs no askpass. It also has no control path, so each
  // command opens its own connection and meets the greeting again.
  const executor = new SshCommandExecutor({ ...host.config, sshIdentityFile: addKey(host, '') })
  using folder = temporaryFolder()
  const { port } = await installOn(executor, packSmallBuild(folder.path))
  // The probe and the stamps must both read the port that the install announced, which shows that
  // the greeting was kept apart from the output in all three.
  expect(await runProbe(executor, defaultServerDirName)).toMatchObject({ os: 'Linux', daemon: { port } })
  expect(await readDaemonStamps(executor)).toMatchObject({ port })
})

test.skipIf(skipReason)('a copy or an install that loses its connection says so', async () => {
  await using host = await openHost()
  const askpass = await askWith(host, createPerson(host.password))
  const master = await startMasterConnection(host.config, askpass, undefined)
  await askpass.cleanup()
  const executor = new SshCommandExecutor(host.config, undefined, undefined, master.controlPath)
  // The remote command first writes a line and then sleeps, so it is certain to be running, and
  // not yet finished, when the connection drops.
  const install = executor.spawn('sh', ['-c', 'echo installing >&2; sleep 60'], { stdio: ['ignore', 'pipe', 'pipe'] })
  // Waits for that line. If the host dropped earlier, the test could hit the start of the command
  // instead of a running install.
  await new Promise((resolve) => install.stderr!.once('data', resolve))
  const server = waitForAnnounce(install, {})
  // Progress is reported again and again during a copy; `once` keeps the drop to the first report.
  const dropOnce = once(() => host.drop())
  // `/dev/zero` has no end, so this copy can't finish by itself before the connection is lost.
  const copy = executor.copyToRemote('/dev/zero', '/dev/null', { onBytes: () => void dropOnce() })
  // Both rejections come from the same drop. They are awaited together so that neither promise
  // rejects while nothing is listening to it.
  await Promise.all([
    expect(copy).rejects.toThrow('The connection to the host was lost'),
    expect(server).rejects.toMatchObject({ explanation: 'The connection to the host was lost. Try again.' }),
  ])
  await master.cleanup()
})

test.skipIf(skipReason)('a stored password is given to a host whose key is known by another name', async () => {
  await using host = await openHost()
  // With `HostKeyAlias`, ssh looks the key up as `shop` and not by address.
  writeFileSync(join(host.clientHome, '.ssh/config'), 'Host 127.0.0.1\n  HostKeyAlias shop\n')
  // Swaps the first field of the file, the host's name, for the alias. The known key can then be
  // found only by someone who asks ssh for its settings, which is why the askpass is given
  // `runSsh`.
  writeFileSync(host.config.knownHostsPath!, host.hostKeys.replace(/^\S+/, 'shop'))
  const askpass = (await passwordAskpass(host.password, { target: host.config, exec: runSsh }))!
  expect(await new SshCommandExecutor(host.config, askpass).execFile('true', [])).toMatchObject({ exitCode: 0 })
  await askpass.cleanup()
})

/** Makes a key for the client, which the host accepts. */
function addKey(host: SshHost, phrase: string): string {
  // The path is the same for each call, so call this once per host: `ssh-keygen` asks before it
  // overwrites a file. An empty phrase leaves the key unencrypted, and ssh then asks nothing to
  // open it.
  const path = join(host.clientHome, '.ssh', 'id_test')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', phrase, '-f', path])
  host.authorize(`${path}.pub`)
  return path
}

test.skipIf(skipReason)('a key signs in, and the phrase that opens it is asked for until it is right', async () => {
  await using host = await openHost()
  const keyPath = addKey(host, 'phrase')
  const config = { ...host.config, sshIdentityFile: keyPath }
  // Kept in a variable because the second askpass below must read the same memory that the first
  // one fills.
  const memory = createCredentialMemory()
  const person = createPerson('wrong', 'phrase')
  const askpass = await askWith(host, person, memory)
  const executor = new SshCommandExecutor(config, askpass)
  expect(await executor.execFile('echo', ['hi'])).toMatchObject({ stdout: 'hi\n' })
  const question = { kind: 'passphrase', origin: 'ssh', connectionName: 'Test host', keyPath }
  // The first question has no `wasRefused`; the second has it because `wrong` didn't open the key.
  // A third question would have been dismissed, as the person has only two answers.
  expect(person.asked).toEqual([question, { ...question, wasRefused: true }])

  // A command on a connection of its own answers by what the person typed.
  const options = { target: config, exec: runSsh, storedPassword: undefined, sessionPassphrases: undefined, memory }
  // These options hold no prompter, so the phrase can come only from the memory. Success also
  // shows that the right phrase was kept and not the refused one.
  const answers = await connectAnswersAskpass(options)
  expect(await new SshCommandExecutor(config, answers).execFile('true', [])).toMatchObject({ exitCode: 0 })
  await Promise.all([askpass.cleanup(), answers?.cleanup()])
})

test.skipIf(skipReason)('a key that the person skips gives way to the password', async () => {
  await using host = await openHost()
  const config = { ...host.config, sshIdentityFile: addKey(host, 'phrase') }
  // Skipping is not cancelling: ssh goes on to its next way of signing in, and the second answer
  // is used for the password.
  const person = createPerson({ type: 'skip-key' }, host.password)
  const askpass = await askWith(host, person)
  expect(await new SshCommandExecutor(config, askpass).execFile('true', [])).toMatchObject({ exitCode: 0 })
  expect(person.asked.map(({ kind }) => kind)).toEqual(['passphrase', 'password'])
  await askpass.cleanup()
})

test.skipIf(skipReason)('a stored password that is wrong is sent once, whoever tries again with it', async () => {
  await using host = await openHost()
  const askpass = (await passwordAskpass('not this', { target: host.config, exec: runSsh }))!
  // Both attempts share one askpass, which is where it is remembered that the password was already
  // given. A new handle for each attempt would send it again.
  for (const _attempt of [1, 2]) {
    await expect(startMasterConnection(host.config, askpass, undefined)).rejects.toThrow('SSH_AUTH_NEEDED')
  }
  // Two attempts but one failure at the host: the second ended with the same error before a
  // password was sent.
  await expect.poll(() => host.signIns()).toEqual({ accepted: 0, failed: 1 })
  await askpass.cleanup()
})

test.skipIf(skipReason)('what the person typed last is not sent again, though the host asked no more', async () => {
  // With a single try allowed, the host hangs up after the first wrong password, so the client
  // gets no second prompt that would reveal the refusal.
  await using host = await openHost({ settings: ['MaxAuthTries 1'] })
  const memory = createCredentialMemory()
  const person = createPerson('wrong', host.password)
  const askpass = await askWith(host, person, memory)
  // The person is asked once here and types `wrong`. The connection ends with 255 while that
  // answer is still the last one in memory.
  await expect(startMasterConnection(host.config, askpass, undefined)).rejects.toThrow('exited with code 255')
  const master = await startMasterConnection(host.config, askpass, undefined)
  await expect.poll(() => host.signIns()).toEqual({ accepted: 1, failed: 1 })
  // The second start asks anew and says that the last answer was refused, instead of sending
  // `wrong` again. That leaves one failed and one accepted sign-in, for two questions in all.
  expect(person.asked.map(({ wasRefused }) => wasRefused)).toEqual([undefined, true])
  await Promise.all([master.cleanup(), askpass.cleanup()])
})

test.skipIf(skipReason)('who dismisses the question ends the sign-in, and sends the host nothing', async () => {
  await using host = await openHost()
  // A person without answers dismisses the first question.
  const askpass = await askWith(host, createPerson())
  const start = startMasterConnection(host.config, askpass, undefined)
  await expect(start).rejects.toThrow('the sign-in was cancelled')
  // An empty password would have counted as a failed sign-in, so zero failures shows that
  // cancelling sends none. The empty client list then shows that the ssh process has ended too.
  await expect.poll(() => host.signIns()).toEqual({ accepted: 0, failed: 0 })
  await expect.poll(() => host.listClients()).toEqual([])
  await askpass.cleanup()
})

test.skipIf(skipReason)('what several clients ask at once, the person answers once', async () => {
  await using host = await openHost()
  // In the first round the question is dismissed and all three commands fail; in the second one
  // answer serves all three. Each round makes its own person and askpass, so the dismissal does
  // not carry over.
  for (const [answers, exitCode] of [
    [[], 255],
    [[host.password], 0],
  ] as const) {
    const person = createPerson(...answers)
    const askpass = await askWith(host, person)
    const executor = new SshCommandExecutor(host.config, askpass)
    // The executor has no control path, so these are three separate connections, each needing the
    // password at about the same time.
    const runs = await Promise.all([1, 2, 3].map(() => executor.execFile('true', [])))
    expect(runs.map((run) => run.exitCode === 0)).toEqual(runs.map(() => exitCode === 0))
    expect(person.asked).toHaveLength(1)
    await askpass.cleanup()
  }
  // Three accepted sign-ins come from the second round, and the dismissed round adds no failure.
  await expect.poll(() => host.signIns()).toEqual({ accepted: 3, failed: 0 })
})

test.skipIf(skipReason)('an abort takes the question back, and leaves no process', async () => {
  await using host = await openHost()
  // The two promises mark the moments the test depends on: the question has reached the prompter,
  // and the prompter has been told to take it back.
  const [abort, asked, takenBack] = [
    new AbortController(),
    Promise.withResolvers<void>(),
    Promise.withResolvers<void>(),
  ]
  // This prompter answers only after its signal fires. If the abort did not reach it, the question
  // would stay open and the test would run into its time limit.
  const prompter = {
    isOpen: () => true,
    ask(_request: SshPromptRequest, signal: AbortSignal) {
      asked.resolve()
      signal.addEventListener('abort', () => takenBack.resolve())
      return takenBack.promise.then((): SshPromptAnswer => ({ type: 'cancel' }))
    },
  }
  const askpass = await askWith(host, { asked: [], prompter })
  const start = startMasterConnection(host.config, askpass, abort.signal)
  // Aborting before the question is open would only test a start that was stopped early.
  await asked.promise
  expect(askpass.prompts.isOpen()).toBe(true)
  abort.abort(new Error('the window closed'))
  // The caller gets the reason given to `abort`, not the `cancel` that the prompter answers
  // afterwards.
  await expect(start).rejects.toThrow('the window closed')
  await takenBack.promise
  await expect.poll(() => host.listClients()).toEqual([])
  await askpass.cleanup()
})

test.skipIf(skipReason)('a host with another key than the known one is not spoken to', async () => {
  await using host = await openHost()
  await using other = await startSshHost()
  // Puts this host's port into the other host's line, so the entry names the host under test but
  // holds a foreign key.
  const line = other.hostKeys.replace(String(other.config.sshPort), String(host.config.sshPort))
  writeFileSync(host.config.knownHostsPath!, line)
  const askpass = (await passwordAskpass(host.password, { target: host.config, exec: runSsh }))!
  const { stderr, exitCode } = await new SshCommandExecutor(host.config, askpass).execFile('true', [])
  expect(exitCode).toBe(255)
  const explained = explainSshFailure(stderr, askpass, host.config)
  expect(explained).toMatch(/^The host key of Test host has changed to SHA256:\S+\. .*confirm it in the settings/)
  // The password was ready in the askpass, yet the host counted no attempt: ssh stops at the key,
  // before it signs in.
  await expect.poll(() => host.signIns()).toEqual({ accepted: 0, failed: 0 })
  await askpass.cleanup()
})

test.skipIf(skipReason)('a key that was installed with the password lets in without it', async () => {
  await using host = await openHost()
  const { sshPort, knownHostsPath } = host.config
  const shown = await scanHostKeys('127.0.0.1', sshPort)
  // The scan gives the key without the comment at the end of the host's own line, so that last
  // field is cut off before comparing.
  expect(shown?.trim()).toBe(host.hostKeys.trim().replace(/ \S+$/, ''))
  expect(await captureHostKeysViaSsh('127.0.0.1', sshPort)).toBe(shown)
  const known = execFileSync('ssh-keygen', ['-lf', knownHostsPath!], { encoding: 'utf8' })
  // `ssh-keygen` works out the fingerprint independently from the known-hosts file, and ours has
  // to appear in its output.
  expect(known).toContain(await fingerprintOf(shown!))
  expect(await fingerprintOf('no key')).toBeUndefined()

  // The space in the path and the apostrophe in the key's comment would both break a command that
  // was put together without quoting.
  const keyPath = join(host.clientHome, 'new key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', "it's mine", '-f', keyPath])
  const accepted = join(host.home, '.ssh/authorized_keys')
  // The existing line has no line break at its end. A key simply appended would join it and spoil
  // both entries.
  host.write('.ssh/authorized_keys', 'ssh-ed25519 OTHER without an end')
  const install = { config: host.config, publicKeyPath: `${keyPath}.pub` }
  const refused = await installPublicKeyWithPassword({ ...install, password: 'wrong' })
  expect(refused).toEqual({ ok: false, stderr: 'SSH_AUTH_NEEDED: the host did not accept the password' })
  // Installing twice must leave the key in the file once, as the comparison below shows.
  for (const _time of [1, 2])
    expect(await installPublicKeyWithPassword({ ...install, password: host.password })).toEqual({
      ok: true,
      stderr: '',
    })
  expect(readFileSync(accepted, 'utf8')).toBe(
    `ssh-ed25519 OTHER without an end\n${readFileSync(`${keyPath}.pub`, 'utf8')}`,
  )
  const executor = new SshCommandExecutor({ ...host.config, sshIdentityFile: keyPath })
  expect(await executor.execFile('true', [])).toMatchObject({ exitCode: 0 })
})

test.skipIf(skipReason)('whoever is refused on the way to a host is not told that the host shows no key', async () => {
  await using host = await openHost()
  // `inner` has no address of its own; the way to it leads through the test host, and that is
  // where the refusal happens.
  const way = `Host inner\n  ProxyJump 127.0.0.1:${host.config.sshPort}\n`
  // Without a gate the jump stops at the unknown host key. With checking off for the jump host it
  // gets past that and fails at the sign-in, so each reason is reached in turn.
  for (const [gate, reason] of [
    ['', 'Host key verification failed'],
    ['Host 127.0.0.1\n  StrictHostKeyChecking no\n', 'Permission denied'],
  ]) {
    writeFileSync(join(host.clientHome, '.ssh/config'), way + gate)
    const refused = new RegExp(`leads through another host, which refused[^]*${reason}`)
    await expect(captureHostKeysViaSsh('inner', undefined)).rejects.toThrow(refused)
  }
})

test.skipIf(skipReason)('a port of the host is forwarded, with a connection of its own or a shared one', async () => {
  await using host = await openHost()
  // Whoever only looks whether the port answers hangs up without reading.
  const server = createServer((socket) => socket.on('error', () => {}).end('hello'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port: remotePort } = server.address() as AddressInfo
  const { config, password } = host
  const askpass = await passwordAskpass(password, { target: config, exec: runSsh })
  const master = await startMasterConnection(config, askpass, undefined)
  const onExit = vi.fn<(code: number | null) => void>()

  const withKey = { config: { ...config, sshIdentityFile: addKey(host, '') } }
  // The ways are a shared connection, a password, and a key used twice. Each one is spread over
  // `config`, so `withKey` replaces it with the config that names the key. Every round closes its
  // forward and takes a new port.
  for (const way of [{ controlPath: master.controlPath }, { password }, withKey, withKey]) {
    const localPort = await findFreePort()
    const forward = await openPortForward({ config, ...way, localPort, remotePort, onExit })
    expect(await text(connect(localPort, '127.0.0.1'))).toBe('hello')
    await forward.close()
    await expect(text(connect(localPort, '127.0.0.1'))).rejects.toThrow('ECONNREFUSED')
  }
  // Four forwards were closed on purpose, and none of them counts as an exit.
  expect(onExit).not.toHaveBeenCalled()
  const localPort = await findFreePort()
  await openPortForward({ config, password, localPort, remotePort, onExit })
  // This forward has its own connection and is not closed by us, so losing the host must be
  // reported, once and with ssh's code 255.
  await host.drop()
  await expect.poll(() => onExit.mock.calls).toEqual([[255]])

  await Promise.all([master.cleanup(), askpass?.cleanup()])
  server.close()
})

test.skipIf(skipReason)('what people set for their own sessions with a host changes none of ours', async () => {
  await using host = await openHost()
  const server = createServer((socket) => socket.on('error', () => {}).end('hello'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port: takenPort } = server.address() as AddressInfo
  // Each of these settings would disturb a session of ours: `BatchMode` forbids the password
  // question, and `LocalCommand` prints `connected` into the output.
  const settings = ['Host *', 'BatchMode yes', 'PermitLocalCommand yes', 'LocalCommand echo connected']
  // The server above already holds `takenPort`, so this forward can't be set up, and
  // `ExitOnForwardFailure` would then end the connection.
  const forward = ['ExitOnForwardFailure yes', `LocalForward ${takenPort} localhost:80`, '']
  writeFileSync(join(host.clientHome, '.ssh/config'), [...settings, ...forward].join('\n'))

  const { config, password } = host
  const askpass = await passwordAskpass(password, { target: config, exec: runSsh })
  const master = await startMasterConnection(config, askpass, undefined)
  const { controlPath } = master
  // One executor signs in by itself and the other shares the master. Both must return exactly
  // `hi`, with nothing from the local command and nothing on stderr.
  for (const executor of [
    new SshCommandExecutor(config, askpass),
    new SshCommandExecutor(config, undefined, undefined, controlPath),
  ])
    expect(await executor.execFile('echo', ['hi'])).toEqual({ stdout: 'hi\n', stderr: '', exitCode: 0 })
  const localPort = await findFreePort()
  const forwarded = await openPortForward({ config, controlPath, localPort, remotePort: takenPort, onExit: () => {} })
  expect(await text(connect(localPort, '127.0.0.1'))).toBe('hello')
  await forwarded.close()
  await Promise.all([master.cleanup(), askpass?.cleanup()])
  server.close()
})

test.skipIf(skipReason)('an alias is dialled while it leads to the saved host and changes nothing else', async () => {
  await using host = await openHost()
  const { sshHost, sshPort } = host.config
  const config = { ...host.config, sshAlias: 'box' }
  // Writes a fresh configuration for each call, with `line` as the only thing that varies. `box`
  // leads to the saved address and port each time.
  const resolve = (line: string, withPassword = false) => {
    const lines = ['Host box', `HostName ${sshHost}`, `Port ${sshPort}`, line, '']
    writeFileSync(join(host.clientHome, '.ssh/config'), lines.join('\n'))
    return resolveDialAlias(config, { withPassword })
  }
  const plain = { ...config, sshDialHost: 'box', sshDialProxied: false }
  expect(await resolve('')).toEqual(plain)
  expect(await resolve('ProxyJump other')).toEqual({ ...plain, sshDialProxied: true })
  // `toBe` checks for the very same object: when the alias is not used, the config comes back
  // untouched. Here the password decides it, as the same line without one gives a proxied alias.
  expect(await resolve('ProxyJump other', true)).toBe(config)
  // Only the alias leads there.
  expect(await resolve('ProxyJump other\nLocalForward 80 x:80')).toEqual({ ...plain, sshDialProxied: true })
  expect(await resolve('ProxyJump other\nSessionType none')).toBe(config)
  // Without a proxy the saved address works as well as the alias, so one setting that changes the
  // session is enough to give the alias up.
  for (const line of ['LocalForward 80 x:80', 'RemoteCommand top', 'RequestTTY force', 'SessionType none'])
    expect(await resolve(line)).toBe(config)
  expect(await resolveDialAlias({ ...config, sshHost: 'elsewhere' }, { withPassword: false })).not.toHaveProperty(
    'sshDialHost',
  )
  // `box` is sent on to another name by its `HostName`, while no block matches the plain address,
  // which stays what it is.
  expect(await sshConfigRedirects('box', undefined)).toBe(true)
  expect(await sshConfigRedirects('127.0.0.1', sshPort)).toBe(false)
})
