/*
 * Runs a first instance in a child process and claims its folder from here, to check that a claim
 * answered with 'ending' keeps trying until the lock is free.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { claimInstance } from './single-instance.ts'

test('a start that meets an instance in its last moments takes its place', async () => {
  using folder = temporaryFolder()
  const program = `
    import { claimInstance } from ${JSON.stringify(new URL('single-instance.ts', import.meta.url).href)}
    const refuse = () => (console.log('asked'), 'ending')
    console.log((await claimInstance(${JSON.stringify(folder.path)}, { argv: [], cwd: '/' }, refuse)).is)
    process.stdin.once('data', () => process.exit())`
  const ending = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  // The child must own the folder before the second claim starts, or this process could get it
  // first.
  expect(String(await once(ending.stdout, 'data'))).toBe('ours\n')

  const next = claimInstance(folder.path, { argv: [], cwd: '/' }, () => undefined)
  // The claim is retried after 100 ms, so one chunk may hold 'asked' more than once.
  expect(String(await once(ending.stdout, 'data'))).toContain('asked')
  ending.stdin.write('\n')
  expect(await next).toEqual({ is: 'ours' })
})
