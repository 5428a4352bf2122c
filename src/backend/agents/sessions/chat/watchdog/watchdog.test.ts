/*
 * Checks the search for open files against a made-up process table, and the watchdog against a
 * real test session and hand-made ones. In the table test, one scan result is asserted first and
 * then fed to the output checker, so both layers are tested on the same answer. The other tests
 * let the watchdog's own timer run at short intervals or call its probe directly. Each watchdog is
 * disposed when its test finishes, even after a failed expectation, so that its timer doesn't tick
 * on into later tests.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openBackEnd, settled } from '../testing/test-session.ts'
import { createSessionLivenessWatchdog, type WatchedSession } from './liveness-watchdog.ts'
import { findOpenFiles, type ProcessFileSystem } from './open-files.ts'
import { createOpenFileChecker } from './output-liveness.ts'

const failure = (code: string) => Object.assign(new Error(code), { code })
const own = process.getuid?.() ?? 0

/** A file system that answers by path; an answer that is an error is thrown. */
function processes(answers: Record<string, unknown>): ProcessFileSystem {
  const look = async (path: string) => {
    // A path without an answer counts as vanished, which leaves the scan complete. In the first
    // case below, process 20 and descriptor 1 of process 1 go this way, and the result is still a
    // set, not null.
    const answer = answers[path] ?? failure('ENOENT')
    if (answer instanceof Error) throw answer
    return answer as never
  }
  return { readdir: look, readlink: look, realpath: look, stat: look }
}

test.each<{ name: string; answers: Record<string, unknown>; open: string[] | null }>([
  {
    name: 'a file that was deleted is open all the same, under every name it was asked for',
    answers: {
      '/proc': ['1', 'self', '20'],
      '/proc/1/fd': ['0', '1', '2'],
      '/proc/1/fd/0': '/dev/null',
      '/proc/1/fd/2': '/real/a.output (deleted)',
      '/link': '/real',
    },
    open: ['/link/a.output'],
  },
  {
    name: "another user's process hides nothing of ours",
    answers: { '/proc': ['1'], '/proc/1/fd': failure('EACCES'), '/proc/1': { uid: own + 1 } },
    open: [],
  },
  {
    name: 'a process of our own that hides its files may hold any',
    answers: { '/proc': ['1'], '/proc/1/fd': failure('EACCES'), '/proc/1': { uid: own } },
    open: null,
  },
  {
    name: 'a descriptor that cannot be read may be the one',
    answers: { '/proc': ['1'], '/proc/1/fd': ['0'], '/proc/1/fd/0': failure('EIO') },
    open: null,
  },
  { name: 'without a list of processes nothing is known', answers: {}, open: null },
])('$name', async ({ answers, open }) => {
  const withOwnFolders = { '/proc/1/fd': answers['/proc/1/fd'], ...answers }
  const fs = processes(withOwnFolders)
  // Whatever has no uid in the answers belongs to us. With `/proc/1` at `own + 1`, its `fd` folder
  // still counts as ours, so one foreign owner of the two must be enough to pass over the process.
  const stat: ProcessFileSystem['stat'] = async (path) =>
    (answers[path] as { uid: number } | undefined)?.uid === undefined ? { uid: own } : fs.stat(path)
  const found = await findOpenFiles(['/link/a.output', '/link/b.output'], { ...fs, stat })
  expect(found && [...found]).toEqual(open)
  const { logger } = createRecordingLogger()
  const checker = createOpenFileChecker(logger, async () => found)
  // An empty list and null must stay apart: the first proves that the task is done, the second
  // proves nothing.
  const expected = open ? (open.length > 0 ? 'live' : 'done') : 'unknown'
  await expect(checker.check('/link/a.output')).resolves.toBe(expected)
})

test('a busy session whose agent is gone is disconnected, and its queue stays', async () => {
  const { start, database } = openBackEnd()
  const session = await start()
  // The hanging turn keeps the session busy, so the next prompt stays in the queue.
  session.sendPrompt(promptOf({ do: 'hang' }))
  await settled(session, 'running')
  session.sendPrompt('say later')
  // No sessions are listed, so the timer's ticks leave this one alone and only the direct calls
  // below probe it.
  const watchdog = createSessionLivenessWatchdog({ listSessions: () => [], logger: session.logger })
  onTestFinished(() => watchdog.dispose())
  await expect(watchdog.probe(session)).resolves.toBe('alive')
  session.probe = async () => 'dead'
  await expect(watchdog.probe(session)).resolves.toBe('dead')
  expect(session.state).toBe('disconnected')
  expect(database.getSessionPendingPrompts(session.id)).toMatchObject([{ text: 'say later' }])
})

test('all files are looked for at once, and no failure keeps the others from their turn', async () => {
  const { logger, lines } = createRecordingLogger()
  const watched = (id: string, more: Partial<WatchedSession> = {}) => ({
    id,
    getLiveness: () => ({ state: 'idle' as const }),
    probe: vi.fn<WatchedSession['probe']>(async () => 'alive'),
    terminate: async () => {},
    hasBackgroundWork: () => true,
    // Every session names `/shared` too, which must be looked for only once.
    probeableOutputPaths: () => [`/${id}`, '/shared'],
    reconcileDeferredWork: vi.fn<WatchedSession['reconcileDeferredWork']>(async (checker) => {
      await checker.check(`/${id}`)
    }),
    ...more,
  })
  const idle = watched('idle', { hasBackgroundWork: () => false })
  // Both its probe and its reconciling fail, and neither may stop `working`, which comes after it.
  const busy = watched('busy', {
    getLiveness: () => ({ state: 'running' }),
    probe: async () => Promise.reject(new Error('No')),
    reconcileDeferredWork: async () => Promise.reject(new Error('No')),
  })
  const working = watched('working')
  const checkMany = vi.fn<(paths: readonly string[]) => Promise<Map<string, 'live'>>>(
    async (paths) => new Map(paths.map((path) => [path, 'live'])),
  )
  const check = vi.fn<() => Promise<'live'>>(async () => 'live')
  const listSessions = vi.fn<() => WatchedSession[]>(() => [idle, busy, working])
  // The first tick fails before it has any session; the timer has to survive that and tick again.
  listSessions.mockImplementationOnce(() => {
    throw new Error('Not yet')
  })
  const watchdog = createSessionLivenessWatchdog({
    listSessions,
    logger,
    checker: { check, checkMany },
    intervalMs: 20,
  })
  onTestFinished(() => watchdog.dispose())
  await vi.waitFor(() => expect(working.reconcileDeferredWork).toHaveBeenCalled())
  watchdog.dispose()
  expect(checkMany.mock.calls[0]).toEqual([['/busy', '/shared', '/working']])
  // The shared scan had an answer for each path, so no single look was needed.
  expect(check).not.toHaveBeenCalled()
  for (const asked of [idle.probe, idle.reconcileDeferredWork, working.probe]) expect(asked).not.toHaveBeenCalled()
  // Ticks may repeat the warnings, so only the different messages are compared.
  expect(new Set(lines.map(({ message }) => message))).toEqual(
    new Set(['watchdog deferred-work reconcile failed', 'watchdog probe failed']),
  )
})

test('a slow look at the open files ends before the next one begins', async () => {
  // Each scan stays open until the test answers it.
  const answers: PromiseWithResolvers<Map<string, 'live'>>[] = []
  const checkMany = () => {
    const answer = Promise.withResolvers<Map<string, 'live'>>()
    answers.push(answer)
    return answer.promise
  }
  const working: WatchedSession = {
    id: 'working',
    getLiveness: () => ({ state: 'idle' }),
    probe: async () => 'alive',
    terminate: async () => {},
    hasBackgroundWork: () => true,
    probeableOutputPaths: () => ['/output'],
    reconcileDeferredWork: async () => {},
  }
  const listSessions = vi.fn<() => WatchedSession[]>(() => [working])
  const checker = { check: async () => 'live' as const, checkMany }
  const { logger } = createRecordingLogger()
  const watchdog = createSessionLivenessWatchdog({ listSessions, logger, checker, intervalMs: 5 })
  onTestFinished(() => watchdog.dispose())
  // Sessions are listed on each tick, before the check for a running scan, so these calls count
  // ticks and not scans.
  await vi.waitFor(() => expect(listSessions.mock.calls.length).toBeGreaterThan(5))
  expect(answers).toHaveLength(1)
  // Ending the scan lets a later tick begin the second one.
  answers[0]!.resolve(new Map())
  await vi.waitFor(() => expect(answers).toHaveLength(2))
})
