/*
 * Drives the import runner through whole runs with an import that finishes only when the test says
 * so. That makes it possible to act while an item is in flight: add items, stop, retry or shut
 * down. The helper records what the runner announces, reports and keeps for the next start, and
 * the tests compare those records with the current run.
 */
import { expect, test } from 'vitest'
import type { ImportRequest, ImportRun } from '#common/onboarding/import.ts'
import { newerImportRun } from '#common/onboarding/import.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createImportRunner } from './import-runner.ts'
import type { ImportItemOutcome } from './import-workspaces.ts'

const imported: ImportItemOutcome = { kind: 'imported', chatsResumed: 2, chatsFailed: 1 }
const broken: ImportItemOutcome = { kind: 'failed', title: 'Cart', message: 'No room' }
/**
 * The automation key is asked for each time, but this runner has no importAutomation, so it is
 * dropped and the totals count workspaces alone.
 */
const choose = (...workspaceKeys: string[]): ImportRequest => ({
  origin: 'dialog',
  sources: [{ sourceId: 'orca', workspaceKeys, automationKeys: ['a'] }],
})

/** Each import waits until the test settles it. */
function openRunner() {
  const waiting: { key: string; settle: PromiseWithResolvers<ImportItemOutcome> }[] = []
  const announced: ImportRun[] = []
  const reports: object[] = []
  const kept = new Map<string, ImportRequest | null>()
  const background = new AbortController()
  let ids = 0
  const runner = createImportRunner({
    // The clock moves with the ids: run-1 starts at 1001 and run-2 at 1002.
    now: () => 1000 + ids,
    newId: () => `run-${++ids}`,
    logger: createRecordingLogger().logger,
    imports: {
      listSources: () => [{ id: 'orca', label: 'Orca' }],
      createScope: () => ({ discover: undefined, find: async () => undefined, prefetch: async () => {} }),
      importWorkspace(_sourceId, key) {
        const settle = Promise.withResolvers<ImportItemOutcome>()
        waiting.push({ key, settle })
        return settle.promise
      },
    },
    announce: (run) => announced.push(run),
    background: background.signal,
    // Only the latest value for a run matters, since each one replaces the one before.
    keepRemaining: (id, remaining) => kept.set(id, remaining),
    track: (_event, data) => reports.push(data),
  })
  /** Ends the import of the item in flight and answers its key. There is never more than one. */
  async function settle(outcome: ImportItemOutcome | Error): Promise<string> {
    // The poll fails when two items wait at once, so each call also checks that items are imported
    // one by one.
    await expect.poll(() => waiting.length).toBe(1)
    const [item] = waiting.splice(0)
    if (outcome instanceof Error) item!.settle.reject(outcome)
    else item!.settle.resolve(outcome)
    return item!.key
  }
  // Only the current run is announced, so this suits a run that no later one has replaced.
  const ended = (id: string) => expect.poll(() => announced.findLast((run) => run.id === id)?.state).not.toBe('running')
  return { runner, announced, reports, settle, ended, waiting, kept, background }
}

test('what is chosen during a run joins it once, and each outcome is counted', async () => {
  const { runner, announced, reports, settle, ended } = openRunner()
  expect(runner.start(choose('1', '2', '3'))).toMatchObject({ id: 'run-1', total: 3, state: 'running' })
  // Item 2 is known to the run already, so only item 4 raises the total from 3 to 4.
  expect(runner.start(choose('2', '4'))).toMatchObject({ id: 'run-1', total: 4 })
  const before = announced.length
  runner.start(choose('4'))
  // A request without anything new changes nothing, so pages are not told.
  expect(announced).toHaveLength(before)

  const order = [
    await settle(imported),
    await settle({ kind: 'skipped', reason: 'archived' }),
    await settle(broken),
    await settle(new Error('Gone')),
  ]
  await ended('run-1')
  expect(order).toEqual(['1', '2', '3', '4'])
  // The rejected import has no title of its own and is listed by its key, with the text of the
  // error.
  expect(runner.current()).toMatchObject({
    state: 'finished',
    apps: [{ label: 'Orca', done: 4, total: 4, state: 'done' }],
    failures: [
      { key: '3', title: 'Cart', message: 'No room' },
      { key: '4', title: '4', message: 'Gone' },
    ],
    skipped: 1,
    tasksCreated: 1,
    chatsResumed: 2,
    done: 4,
    total: 4,
  })
  // The numbers run from 1 without a gap, so no change of the run went unannounced.
  expect(announced.map(({ seq }) => seq)).toEqual(announced.map((_, at) => at + 1))
  // Here skipped includes the failures: 1 archived and 2 errored make 3, while the run itself
  // shows 1 skipped.
  expect(reports).toEqual([
    expect.objectContaining({ selected: 4, imported: 1, skipped: 3, archived: 1, errored: 2, chatsFailed: 1 }),
  ])
})

test('a failed item is tried again once, however often that is asked, also after the run', async () => {
  const { runner, settle, ended } = openRunner()
  runner.start(choose('1'))
  await settle(broken)
  await ended('run-1')
  const retry = () => runner.retry('run-1', 'orca', 'workspace', '1')
  // A key that is not among the failures settles at once and imports nothing.
  await runner.retry('run-1', 'orca', 'workspace', 'unknown')
  const [first, second] = [retry(), retry()]
  // While a retry waits or runs, asking again gives the same promise, so the item is imported
  // once.
  expect(second).toBe(first)
  await settle({ ...broken, message: 'Still no room' })
  await first
  expect(runner.current()).toMatchObject({ failures: [{ message: 'Still no room' }] })
  // The earlier retry is over, so this is a new attempt.
  const third = retry()
  await settle(imported)
  await third
  // The item was counted as done at its first attempt, so done stays 1 although it was tried three
  // times.
  expect(runner.current()).toMatchObject({ failures: [], tasksCreated: 1, done: 1, total: 1, state: 'finished' })
})

test('a stop lets the item in flight finish, and what is chosen afterwards gets a run of its own', async () => {
  const { runner, announced, reports, settle, ended, waiting } = openRunner()
  runner.start(choose('1', '2'))
  // Neither a running run can be dismissed nor a run stopped by another id; both calls leave it as
  // it is.
  runner.dismiss('run-1')
  runner.stop('another')
  expect(runner.current()).toMatchObject({ stopRequested: false })
  runner.stop('run-1')
  expect(runner.current()).toMatchObject({ stopRequested: true, state: 'running' })
  // The stopped run knows item 2 as well, but each run has its own set of known items, so the new
  // one takes it.
  expect(runner.start(choose('2'))).toMatchObject({ id: 'run-2', total: 1 })
  // The new run waits until the item in flight of the old one is done.
  expect(waiting.map(({ key }) => key)).toEqual(['1'])

  expect(await settle(imported)).toBe('1')
  // This is item 2 of the second run; the first one ended without trying its own.
  expect(await settle(imported)).toBe('2')
  await ended('run-2')
  expect(reports).toMatchObject([
    { selected: 2, imported: 1, stopped: true },
    { selected: 1, imported: 1, stopped: false },
  ])

  runner.dismiss('run-2')
  expect(runner.current()).toBeNull()
  // The dismissal is announced too, so that pages can drop the run.
  expect(announced.at(-1)).toMatchObject({ id: 'run-2', dismissed: true })
})

test('what a run has not imported yet is kept for the next start, until it ends or is stopped', async () => {
  const { runner, settle, kept, background, waiting } = openRunner()
  // What remains is kept with one source entry for each item, so the keys are gathered from all
  // entries.
  const keysLeft = () => kept.get('run-1')?.sources.flatMap(({ workspaceKeys }) => workspaceKeys)
  runner.start(choose('1', '2', '3'))
  await settle(imported)
  await expect.poll(keysLeft).toEqual(['2', '3'])
  runner.start(choose('4'))
  // Keeping happens within start itself, so there is nothing to wait for.
  expect(keysLeft()).toEqual(['2', '3', '4'])
  background.abort()
  await settle(new Error('The database is closed'))
  await Promise.resolve()
  // The failure came after the shutdown, so item 2 is still kept for the next start, and no
  // further item was begun.
  expect([keysLeft(), waiting]).toEqual([['2', '3', '4'], []])

  const stopped = openRunner()
  stopped.runner.start(choose('1', '2'))
  stopped.runner.stop('run-1')
  // Null is kept as soon as the stop is asked for, even before the item in flight is done.
  expect(stopped.kept.get('run-1')).toBeNull()
})

test('a page keeps the later run, and of one run what was announced last', () => {
  const run = (id: string, startedAt: number, seq: number) => ({ id, startedAt, seq }) as ImportRun
  const [first, later, next] = [run('a', 1, 1), run('a', 1, 4), run('b', 2, 1)]
  expect(newerImportRun(null, first)).toBe(first)
  expect(newerImportRun(later, first)).toBe(later)
  // The start time goes first, so the newer run wins with number 1 against number 4 of the older
  // one.
  expect(newerImportRun(later, next)).toBe(next)
  expect(newerImportRun(next, later)).toBe(next)
})
