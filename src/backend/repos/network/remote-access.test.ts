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

  const access = createRemoteAccess({
    lib: { untrustedLocations: () => [] } as Partial<GitLibrary> as GitLibrary,
    credentials: {
      credentialsFor: async () => ({
        env: { GIT_TERMINAL_PROMPT: '0' },
        wasInvoked: () => false,
        dispose: async () => {},
      }),
      gitCredentialEnvironment: async () => ({}),
    },
    lookupProviderGitCredential: async () => ({ header: 'Authorization: Basic old', urlScope: 'https://github.com/' }),
    getEnvironment: async () => env,
    logger: createRecordingLogger().logger,
  })
  const url = 'https://github.com/app.git'
  await access.withAddress(url, folder.path, 'user', (run) =>
    git(['clone', url, at('clone')], { env: { ...env, ...run.env } }),
  )
  expect(readFileSync(calls, 'utf8')).toBe('get\nstore\n')
})
