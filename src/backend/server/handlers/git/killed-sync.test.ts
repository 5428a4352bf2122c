/*
 * Kills a real server twice, once while it rebases and once while it undoes an applied update, and
 * compares the branches and working files with those from before. An update has two steps: a run
 * computes a result in a scratch worktree, and an apply moves the branch to it. Git is made to
 * hang at a chosen point by a smudge filter and later by a hook, both of which create the file
 * `hangs` to tell the test that the point is reached.
 */
import { chmodSync, existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SyncRunAnswer, SyncStatus } from '#common/git/branch-sync.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { endProcessesNaming, startProgram } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { signInAt } from '#test/kit/requests.ts'

const program = fileURLToPath(new URL('../../../../server/server.ts', import.meta.url))

test('a kill in the middle of an update changes nothing of the person, the next update works, and a killed undo is finished', async () => {
  using folder = temporaryFolder({ 'home/.gitconfig': '' })
  onTestFinished(() => endProcessesNaming(folder.path))
  using repository = await createRepository({ base: '' })
  const at = (name: string) => join(folder.path, name)
  const start = (port: string) =>
    startProgram({
      command: process.execPath,
      args: [program, '--data-dir', at('data'), '--port', port],
      env: { HOME: at('home'), ORVANE_ORBITER_RUNTIME_ROOT: at('runtimes') },
    })
  await repository.addBranch('topic', { topic: '' })
  // Only `main` has the filtered file, so checking out `topic` never runs the filter, while a
  // rebase onto `main` must.
  await repository.commit({ '.gitattributes': '*.slow filter=slow', 'a.slow': '' })
  await repository.git('switch', '--quiet', 'topic')
  // One changed and one untracked file stand for unsaved work that has to come through every step.
  writeFiles(repository.path, { base: 'edited', draft: 'new' })
  // Branch tips first, file status second; the check after the apply compares only the second, as
  // the tip has moved by then.
  const facts = () => Promise.all([repository.git('show-ref', '--heads'), repository.git('status', '--porcelain')])
  const before = await facts()

  await using first = await start('0')
  const [address] = await first.waitForOutput(/http:\S+/, 60_000)
  const request = await signInAt(address)
  const { id, path: repoPath } = await request<RepoRecord>('/api/repos', { path: repository.path })
  await request('/api/locations-trust', { locations: [{ kind: 'repo', id }] })
  const run = () => request<SyncRunAnswer>('/sync/run', { repoPath, params: { target: 'main' } })

  // The rebase stops at the first file of `main` until somebody ends it.
  await repository.git('config', 'filter.slow.smudge', `touch '${at('hangs')}'; exec sleep 600`)
  // The kill cuts the connection, so this request is expected to fail.
  const lost = run().catch(() => {})
  await vi.waitFor(() => expect(existsSync(at('hangs'))).toBe(true), 20_000)
  await first.kill()
  await lost
  expect(await facts()).toEqual(before)
  const scratch = join(repository.path, '.git/sync-tools-worktrees')
  // The killed run leaves its scratch worktree behind. The next run has to work in spite of it and
  // clear it away.
  expect(readdirSync(scratch)).toHaveLength(1)

  await repository.git('config', 'filter.slow.smudge', 'cat')
  await using second = await start(new URL(address).port)
  await second.waitForOutput(/http:\S+/, 60_000)
  const status = () => request<SyncStatus>(`/sync/status?repoPath=${encodeURIComponent(repoPath)}`)
  expect(await status()).toMatchObject({ locked: false, state: 'idle' })
  const { resultSha } = await run()
  // A finished run has still moved no branch; that is left to the apply.
  expect([await facts(), readdirSync(scratch)]).toEqual([before, []])
  await request('/sync/apply', { repoPath, expectedResultSha: resultSha })
  expect([await repository.git('rev-parse', 'topic'), (await facts())[1]]).toEqual([resultSha, before[1]])
  // Left in place, the file would end the next wait before the hook has been reached.
  rmSync(at('hangs'))

  // The branch has just moved back, and git's lock is still held.
  const hook = join(repository.path, '.git/hooks/reference-transaction')
  // Git passes the state as `$1` and the refs on standard input. Other states and other refs fall
  // through at once; a committed change of `topic` reaches the last group and hangs there.
  const hang = `[ "$1" != committed ] || ! grep -q refs/heads/topic || { touch '${at('hangs')}'; exec sleep 600; }`
  writeFiles(repository.path, { '.git/hooks/reference-transaction': `#!/bin/sh\n${hang}\n` })
  chmodSync(hook, 0o755)
  const undone = request('/sync/undo-apply', { repoPath }).catch(() => {})
  await vi.waitFor(() => expect(existsSync(at('hangs'))).toBe(true), 20_000)
  await second.kill()
  await undone
  // Otherwise the next start's own changes to `topic` could hang as well.
  rmSync(hook)
  const lock = join(repository.path, '.git/index.lock')
  // Branch and files are already back, and only the lock shows that the undo was cut short.
  expect([await facts(), existsSync(lock)]).toEqual([before, true])
  await using third = await start(new URL(address).port)
  await third.waitForOutput(/http:\S+/, 60_000)
  // The undo counts as done although its request never got an answer.
  expect(await status()).toMatchObject({ applied: false, state: 'backup' })
  await vi.waitFor(() => expect(existsSync(lock)).toBe(false), 20_000)
  expect(await facts()).toEqual(before)
}, 180_000)
