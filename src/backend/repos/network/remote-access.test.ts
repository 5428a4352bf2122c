/*
 * Checks how remote access chooses between a provider's token and git's own sign-in, and what it
 * adds to a person's ssh command. Each test builds an access with made-up tokens and settings,
 * then hands it work that runs real git or throws what git would print. The refusals matter most:
 * they decide whether the work runs again with another account, runs again without a token, or
 * fails with a text for the person.
 */
import { execFile } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { PushError } from '#backend/git/errors/network-errors.ts'
import { GitError, RunError } from '#backend/git/process/errors.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { withGitOverHttp } from '#test/kit/hosts/git-over-http.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createRepository } from '#test/kit/repositories.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { createRemoteAccess } from './remote-access.ts'

const git = (args: string[], options: { env: NodeJS.ProcessEnv }) => promisify(execFile)('git', args, options)

/**
 * Beyond the last token the last is answered again. That ends the retries: with one token, account
 * 1 yields the same environment as account 0, so the loop stops and git runs without a provider
 * header.
 */
const accessWithToken = (env: NodeJS.ProcessEnv, tokens = ['old'], settings: Record<string, string> = {}) =>
  createRemoteAccess({
    lib: {
      untrustedLocations: () => [],
      provider: { config: { getConfigRegexCore: async () => new Map(Object.entries(settings)) } },
    } as unknown as GitLibrary,
    credentials: {
      // With prompts off, git fails at once where it would otherwise wait for a name at the
      // terminal.
      credentialsFor: async () => ({
        env: { GIT_TERMINAL_PROMPT: '0' },
        // A failure can therefore count as a sign-in failure only by what git printed, not because
        // askpass was called.
        wasInvoked: () => false,
        dispose: async () => {},
      }),
      gitCredentialEnvironment: async () => ({}),
    },
    lookupProviderGitCredential: async (_remote, account) => ({
      header: `Authorization: Basic ${tokens[account] ?? tokens.at(-1)}`,
      urlScope: 'https://github.com/',
    }),
    getEnvironment: async () => env,
    logger: createRecordingLogger().logger,
  })

test("a provider's token that has run out leaves the person's own sign-in to git, which stays saved", async () => {
  using folder = temporaryFolder()
  const at = (name: string) => join(folder.path, name)
  const calls = at('calls')
  // The helper notes each action that git asks of it, and answers with the one sign-in that the
  // host accepts.
  writeFileSync(at('helper'), `#!/bin/sh\necho $1 >> '${calls}'\necho username=ana\necho password=good\n`, {
    mode: 0o755,
  })
  writeFileSync(at('config'), `[credential]\n  helper = ${at('helper')}\n`)
  const authorization = `Basic ${Buffer.from('ana:good').toString('base64')}`
  const standIn = { hostNames: ['github.com'], handle: () => ({ status: 404 }) }
  await using hosts = await startHosts([withGitOverHttp(standIn, { root: folder.path, authorization })])
  // The person's and the machine's own git settings stay out, so that this helper is the only one.
  const env = { ...process.env, ...hosts.env, GIT_CONFIG_GLOBAL: at('config'), GIT_CONFIG_SYSTEM: '/dev/null' }
  await git(['init', '--bare', at('app.git')], { env })

  const access = accessWithToken(env)
  const url = 'https://github.com/app.git'
  await access.withAddress(url, folder.path, 'user', (run) =>
    git(['clone', url, at('clone')], { env: { ...env, ...run.env } }),
  )
  // The refused token leaves no trace here, since the helper is switched off for that attempt. An
  // `erase` would mean that git had thrown away the saved sign-in; `get` and `store` come from the
  // second attempt alone.
  expect(readFileSync(calls, 'utf8')).toBe('get\nstore\n')
})

/**
 * ssh gives up after about 4 × 15 = 60 seconds in which the server answers nothing.
 */
const watchful = '-o ConnectTimeout=120 -o ServerAliveInterval=15 -o ServerAliveCountMax=4'

// The variable outranks the setting, as it does in git. `plink` gets nothing added, for it doesn't
// take ssh's options, and without a command of one's own there is nothing to extend.
test.each([
  [{}, { 'core.sshcommand': 'ssh -i key' }, `ssh -i key ${watchful}`],
  [{ GIT_SSH_COMMAND: '/usr/bin/ssh -4' }, { 'core.sshcommand': 'ssh -i key' }, `/usr/bin/ssh -4 ${watchful}`],
  [{}, { 'core.sshcommand': 'plink -i key' }, undefined],
  [{}, {}, undefined],
])('an ssh command of one’s own notices a dead connection, too: %j %j', async (env, settings, expected) => {
  using folder = temporaryFolder()
  const access = accessWithToken(env, [], settings)
  const command = await access.withAddress(
    'ssh://host/repo',
    folder.path,
    'user',
    async (run) => run.env?.GIT_SSH_COMMAND,
  )
  expect(command).toBe(expected)
})

test('a repository that one account does not see is reached as another one', async () => {
  using folder = temporaryFolder()
  const used: string[] = []
  const access = accessWithToken({}, ['work', 'home'])
  await access.withAddress('https://github.com/ada/app.git', folder.path, 'user', async ({ env }) => {
    const token = /Basic (\w+)/.exec(JSON.stringify(env))?.[1] ?? ''
    used.push(token)
    // "not found" counts as a refusal, so account 1 is asked next and brings `home`. Any token but
    // `home` fails, which makes the order of `used` the order of the accounts.
    if (token !== 'home') throw Object.assign(new Error('git failed'), { stderr: 'remote: Repository not found.' })
  })
  expect(used).toEqual(['work', 'home'])
})

test('a push that the token may not make is made with the sign-in that git has', async () => {
  using folder = temporaryFolder()
  const output = "fatal: unable to access 'https://github.com/ada/app.git/': The requested URL returned error: 403"
  // Git's words lie in the cause of the push error, and the 403 must be found there for a second
  // attempt to happen.
  const refusal = new GitError(new RunError({ message: 'failed', code: 128 }, '', output))
  const refusals = [new PushError({ reason: 'permissionDenied' }, refusal)]
  const push = accessWithToken({}).withAddress('https://github.com/ada/app.git', folder.path, 'user', async () => {
    // The first call takes the only refusal; the second, without the token, finds the list empty
    // and succeeds.
    const refused = refusals.shift()
    if (refused) throw refused
  })
  await expect(push).resolves.toBeUndefined()
})

test.each([
  ['refuses the push', 1],
  ['lets a push pass that the remote rejects', 0],
])('a hook that %s runs once, whatever it says of other hosts', async (_what, exitCode) => {
  using repo = await createRepository()
  const remote = await repo.addRemote()
  // Taken as git's own words, both lines would pass for a refused token, and the push would be
  // repeated, hook and all.
  const words = 'returned error: 404\nfatal: Authentication failed for https://packages.example.com/'
  const hooks = [
    [repo.path, '.git/hooks/pre-push', `echo run >> runs; echo '${words}' >&2; exit ${exitCode}`],
    [remote, 'hooks/pre-receive', 'exit 1'],
  ] as const
  for (const [folder, name, script] of hooks)
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  const push = ['-C', repo.path, 'push', remote, 'main:new']
  // The address only brings the token into play; the push itself goes to the local remote.
  const pushing = accessWithToken({}).withAddress('https://github.com/ada/app.git', repo.path, 'user', (run) =>
    git(push, { env: { ...process.env, ...run.env } }),
  )
  await expect(pushing).rejects.toMatchObject({ code: 'COMMAND_FAILED' })
  // Git runs the hook in the top folder of the worktree, so each run adds a line to `runs` there.
  expect(readFileSync(join(repo.path, 'runs'), 'utf8')).toBe('run\n')
})

// The first two name a missing right, so the host's own words are kept. The third says only that
// the sign-in failed, and gets a text about the refused token instead.
test.each([
  [
    "remote: Permission to ada/app.git denied to ada.\nfatal: 'https://github.com/': returned error: 403",
    /denied to ada/,
  ],
  ['! [remote rejected] (refusing to allow a token to update a workflow without `workflow` scope)', /`workflow` scope/],
  ["fatal: Authentication failed for 'https://github.com/'", /token .* was refused/],
])('who has no other sign-in is told what is wrong with the token: %s', async (refusal, told) => {
  using folder = temporaryFolder()
  // The first answer meets the token, the second git's own attempt, which finds no sign-in; that
  // second one must not be what the person reads.
  const answers = [refusal, "fatal: could not read Username for 'https://github.com': terminal prompts disabled"]
  const pushing = accessWithToken({}).withAddress('https://github.com/ada/app.git', folder.path, 'user', async () => {
    throw Object.assign(new Error('git failed'), { stderr: answers.shift() })
  })
  await expect(pushing).rejects.toSatisfy(({ message, stderr }) => told.test(`${message} ${stderr}`))
})
