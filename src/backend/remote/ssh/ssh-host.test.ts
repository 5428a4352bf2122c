import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { missingSshHost, startSshHost, type SshHost } from '#test/kit/ssh-host.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { createCredentialMemory, type SshPromptAnswer, type SshPromptRequest } from './askpass/credentials.ts'
import { connectAnswersAskpass, passwordAskpass } from './askpass/handles.ts'
import { promptingAskpass } from './askpass/prompting-askpass.ts'
import { startMasterConnection } from './master-connection.ts'
import { runSsh } from './run-ssh.ts'
import { explainSshFailure } from './ssh-errors.ts'
import { SshCommandExecutor } from './ssh-executor.ts'
import { createPerson, openHost, type Person } from './testing/signing-in.ts'

const skipReason = missingSshHost()
afterEach(() => void vi.unstubAllEnvs())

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
    await askpass.cleanup()
    expect(person.asked).toEqual([
      {
        kind: 'password',
        origin: asks === 'password' ? 'ssh' : 'server',
        connectionName: 'Test host',
        account: { user: host.user, host: '127.0.0.1' },
      },
    ])

    const executor = new SshCommandExecutor(host.config, undefined, undefined, master.controlPath)
    const command = await executor.execFile('sh', ['-c', 'printf %s "$1"; exit 3', 'x', `it's "$HOME"; \\ *`])
    expect(command).toEqual({ stdout: `it's "$HOME"; \\ *`, stderr: '', exitCode: 3 })
    const source = join(host.clientHome, 'source')
    writeFileSync(source, 'x'.repeat(300_000))
    await executor.copyToRemote(source, "it's here")
    expect(readFileSync(join(host.home, "it's here"), 'utf8')).toBe(readFileSync(source, 'utf8'))
    await expect(executor.copyToRemote(source, 'no/such/folder')).rejects.toThrow('ssh copy exited with code')
    expect(host.signIns()).toEqual({ accepted: 1, failed: 0 })

    await master.cleanup()
    expect((await executor.execFile('true', [])).exitCode).toBe(255)
  },
)

/** A key of the client's, which the host accepts. */
function addKey(host: SshHost, phrase: string): string {
  const path = join(host.clientHome, '.ssh', 'id_test')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', phrase, '-f', path])
  host.authorize(`${path}.pub`)
  return path
}

test.skipIf(skipReason)('a key signs in, and the phrase that opens it is asked for until it is right', async () => {
  await using host = await openHost()
  const keyPath = addKey(host, 'phrase')
  const config = { ...host.config, sshIdentityFile: keyPath }
  const memory = createCredentialMemory()
  const person = createPerson('wrong', 'phrase')
  const askpass = await askWith(host, person, memory)
  const executor = new SshCommandExecutor(config, askpass)
  expect(await executor.execFile('echo', ['hi'])).toMatchObject({ stdout: 'hi\n' })
  const question = { kind: 'passphrase', origin: 'ssh', connectionName: 'Test host', keyPath }
  expect(person.asked).toEqual([question, question])

  // A command on a connection of its own answers by what the person typed.
  const options = { target: config, exec: runSsh, storedPassword: undefined, sessionPassphrases: undefined, memory }
  const answers = await connectAnswersAskpass(options)
  expect(await new SshCommandExecutor(config, answers).execFile('true', [])).toMatchObject({ exitCode: 0 })
  await Promise.all([askpass.cleanup(), answers?.cleanup()])
})

test.skipIf(skipReason)('a key that the person skips gives way to the password', async () => {
  await using host = await openHost()
  const config = { ...host.config, sshIdentityFile: addKey(host, 'phrase') }
  const person = createPerson({ type: 'skip-key' }, host.password)
  const askpass = await askWith(host, person)
  expect(await new SshCommandExecutor(config, askpass).execFile('true', [])).toMatchObject({ exitCode: 0 })
  expect(person.asked.map(({ kind }) => kind)).toEqual(['passphrase', 'password'])
  await askpass.cleanup()
})

test.skipIf(skipReason)('a stored password that is wrong is sent once, whoever tries again with it', async () => {
  await using host = await openHost()
  const askpass = (await passwordAskpass('not this', { target: host.config, exec: runSsh }))!
  for (const _attempt of [1, 2]) {
    await expect(startMasterConnection(host.config, askpass, undefined)).rejects.toThrow('SSH_AUTH_NEEDED')
  }
  expect(host.signIns()).toEqual({ accepted: 0, failed: 1 })
  await askpass.cleanup()
})

test.skipIf(skipReason)('who dismisses the question ends the sign-in, and sends the host nothing', async () => {
  await using host = await openHost()
  const askpass = await askWith(host, createPerson())
  const start = startMasterConnection(host.config, askpass, undefined)
  await expect(start).rejects.toThrow('the sign-in was cancelled')
  expect(host.signIns()).toEqual({ accepted: 0, failed: 0 })
  await expect.poll(() => host.listClients()).toEqual([])
  await askpass.cleanup()
})

test.skipIf(skipReason)('an abort takes the question back, and leaves no process', async () => {
  await using host = await openHost()
  const [abort, asked, takenBack] = [
    new AbortController(),
    Promise.withResolvers<void>(),
    Promise.withResolvers<void>(),
  ]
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
  await asked.promise
  expect(askpass.prompts.isOpen()).toBe(true)
  abort.abort(new Error('the window closed'))
  await expect(start).rejects.toThrow('the window closed')
  await takenBack.promise
  await expect.poll(() => host.listClients()).toEqual([])
  await askpass.cleanup()
})

test.skipIf(skipReason)('a host with another key than the known one is not spoken to', async () => {
  await using host = await openHost()
  await using other = await startSshHost()
  const line = other.hostKeys.replace(String(other.config.sshPort), String(host.config.sshPort))
  writeFileSync(host.config.knownHostsPath!, line)
  const askpass = (await passwordAskpass(host.password, { target: host.config, exec: runSsh }))!
  const { stderr, exitCode } = await new SshCommandExecutor(host.config, askpass).execFile('true', [])
  expect(exitCode).toBe(255)
  const explained = explainSshFailure(stderr, askpass, host.config)
  expect(explained).toMatch(/^The host key of Test host has changed to SHA256:\S+\. .*confirm it in the settings/)
  expect(host.signIns()).toEqual({ accepted: 0, failed: 0 })
  await askpass.cleanup()
})
