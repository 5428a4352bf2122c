/*
 * Runs programs through a real helper process, first beneath the library's git and then directly.
 * The first test tells reads from writes by comparing what the starter was asked to run with the
 * commands the library logged. The second ends a run by abort and then kills the helper under its
 * runs.
 */
import { randomBytes } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createReadStarter } from './read-starter.ts'

/**
 * Resolves only when a helper has reported ready, since `run` answers undefined until then.
 */
async function startHost() {
  const starter = createReadStarter()
  await vi.waitFor(() => expect(starter.run('true', [], {})).toBeDefined(), { interval: 5 })
  return starter
}

test('once much is read, a helper starts the reads, and never a write', async () => {
  const starter = await startHost()
  const run = vi.spyOn(starter, 'run')
  using repo = await createRepository()
  using t = createTestLibrary({ reads: starter })
  // Random bytes would not survive being decoded as text, so equality shows that the output
  // crossed the process boundary as binary.
  const bytes = randomBytes(3_000_000)
  writeFiles(repo.path, { 'big.bin': bytes })
  await t.git.run({ cwd: repo.path }, 'add', '--all')
  await t.git.run({ cwd: repo.path }, 'commit', '--quiet', '-m', 'Big')

  const read = await t.git.run({ cwd: repo.path, encoding: 'buffer' }, 'show', 'HEAD:big.bin')
  expect(read.stdout.equals(bytes)).toBe(true)
  await expect(t.git.run({ cwd: repo.path }, 'show', 'HEAD:none')).rejects.toThrow(/does not exist/)
  await expect(t.git.run({ cwd: `${repo.path}/none` }, 'show')).rejects.toThrow(/none' does not exist/)
  expect(run.mock.calls.map(([, args]) => args.join(' '))).toEqual(
    expect.arrayContaining(['show HEAD:big.bin', 'show HEAD:none']),
  )
  expect(t.commands).toEqual(expect.arrayContaining(['add --all', 'commit --quiet -m Big']))
  expect(t.commands).not.toContain('show HEAD:big.bin')
})

test('an abort ends the program, and a helper that dies leaves its reads to the caller', async () => {
  const starter = await startHost()
  const abort = new AbortController()
  const long = starter.run('sleep', ['600'], { cancellation: abort.signal })
  abort.abort()
  expect(await long).toMatchObject({ endedBy: 'aborted', signal: 'SIGTERM' })

  // With a single helper, both programs share it as their parent. Killing `$PPID` therefore
  // answers both runs with undefined.
  const cutOff = starter.run('sleep', ['1'], {})
  expect(await starter.run('sh', ['-c', 'kill -9 $PPID'], {})).toBeUndefined()
  expect(await cutOff).toBeUndefined()
  expect(starter.run('true', [], {})).toBeUndefined()
})
