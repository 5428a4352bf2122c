/*
 * Checks what stands between the program and a remote: the lock around a sync, the pause after a
 * failed sign-in, the scope of a provider's header, and the replies that git and ssh get to their
 * prompts. The lock and prompt tests use temporary folders and real child processes. For prompts,
 * `credentialsWith` plants a script as the person's own askpass, `credentialsFor` yields an
 * environment, and a shell that plays ssh runs with it.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { entryFile } from '#backend/foundation/entries.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { describeOwnWork, signRenewalMs } from '#backend/foundation/processes/work-owner.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { configEnvironment, type Environment } from '../facade/config-environment.ts'
import { markAsSignInFailure, recognizeAuthFailure, recognizeUnansweredSignIn } from '../errors/sign-in-failures.ts'
import { createFetchCooldown } from './fetch-cooldown.ts'
import { createGitCredentials } from './git-credentials.ts'
import { providerCredentialEnv } from './provider-credentials.ts'
import { acquireSyncLock, isSyncLocked, releaseSyncLock } from './sync-lock.ts'

const { logger } = createRecordingLogger()

test.each([
  { name: 'a dead owner', content: () => JSON.stringify({ pid: spawnSync('true').pid, timestamp: 0 }) },
  {
    name: 'an owner whose process id is another one by now',
    // The parent process is alive, so a look at the pid alone would find an owner; only the start
    // identity tells that it is another process.
    content: async () => JSON.stringify({ ...(await describeOwnWork()), pid: process.ppid, startIdentity: 'earlier' }),
  },
  {
    name: 'an owner in another container, silent for long',
    content: async () => JSON.stringify({ ...(await describeOwnWork()), system: 'elsewhere', timestamp: 0 }),
  },
  { name: 'unreadable content', content: () => 'not json' },
  { name: 'nothing in it since a kill', content: () => '' },
])('of many that find a sync lock with $name, one takes it over', async ({ content }) => {
  using folder = temporaryFolder()
  const locks = join(folder.path, 'orvane/sync/locks')
  await acquireSyncLock(folder.path, 'feature/x')
  await expect(acquireSyncLock(folder.path, 'feature/x')).rejects.toThrow(
    `Sync operation already in progress (pid ${process.pid})`,
  )
  // The name is read from a lock taken for real, so the test needn't know how branch names become
  // file names.
  const lock = join(locks, readdirSync(locks)[0]!)
  await releaseSyncLock(folder.path, 'feature/x')
  writeFileSync(lock, await content())
  utimesSync(lock, 0, 0)
  // Who works elsewhere has some seconds to renew it.
  let awakeMs = 0
  // Each reading of the clock moves it on by a whole renewal period, so a wait measured by it ends
  // after a few readings.
  using _ = vi.spyOn(performance, 'now').mockImplementation(() => (awakeMs += signRenewalMs))

  const attempts = await Promise.allSettled(Array.from({ length: 20 }, () => acquireSyncLock(folder.path, 'feature/x')))
  expect(attempts.filter(({ status }) => status === 'fulfilled')).toHaveLength(1)
  // The winner still holds `feature/x`, so this would be refused if a slash and an underscore led
  // to the same lock file.
  await acquireSyncLock(folder.path, 'feature_x')
  await Promise.all(['feature/x', 'feature_x'].map((branch) => releaseSyncLock(folder.path, branch)))
  expect(readdirSync(locks)).toEqual([])
})

test('the lock of another container holds while it is renewed, whatever process has its id here', async () => {
  using folder = temporaryFolder()
  await acquireSyncLock(folder.path, 'main')
  const locks = join(folder.path, 'orvane/sync/locks')
  const lock = join(locks, readdirSync(locks)[0]!)
  // Here the pid is of a process that has ended, so a check of local processes would wrongly take
  // the owner for dead.
  writeFileSync(lock, JSON.stringify({ pid: spawnSync('true').pid, startIdentity: '', system: 'elsewhere' }))
  const renewal = setInterval(() => utimesSync(lock, new Date(), new Date()), 20)
  await expect(acquireSyncLock(folder.path, 'main')).rejects.toThrow('Sync operation already in progress')
  clearInterval(renewal)
  // It is no longer ours to remove.
  await releaseSyncLock(folder.path, 'main')
  expect(await isSyncLocked(folder.path, 'main')).toBe(true)
})

test('a sign-in that asked pauses automatic fetches, longer each time, until something succeeds', () => {
  let minutes = 0
  const cooldown = createFetchCooldown(() => minutes * 60_000)
  const fail = (remote: string) => cooldown.recordFailure('repo', remote, markAsSignInFailure(new Error('asked')))
  const fetchFrom = (remote: string) => () => cooldown.assertNotCoolingDown('repo', remote)
  cooldown.recordFailure('repo', 'origin', new Error('offline'))
  expect(fetchFrom('origin')).not.toThrow()
  fail('origin')
  expect(fetchFrom('*')).not.toThrow()
  // The first failure was at minute 0. About 1 minute left at 29.5 fits a pause of 30 minutes with
  // the last half rounded up; the next failure in a row then brings 60.
  minutes = 29.5
  expect(fetchFrom('origin')).toThrow('resume in about 1 minute, or as soon as a fetch, pull or push with origin')
  fail('origin')
  expect(fetchFrom('origin')).toThrow('about 60 minutes')
  fail('*')
  // Success with `other` lifts the pause for `*` but not the one for `origin`; success with `*`
  // further down lifts that too.
  cooldown.recordSuccess('repo', 'other')
  expect(fetchFrom('*')).not.toThrow()
  expect(fetchFrom('origin')).toThrow('Skipped an automatic fetch from the remote origin')
  cooldown.recordSuccess('repo', '*')
  expect(fetchFrom('origin')).not.toThrow()
})

test("a provider's header goes only to the remotes in its scope", async () => {
  const lookup = async (url: string) =>
    url.endsWith('inner') ? undefined : { header: 'Authorization: x', urlScope: 'https://host.test/org/' }
  const remotes = [
    'https://host.test/org/a/',
    'https://host.test/org/a/inner',
    'https://host.test/org2/b',
    'http://host.test/org/c',
    'git@host.test:org/d',
  ]
  // Git adds these headers up and an empty value clears those set before, so it comes first; the
  // empty helper does the same for credential helpers. `a/inner` has no header of its own but lies
  // beneath `a`, so it gets the empty value alone. The other three are outside the scope, hence
  // `coversAll` is false.
  expect(await providerCredentialEnv(lookup, remotes, logger)).toEqual({
    env: configEnvironment([
      ['http.https://host.test/org/a.extraHeader', ''],
      ['http.https://host.test/org/a.extraHeader', 'Authorization: x'],
      ['credential.https://host.test/org/a.helper', ''],
      ['http.https://host.test/org/a/inner.extraHeader', ''],
    ]),
    coversAll: false,
  })
  expect(await providerCredentialEnv(lookup, remotes.slice(1), logger)).toBeUndefined()
})

function credentialsWith(dataDir: string, userAskpass: string) {
  const SSH_ASKPASS = join(dataDir, 'mine')
  writeFileSync(SSH_ASKPASS, `#!/bin/sh\n${userAskpass}\n`, { mode: 0o755 })
  return createGitCredentials({
    dataDir,
    wrapperPath: entryFile('askpass-wrapper'),
    scriptRuntime: () => ({ command: process.execPath, options: '' }),
    getEnvironment: async () => ({ SSH_ASKPASS }),
    logger,
  })
}

/** Asks as ssh does, and says what it would send to the server. */
async function askLikeSsh(env: Environment, prompt = "git@host's password: ") {
  // The semicolon lets `echo sent` run whatever the askpass exits with, so `sent` is absent only
  // when the shell itself was ended. `ssh` becomes `$0` and the prompt `$1`.
  const script = 'exec 3>&1; "$SSH_ASKPASS" "$1" >&3; echo sent'
  const { stdout, stderr } = await runChild('sh', ['-c', script, 'ssh', prompt], {
    env: { PATH: process.env.PATH, ...env },
    timeoutMs: 0,
  })
  return recognizeUnansweredSignIn({ stderr: stderr.toString() }) ? `stopped${stdout.toString()}` : stdout.toString()
}

test('an automatic fetch asks nobody, and never sends an empty password', async () => {
  using data = temporaryFolder()
  const { env } = await credentialsWith(data.path, 'echo secret').credentialsFor('unattended')
  // The planted script would say `secret`, which appears in neither result. At the password prompt
  // the caller is ended, since ssh would send even an empty reply; after a passphrase prompt it
  // goes on, as ssh can still try another key.
  expect([await askLikeSsh(env), await askLikeSsh(env, "Enter passphrase for key 'k': ")]).toEqual([
    'stopped',
    'sent\n',
  ])
})

test('a key that nobody could unlock is named as what kept the remote closed', async () => {
  using data = temporaryFolder()
  const { env } = await credentialsWith(data.path, '').credentialsFor('unattended')
  const script =
    '"$SSH_ASKPASS" "Enter passphrase for key \'k\': "; echo "git@host: Permission denied (publickey)." >&2'
  const { stderr } = await runChild('sh', ['-c', script], { env: { PATH: process.env.PATH, ...env }, timeoutMs: 0 })
  expect(recognizeAuthFailure(stderr.toString())?.message).toMatch(/^Your SSH key has a passphrase/)
})

test("the person's own askpass answers their fetch, but only so often and so long", async () => {
  using data = temporaryFolder()
  const credentials = credentialsWith(data.path, 'case $1 in slow*) sleep 600 ;; esac; echo secret')
  const first = await credentials.credentialsFor('user')
  const env = { ...first.env, ORVANE_ASKPASS_MAX_PROMPTS: '2' }
  expect(first.wasInvoked()).toBe(false)
  // The order counts, as all three share the state named in `env`: the first prompt is answered,
  // the second is cut off after 50 ms but still uses up the limit of 2, and the third is refused
  // although its prompt is an ordinary one.
  const answers = [
    await askLikeSsh(env),
    await askLikeSsh({ ...env, ORVANE_ASKPASS_PROMPT_MS: '50' }, 'slow'),
    await askLikeSsh(env),
  ]
  expect([...answers, first.wasInvoked()]).toEqual(['secret\nsent\n', 'stopped', 'stopped', true])
  await first.dispose()
  expect(existsSync(first.env.ORVANE_ASKPASS_STATE!)).toBe(false)

  // A wrapper already on disk with wider rights must be narrowed to its owner again by the next
  // `credentialsFor`.
  chmodSync(first.env.SSH_ASKPASS!, 0o755)
  await (await credentials.credentialsFor('user')).dispose()
  expect(statSync(first.env.SSH_ASKPASS!).mode & 0o777).toBe(0o700)
})

test('ssh is told to notice a dead connection, unless the person has a command of their own for it', async () => {
  using data = temporaryFolder()
  const at = (name: string) => join(data.path, name)
  for (const name of ['ssh', 'own']) {
    writeFileSync(at(name), `#!/bin/sh\necho "${name} $*" >> '${at('calls')}'\n`, { mode: 0o755 })
  }
  writeFileSync(at('config'), `[core]\n  sshCommand = ${at('own')} -4\n`)
  const { env } = await credentialsWith(data.path, '').credentialsFor('unattended')
  for (const own of [{}, { GIT_CONFIG_GLOBAL: at('config') }, { GIT_SSH_COMMAND: `${at('own')} -6` }]) {
    const PATH = `${data.path}:${process.env.PATH}`
    // The folder comes first in `PATH`, so a plain `ssh` is the fake one. `/dev/null` keeps the
    // machine's global settings out, and the fixed variant spares git a trial call to find out
    // which options a command takes, so each round logs one line. `own` is spread last to win over
    // the rest.
    await runChild('git', ['ls-remote', 'ssh://host/repo'], {
      env: { PATH, GIT_CONFIG_GLOBAL: '/dev/null', GIT_SSH_VARIANT: 'ssh', ...env, ...own },
      timeoutMs: 0,
    })
  }
  const calls = readFileSync(at('calls'), 'utf8').trim().split('\n')
  expect(calls).toEqual(
    [/^ssh -o ConnectTimeout=120 /, /^own -4 /, /^own -6 /].map((call) => expect.stringMatching(call)),
  )
})
