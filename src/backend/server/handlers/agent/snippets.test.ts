/*
 * Runs real commands for a stored session and follows them through the events that tell of each
 * change. The test goes through a run's life in order: output and exit code, a repeated request,
 * stopping, the list of runs, and the cleanup for a folder or a session that goes away. It ends
 * with the commands that are refused.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { SnippetRun } from '#common/session/snippet-run.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { isProcessAlive } from '#test/kit/processes.ts'
import { openGitPage } from '../git/testing/git-page.ts'

const { execPath } = process

test("a command runs in its session's folder, tells what it writes while it runs, and ends with all that it started", async () => {
  const { root, connect } = await openGitPage()
  const { agent } = connect('owner')
  const told: SnippetRun[] = []
  root.events.on('snippet-run-changed', (run) => told.push(run))
  // Each change is told as a new entry, so the last one with the id is the run's latest state.
  const lastOf = (id: string) => told.findLast((run) => run.id === id)
  using place = temporaryFolder({
    'where.js': 'console.log(process.cwd()); console.log("x".repeat(100_000) + "the end"); process.exit(3)',
    'server.js': 'console.error("pid " + process.pid); setInterval(() => {}, 1000)',
  })
  const at = '2026-01-01T00:00:00.000Z'
  const stored = { id: 's', adapterId: 'a', label: 's', createdAt: at, lastActiveAt: at }
  root.db.saveSessionMetadata({ ...stored, worktreePath: place.path })

  // The first line exits with 3, yet the second still runs and prints 42. The run's exit code is
  // that of the last line, 0.
  const { id } = await agent.runSessionSnippet('s', `"${execPath}" where.js\n"${execPath}" -p "6 * 7"`)
  await expect.poll(() => lastOf(id)?.end).toMatchObject({ exitCode: 0 })
  expect(lastOf(id)!.output).toMatch(/the end\n42\n$/)
  // The first script alone writes more than 100,000 characters. The output is shorter but still
  // has its end, so it is the beginning that is dropped.
  expect(lastOf(id)!.output.length).toBeLessThan(100_000)

  const server = `"${execPath}" server.js\n"${execPath}" where.js`
  const running = await agent.runSessionSnippet('s', server)
  // Asking for the same command while it runs gives the run that is already there and starts no
  // second one.
  expect((await agent.runSessionSnippet('s', server)).id).toBe(running.id)
  // The server doesn't end by itself, so the line after it isn't reached and the output is the pid
  // alone. Seeing it before the end also shows that output is told during the run.
  await expect.poll(() => lastOf(running.id)?.output).toMatch(/^pid \d+\n$/)
  const pid = Number(/\d+/.exec(lastOf(running.id)!.output))
  await agent.stopSessionSnippet(running.id)
  await expect.poll(() => lastOf(running.id)?.end).toMatchObject({ stopped: true })
  // The server is a child of the run, so its own pid is checked: the end of the run alone wouldn't
  // prove that the child is gone.
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
  expect((await agent.listSessionSnippetRuns('s')).map((run) => run.id)).toEqual([id, running.id])

  // Nothing goes on in a folder that is about to be deleted, nor for a session that is gone.
  const last = await agent.runSessionSnippet('s', `"${execPath}" server.js`)
  await root.snippets.stopRunsIn(place.path)
  expect(lastOf(last.id)?.end).toMatchObject({ stopped: true })
  // The event says that sessions have changed, and 's' isn't among those it names; its runs are
  // then forgotten.
  root.events.emit('sessions-changed', [])
  expect(await agent.listSessionSnippetRuns('s')).toEqual([])

  await expect(agent.runSessionSnippet('s', ' ')).rejects.toThrow('It is empty')
  await expect(agent.runSessionSnippet('gone', 'ls')).rejects.toThrow('no longer exists')
  // This session is stored, but its folder was never made. The error differs from the one for an
  // unknown session.
  root.db.saveSessionMetadata({ ...stored, id: 'lost', worktreePath: join(place.path, 'lost') })
  await expect(agent.runSessionSnippet('lost', 'ls')).rejects.toThrow('no longer exists on disk')
})
