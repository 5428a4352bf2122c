import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../folders.ts'
import { withGitOverHttp } from './git-over-http.ts'
import { startHosts } from './hosts.ts'

const run = promisify(execFile)

test('a real process, and git, reach a stand-in under its real name', async () => {
  using folder = temporaryFolder()
  await run('git', ['init', '--bare', join(folder.path, 'app.git')])
  const standIn = { hostNames: ['github.com'], handle: () => ({ json: 'hello' }) }
  await using hosts = await startHosts([withGitOverHttp(standIn, { root: folder.path, authorization: 'Bearer good' })])
  // Without a terminal prompt, git fails at once when refused, with the message expected below,
  // instead of waiting for a username.
  const env = { ...process.env, ...hosts.env, GIT_TERMINAL_PROMPT: '0' }

  const client = new URL('../../../src/backend/providers/clients/core/http-client.ts', import.meta.url).href
  const script = `const { createHttpClient } = await import(${JSON.stringify(client)})
    const response = await createHttpClient({ env: process.env }).fetch('https://github.com/')
    console.log(await response.json())`
  expect((await run(process.execPath, ['--input-type=module', '-e', script], { env })).stdout.trim()).toBe('hello')

  const clone = (token: string) => {
    // The empty helper clears the configured ones, so credentials stored on the machine can't let
    // the bad token's clone through.
    const settings = ['-c', 'credential.helper=', '-c', `http.extraHeader=Authorization: Bearer ${token}`]
    // The token also names the target folder, which keeps the two clones apart.
    return run('git', [...settings, 'clone', 'https://github.com/app.git', token], { env, cwd: folder.path })
  }
  await expect(clone('bad')).rejects.toThrow('could not read Username')
  await clone('good')
})
