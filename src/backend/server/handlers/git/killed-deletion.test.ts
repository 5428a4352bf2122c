/*
 * Kills a real server in the middle of deleting a worktree and looks at what later starts make of
 * it. The order matters: the deletion must have reached the point where the task has lost its
 * worktree but git is still busy when the kill comes. One start with a broken git config must then
 * leave the pending deletion alone, and the next, with the config repaired, must undo it. The test
 * reads the server's database directly, because the server is down for part of the time.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WorktreeCreateAnswer } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoCommand, StartedCommandRun } from '#common/repositories/commands.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, startProgram } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { signInAt } from '#test/kit/requests.ts'

const program = fileURLToPath(new URL('../../../../server/server.ts', import.meta.url))

test('after a kill, an unfinished deletion gives its worktree back and a running command is tracked again', async () => {
  using folder = temporaryFolder({ 'home/.gitconfig': '' })
  // Runs after the test's `using` declarations have been disposed of, and so also when an
  // expectation fails halfway.
  onTestFinished(() => endProcessesNaming(folder.path))
  using repository = await createRepository({ 'a.txt': 'a', 'b.txt': 'b' })
  const at = (name: string) => join(folder.path, name)
  const start = (port: string) =>
    startProgram({
      command: process.execPath,
      args: [program, '--data-dir', at('data'), '--port', port],
      env: { HOME: at('home'), ORVANE_ORBITER_RUNTIME_ROOT: at('runtimes') },
    })

  // Port 0 lets the system choose. Later starts take the port from `address`, so that `request`
  // still reaches the server.
  await using first = await start('0')
  const [address] = await first.waitForOutput(/http:\S+/, 60_000)
  const request = await signInAt(address)
  const { id: repoId, path: repoPath } = await request<RepoRecord>('/api/repos', { path: repository.path })
  await request('/api/locations-trust', { locations: [{ kind: 'repo', id: repoId }] })
  const params = { path: at('topic'), branch: 'topic' }
  const { worktrees } = await request<WorktreeCreateAnswer>('/git/worktrees', { repoPath, repoId, params })
  // `exec` puts `sleep` in place of its shell, so the run stays alive far beyond the test's time
  // limit.
  const edits = [{ kind: 'add', command: { name: 'Serve', command: 'exec sleep 600', trigger: 'manual' } }]
  const [command] = await request<RepoCommand[]>('/api/repo-commands/edit', { repoId, edits })

  const db = openAppDatabase(at('data/app.db'))
  onTestFinished(() => db.close())
  const task = db.createTask({
    name: 'Task',
    prompt: '',
    worktrees: [{ repoId, worktreeId: worktrees[1]!.id, branch: 'topic' }],
  })
  // Only the command terminals of tasks are handed back after a restart.
  const serving = db.createTask({
    name: 'Serve',
    prompt: '',
    worktrees: [{ repoId, worktreeId: worktrees[0]!.id, branch: 'main' }],
  })
  const req = { repoId, commandId: command!.id, worktreePath: repoPath, taskId: serving.id }
  const { terminalId } = await request<{ terminalId: string }>('/api/repo-commands/run', { req })
  // Read before the deletion, as the recovered entries must equal these in full.
  const bound = db.getTaskWorktreeEntries(task.id)
  // Git asks this program for changes, and waits until it is let go. The last look before the removal never is.
  const ask = `touch '${at('asked')}'.$$; while [ -d '${folder.path}' ] && [ -f '${at('asked')}'.$$ ]; do sleep 0.1; done`
  // A hook that fails makes git look at all files itself, so `false` keeps its answers right once
  // the wait is over. `$$` gives each waiting shell a file of its own.
  await repository.git('config', 'core.fsmonitor', `${ask}; false`)
  request('/git/worktrees', { repoPath, repoId, worktreePath: params.path }, 'DELETE').catch(() => {})
  const listAsked = () => readdirSync(folder.path).filter((name) => name.startsWith('asked.'))
  await vi.waitFor(() => {
    const isRemoving = db.getTaskWorktreeEntries(task.id).length === 0
    // Questions that come before the task loses its worktree are let go, or the deletion would
    // never get that far. Once the entries are gone no file is removed, so the next question hangs
    // and holds the deletion there.
    if (!isRemoving) for (const name of listAsked()) rmSync(at(name))
    expect([isRemoving, listAsked().length > 0]).toEqual([true, true])
  })
  await first.kill()
  // The git calls below, and those of the next starts, would otherwise wait on the same hook.
  await repository.git('config', '--unset', 'core.fsmonitor')
  expect(db.getTaskWorktreeEntries(task.id)).toEqual([])
  // Where a folder can't be moved aside, its files are deleted in the order in which the disk lists them.
  for (const name of ['.git', 'a.txt']) rmSync(join(params.path, name))
  // An edit made after the kill. Recovery has to bring back the two missing files without putting
  // the committed `b` over this one.
  writeFileSync(join(params.path, 'b.txt'), 'changed')

  // A start at which git can't say which worktrees there are leaves everything as it is.
  const config = join(repository.path, '.git/config')
  const settings = readFileSync(config)
  // Git refuses to run with a config that it can't parse, so the worktrees can't be listed.
  writeFileSync(config, '[broken')
  await using atALoss = await start(new URL(address).port)
  await vi.waitFor(() => expect(readFileSync(at('data/logs/server.log'), 'utf8')).toContain('deletion recovery failed'))
  await atALoss.kill()
  // The record has to outlive the failed recovery, since the next start has nothing else to work
  // from.
  expect(db.listPendingWorktreeDeletions()).toHaveLength(1)
  writeFileSync(config, settings)

  await using second = await start(new URL(address).port)
  await second.waitForOutput(/http:\S+/, 60_000)
  // Recovery may still be going on when the address is printed, hence the wait.
  await vi.waitFor(() =>
    expect([db.getTaskWorktreeEntries(task.id), db.listPendingWorktreeDeletions()]).toEqual([bound, []]),
  )
  expect(['a.txt', 'b.txt'].map((name) => readFileSync(join(params.path, name), 'utf8'))).toEqual(['a', 'changed'])
  // The same `terminalId` as before the kill shows that the running command was found again, not
  // started anew.
  const runs = await request<StartedCommandRun[]>('/api/repo-commands/active')
  expect(runs).toMatchObject([{ terminalId, name: 'Serve' }])
  await request('/api/repo-commands/stop', { runId: runs[0]!.runId })
}, 180_000)
