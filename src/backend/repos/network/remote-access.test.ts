import { execFile } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { withGitOverHttp } from '#test/kit/hosts/git-over-http.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { createRemoteAccess } from './remote-access.ts'

const git = (args: string[], options: { env: NodeJS.ProcessEnv }) => promisify(execFile)('git', args, options)

function openRemoteAccess(env: NodeJS.ProcessEnv, credential?: { header: string; urlScope: string }) {
  const run = (_options: unknown, ...args: unknown[]) =>
    git(
      args.filter((arg) => typeof arg === 'string'),
      { env },
    ).then(
      () => ({ exitCode: 0 }),
      ({ code }: { code: number }) => ({ exitCode: code }),
    )
  return createRemoteAccess({
    lib: { untrustedLocations: () => [], provider: { git: { run } } } as unknown as GitLibrary,
    credentials: {
      credentialsFor: async () => ({
        env: { GIT_TERMINAL_PROMPT: '0' },
        wasInvoked: () => false,
        dispose: async () => {},
      }),
      gitCredentialEnvironment: async () => ({}),
    },
    lookupProviderGitCredential: async () => credential,
    getEnvironment: async () => env,
    logger: createRecordingLogger().logger,
  })
}

test("a provider's token that has run out leaves the person's own sign-in to git, which stays saved", async () => {
  using folder = temporaryFolder()
  const at = (name: string) => join(folder.path, name)
  const calls = at('calls')
  writeFileSync(at('helper'), `#!/bin/sh\necho $1 >> '${calls}'\necho username=ana\necho password=good\n`, {
    mode: 0o755,
  })
  writeFileSync(at('config'), `[credential]\n  helper = ${at('helper')}\n`)
  const authorization = `Basic ${Buffer.from('ana:good').toString('base64')}`
  const standIn = { hostNames: ['github.com'], handle: () => ({ status: 404 }) }
  await using hosts = await startHosts([withGitOverHttp(standIn, { root: folder.path, authorization })])
  const env = { ...process.env, ...hosts.env, GIT_CONFIG_GLOBAL: at('config'), GIT_CONFIG_SYSTEM: '/dev/null' }
  await git(['init', '--bare', at('app.git')], { env })

  const access = openRemoteAccess(env, { header: 'Authorization: Basic old', urlScope: 'https://github.com/' })
  const url = 'https://github.com/app.git'
  await access.withAddress(url, folder.path, 'user', (run) =>
    git(['clone', url, at('clone')], { env: { ...env, ...run.env } }),
  )
  expect(readFileSync(calls, 'utf8')).toBe('get\nstore\n')
})

test('ssh is told to notice a dead connection, unless the person has a command of their own for it', async () => {
  using folder = temporaryFolder()
  const at = (name: string) => join(folder.path, name)
  for (const name of ['ssh', 'own']) {
    writeFileSync(at(name), `#!/bin/sh\necho "${name} $*" >> '${at('calls')}'\nexit 1\n`, {
      mode: 0o755,
    })
  }
  writeFileSync(at('config'), `[core]\n  sshCommand = ${at('own')} -4\n`)
  const base = {
    ...process.env,
    PATH: `${folder.path}:${process.env.PATH}`,
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_SSH_VARIANT: 'ssh',
  }
  for (const own of [{}, { GIT_CONFIG_GLOBAL: at('config') }, { GIT_SSH_COMMAND: `${at('own')} -6` }]) {
    const env = { ...base, ...own }
    const url = 'ssh://host/repo'
    const reading = openRemoteAccess(env).withAddress(url, folder.path, 'user', (run) =>
      git(['ls-remote', url], { env: { ...env, ...run.env } }),
    )
    await expect(reading).rejects.toThrow('Could not read from remote')
  }
  const calls = readFileSync(at('calls'), 'utf8').trim().split('\n')
  expect(calls).toEqual(
    [/^ssh -o ServerAliveInterval=15 /, /^own -4 /, /^own -6 /].map((call) => expect.stringMatching(call)),
  )
})
