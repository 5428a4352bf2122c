/*
 * Runs repository commands through a real page, repository and shell, and checks what is reported
 * about them. Setup commands start when a worktree is created and run in sequence; manual ones
 * start on request in a terminal. The tests follow both through the `commands-executed` events,
 * and use files touched by the commands as proof of what did or did not run. Because the work goes
 * on in the background, they wait for an event or a file before taking the next step.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { RepoCommandFields } from '#common/repositories/commands.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createCommandRunTelemetry } from '../../watchers/command-runs.ts'
import { openGitPage, outcomeOf } from './testing/git-page.ts'

/**
 * Adds one command per line, in that order and with the same trigger. Recording starts after the
 * edits, so `executed` holds just the runs that the test causes.
 */
async function openWithCommands(trigger: RepoCommandFields['trigger'], ...lines: string[]) {
  const page = await openGitPage()
  const edits = lines.map((command) => ({ kind: 'add' as const, command: { name: '', command, trigger } }))
  const commands = await page.app.editRepoCommands(page.repoId, edits)
  return { ...page, commands, executed: page.record('commands-executed') }
}

test('setup commands run in a new worktree until one fails, whatever its folder is named', async () => {
  const { git, root, path, repoId, folder, executed } = await openWithCommands(
    'copy-created',
    'echo {{worktree}}',
    'exit 3',
    'touch never',
  )
  const track = vi.fn<TrackUsage>()
  const dispose = createCommandRunTelemetry({ events: root.events, db: root.db, telemetry: { track } })
  // The folder name is itself shell code. If the placeholder were filled in unquoted, the `echo`
  // would end at the semicolon and `touch` would create `owned`.
  const at = join(folder, 'a; touch $(echo owned)')
  await git.createWorktree(path, repoId, { path: at, branch: 'topic' })
  await vi.waitFor(() => expect(executed).toHaveLength(1))
  // Two of the three commands ran: the echo printed the path unchanged, `exit 3` broke off the
  // sequence, and `touch never` counts as the one skipped.
  const results = [{ exitCode: 0, stdout: `${at}\n` }, { exitCode: 3 }]
  expect(executed).toMatchObject([{ invocation: 'onWorktreeCreate', worktreePath: at, results, skipped: 1 }])
  expect(['owned', 'never'].filter((name) => existsSync(join(at, name)))).toEqual([])
  // Telemetry gets one entry per command that ran, not one per run, and the failed command carries
  // the skipped count.
  expect(track.mock.calls.map(([, data]) => data)).toMatchObject([
    { outcome: 'ok', usesPlaceholders: true, skipped: 0, taskId: null },
    { outcome: 'failed', usesPlaceholders: false, skipped: 1 },
  ])
  dispose()
})

test('deleting a worktree stops its setup', async () => {
  const { git, path, repoId, folder, executed } = await openWithCommands(
    'copy-created',
    'touch ../began; sleep 600',
    'true',
  )
  const at = join(folder, 'topic')
  await git.createWorktree(path, repoId, { path: at, branch: 'topic' })
  // The marker lies beside the worktree, not in it. Waiting for it makes sure that the deletion
  // meets a running command.
  await vi.waitFor(() => expect(existsSync(join(folder, 'began'))).toBe(true))
  await git.deleteWorktree(path, repoId, at)
  // There is no wait here: the stopped run must have been reported by the time the deletion
  // resolves.
  expect(executed).toMatchObject([{ results: [{ stopped: true }], skipped: 1 }])
})

test('after a crash, setup goes on with the command that was running, which is ended first', async () => {
  const { git, root, path, repoId, folder, executed } = await openWithCommands(
    'copy-created',
    'echo >> first',
    'echo >> second; [ -f ../crashed ] || sleep 600',
    'touch third',
  )
  const at = join(folder, 'topic')
  await git.createWorktree(path, repoId, { path: at, branch: 'topic' })
  await vi.waitFor(() => expect(existsSync(join(at, 'second'))).toBe(true))
  // Waits until the shell is on record too, so that resuming has the running process to go by.
  await vi.waitFor(() => expect(root.db.listBegunWork('setup')).toMatchObject([{ details: { shell: {} } }]))
  // A back end that has just started leaves alone what it has begun itself.
  const { db } = root
  await root.repoCommands.resumeSetupCommands()
  expect(db.listBegunWork('setup')).toHaveLength(1)
  // Must exist before the second resume; without it the repeated command would sleep for 600
  // seconds again.
  writeFiles(folder, { crashed: '' })
  // Presents the work begun by this process as work cut off in an earlier one, which is what a
  // restart would find.
  const asAfterRestart = vi.spyOn(db, 'listCutOffWork').mockImplementation((kind) => db.listBegunWork(kind))
  await root.repoCommands.resumeSetupCommands()
  asAfterRestart.mockRestore()
  await vi.waitFor(() => expect(executed).toHaveLength(2))
  // The first run ends with its second command killed. The resumed run has two results, for the
  // second and third commands, so `first` is not run again.
  const results = [
    [{ exitCode: 0 }, { error: 'killed by signal SIGKILL' }],
    [{ exitCode: 0 }, { exitCode: 0 }],
  ]
  expect(executed).toMatchObject(results.map((each) => ({ results: each })))
  expect(existsSync(join(at, 'third'))).toBe(true)
  expect(root.db.listBegunWork('setup')).toEqual([])
})

test('a command run by hand is tracked until its terminal ends, and the next run replaces that terminal', async () => {
  const { app, root, path, repoId, folder, commands, executed, record } = await openWithCommands(
    'manual',
    'exit 4',
    'exec sleep 600',
  )
  // An index past the end, such as 2 here, falls back to the id `x`, which no command has.
  const run = (at: number, worktreePath = path) =>
    app.runRepoCommand({ repoId, worktreePath, commandId: commands[at]?.id ?? 'x' })
  await run(0)
  await vi.waitFor(() => expect(executed).toMatchObject([{ invocation: 'manual', results: [{ exitCode: 4 }] }]))
  // The match expects exactly one terminal, so the one left by the first run must have been
  // replaced.
  const { terminalId } = await run(0)
  await vi.waitFor(() =>
    expect(root.terminal.listTerminals()).toMatchObject([{ id: terminalId, label: 'exit 4', exited: true }]),
  )

  const ready = record('command-ready')
  await run(1)
  const [{ runId } = { runId: '' }] = await app.listActiveCommandRuns()
  // Stopping waits for the ready event, so that it hits a command that is under way.
  await vi.waitFor(() => expect(ready).toContainEqual({ runId }))
  await app.stopRepoCommand(runId)
  await vi.waitFor(() => expect(executed.at(-1)).toMatchObject({ runId, results: [{ stopped: true }] }))
  expect(await app.listActiveCommandRuns()).toEqual([])

  // Three refusals: an unknown command, a folder that is not a worktree of the repository, and a
  // repository without trust. Trust is withdrawn last because it would block the other runs too.
  await expect(run(2)).rejects.toThrow('Command not found: x')
  expect(await outcomeOf(run(0, folder))).toBe('invalid_request')
  await app.updateRepo(repoId, { trusted: false })
  expect(await outcomeOf(run(0))).toBe('REPO_UNTRUSTED')
})
