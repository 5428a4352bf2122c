/*
 * Tests the local automation service through its requests and `fireDue`, on a test database and
 * with a search whose answer the test sets. Most tests move the clock by hand, in steps of at
 * least five minutes, because a query is due again only five minutes after its last check. The
 * usual course is to create an automation, check once so that later items count as new, let items
 * appear, and then claim and report the queued runs as a machine would.
 */
import { expect, onTestFinished, test } from 'vitest'
import { runEndReasons } from '#common/automations/run-end-reasons.ts'
import { dayMs, minuteMs } from '#common/schedules/time-zones.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { FoundItem } from '#backend/providers/data/queries/item-search.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createLocalAutomationService } from './local-service.ts'

/**
 * Returns the database next to the service, so that tests can look at queued runs without claiming
 * them.
 */
function openService(now: () => number, findItems: () => Promise<FoundItem[]>, hostIsAheadMs = 0) {
  // Stands for the host's clock: a positive difference gives later times than the local clock.
  const toHostTime = (at: string) => new Date(Date.parse(at) + hostIsAheadMs).toISOString()
  // With `isWhole`, the first check that succeeds takes the host as fully known, and any item not
  // seen until then is news.
  const searchItems = async () => ({ items: await findItems(), isWhole: true, toHostTime })
  const stored = openTestDatabase()
  onTestFinished(() => stored[Symbol.dispose]())
  const { database: db } = stored
  const { logger } = createRecordingLogger()
  return { stored, db, ...createLocalAutomationService({ db, logger, now, searchItems, onFired() {} }) }
}

const input = { name: 'Split', provider: 'github', query: 'repo:acme/app', prompt: 'Split it', enabled: true } as const
const machineId = 'here'

test('of more items than an automation may take up in a day, the others wait for the next, and say so', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => items,
  )
  const { id } = (await service('createTrigger', { input, machineId })) as { id: string }
  // Checks the host while it is still empty, so that all the items below are new.
  await fireDue()

  now += 5 * minuteMs
  const at = new Date(now).toISOString()
  // 60 more than the 200 runs an automation may begin in a day.
  items = Array.from({ length: 260 }, (_, index) => ({
    kind: 'issue',
    ref: `acme/app#${index}`,
    url: '',
    createdAt: at,
    changedAt: at,
    findChangeAuthor: async () => 'others',
  }))
  await fireDue()
  // Does a machine's part: claims and completes whatever is offered, and answers how many runs
  // that were.
  const work = async () => {
    const offered = (await service('listEvents', { machineId })) as { id: string }[]
    for (const { id: runId } of offered) {
      await service('claimRun', { runId, machineId })
      await service('reportRun', { runId, machineId, verdict: 'complete', reason: null })
    }
    return offered.length
  }
  // Completed runs still count for the day, so the second round is offered 200 - 200 = 0.
  expect([await work(), await work()]).toEqual([200, 0])
  const [left] = (await service('listRuns', { triggerId: id, before: null, limit: 1, machineId })) as object[]
  expect(left).toMatchObject({ status: 'queued', failureReason: expect.stringContaining('200 runs within a day') })
  // The 200 claims are now a full day old and no longer count, which frees the remaining 60.
  now += dayMs
  expect([await work(), db.listQueuedLocalRuns()]).toEqual([60, []])
})

test.each([
  { clock: 'the same time', hostIsAheadMs: 0 },
  { clock: 'a clock that is an hour ahead', hostIsAheadMs: 60 * minuteMs },
  { clock: 'a clock that is an hour behind', hostIsAheadMs: -60 * minuteMs },
])(
  'what is filed while a host with $clock is out of reach gets its run once that answers',
  async ({ hostIsAheadMs }) => {
    let now = Date.parse('2026-01-01')
    // As long as this throws, the check is noted as failed and the automation knows no items. The
    // first answer is then judged by the time at which the automation was saved.
    let answer: () => FoundItem[] = () => {
      throw new Error('The host is silent.')
    }
    const { db, service, fireDue } = openService(
      () => now,
      async () => answer(),
      hostIsAheadMs,
    )
    const item = (
      ref: string,
      createdMinutesAgo: number,
      author: 'me' | 'others' = 'others',
      changedMinutesAgo = 0,
    ) => {
      const at = (minutes: number) => new Date(now + hostIsAheadMs - minutes * minuteMs).toISOString()
      // The smaller number of minutes is the later time, so an item is never changed before it was
      // created.
      const [createdAt, changedAt] = [at(createdMinutesAgo), at(Math.min(createdMinutesAgo, changedMinutesAgo))]
      return { kind: 'issue', ref, url: '', createdAt, changedAt, findChangeAuthor: async () => author } as const
    }
    await service('createTrigger', { input, machineId })
    await fireDue()
    now += 30 * minuteMs
    // The automation was saved 30 minutes ago. #4 was created since then, and #3 was changed since
    // then by others, so both are news. #2 was changed by the person, and #1 was last changed 40
    // minutes ago, before the automation existed.
    const items = [
      item('acme/app#4', 10),
      item('acme/app#3', 50, 'others', 10),
      item('acme/app#2', 50, 'me', 10),
      item('acme/app#1', 50, 'others', 40),
    ]
    answer = () => items
    await fireDue()
    const refs = () => db.listQueuedLocalRuns().map(({ sourceRef }) => sourceRef)
    // The search lists the latest change first and the check reverses that, so #3 is queued before
    // #4.
    expect(refs()).toEqual(['acme/app#3', 'acme/app#4'])
    now += 30 * minuteMs
    await fireDue()
    // Nothing has changed since, so the items already noted get no second run.
    expect(refs()).toHaveLength(2)
  },
)

test('a new automation whose answer was lost is saved again without a twin that does its work twice', async () => {
  const { db, service } = openService(Date.now, async () => [])
  const saved = await service('createTrigger', { input, machineId })
  expect(await service('createTrigger', { input, machineId })).toEqual(saved)
  // Another prompt makes it a different automation, so two are stored after three requests.
  await service('createTrigger', { input: { ...input, prompt: 'Label it' }, machineId })
  expect(db.listLocalAutomations()).toHaveLength(2)
})

test('an item whose run could not begin gets another one when the person asks, and not before', async () => {
  const item = { kind: 'issue', ref: 'acme/app#1', url: '', findChangeAuthor: async () => 'others' as const } as const
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { stored, db, service, fireDue } = openService(
    () => now,
    async () => items,
  )
  const { id } = (await service('createTrigger', { input, machineId })) as { id: string }
  await fireDue()
  items = [{ ...item, createdAt: new Date(now).toISOString(), changedAt: new Date(now).toISOString() }]
  now += 5 * minuteMs
  await fireDue()
  const [run] = db.listQueuedLocalRuns()
  // Ends the run before it had a task, which is what makes the item eligible for another one.
  await service('skipRun', { runId: run!.id, machineId, failure: { code: 'no-agent', message: 'Signed out' } })

  now += 5 * minuteMs
  await fireDue()
  expect(db.listQueuedLocalRuns()).toEqual([])
  // Asking skips the waiting time and the limit on launches that hold for checks made by
  // themselves.
  await service('runNow', { id, machineId })
  const [again, ...others] = db.listQueuedLocalRuns()
  expect([again?.sourceRef, others]).toEqual([item.ref, []])
  expect(db.getLocalRun(run!.id)).toMatchObject({ status: 'expired', failureReason: 'superseded' })

  // Its earlier agent has begun to work again, and the run comes after that.
  await service('claimRun', { runId: again!.id, machineId })
  // This dismissal queues a new run for the item at once, without another check.
  await service('reportRun', { runId: again!.id, machineId, verdict: 'dismiss', reason: runEndReasons.priorRun })
  const [later] = db.listQueuedLocalRuns()
  expect(later?.sourceRef).toBe(item.ref)

  const { id: runId, provider, sourceKind, sourceRef } = later!
  stored.addTasks('task')
  // Links the run to a task. From then on it counts as begun, so its failure below is no reason to
  // launch it again, even when the person asks.
  db.recordAutomationRunLaunch({ runId, provider, sourceKind, sourceRef, taskId: 'task' }, later!.createdAt)
  await service('claimRun', { runId, machineId })
  await service('reportRun', { runId, machineId, verdict: 'fail', reason: 'Out of credit' })
  await service('runNow', { id, machineId })
  expect(db.listQueuedLocalRuns()).toEqual([])
})

test('a launch that failed before it had a task is made again, ever later, and not for ever', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => items,
  )
  await service('createTrigger', { input, machineId })
  await fireDue()
  const at = new Date(now).toISOString()
  const findChangeAuthor = async () => 'others' as const
  // The item keeps this time of change, so all the launches below count as attempts at the same
  // event.
  items = [{ kind: 'issue', ref: 'acme/app#1', url: '', createdAt: at, changedAt: at, findChangeAuthor }]
  const launchedAfter: number[] = []
  for (let minutes = 5; minutes < 24 * 60; minutes += 5) {
    now += 5 * minuteMs
    await fireDue()
    for (const { id: runId } of db.listQueuedLocalRuns()) {
      launchedAfter.push(minutes)
      await service('claimRun', { runId, machineId })
      // No task was recorded for the run, so the failure counts as one before the work began.
      await service('reportRun', { runId, machineId, verdict: 'fail', reason: 'Fetching took too long.' })
    }
  }
  // The waits double from 15 minutes: 5 + 15 = 20, then 30, 60, 120 and 240 more, up to 470. The
  // sixth launch is the last, though the loop goes on for almost a day.
  expect(launchedAfter).toEqual([5, 20, 50, 110, 230, 470])
})

test('while its agent works, an item gets another run only for what others are known to have changed', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => items,
  )
  await service('createTrigger', { input, machineId })
  await fireDue()
  async function change(author: 'me' | 'others' | 'unknown'): Promise<number> {
    // Five minutes make the query due again and give the item a later time of change.
    now += 5 * minuteMs
    const changedAt = new Date(now).toISOString()
    items = [
      { kind: 'pr', ref: 'acme/app#1', url: '', createdAt: changedAt, changedAt, findChangeAuthor: async () => author },
    ]
    await fireDue()
    return db.listQueuedLocalRuns().length
  }
  // An item seen for the first time is news whoever changed it.
  expect(await change('unknown')).toBe(1)
  const runId = db.listQueuedLocalRuns()[0]!.id
  await service('claimRun', { runId, machineId })
  // The run is claimed and not finished, so a change by an unknown author may be the agent's own
  // and doesn't count.
  expect([await change('unknown'), await change('me')]).toEqual([0, 0])
  await service('reportRun', { runId, machineId, verdict: 'complete', reason: null })
  // Once the run has finished, only the person's own changes are ignored, and an unknown author is
  // enough.
  expect([await change('me'), await change('unknown')]).toEqual([0, 1])

  await service('claimRun', { runId: db.listQueuedLocalRuns()[0]!.id, machineId })
  // The claimed run is no longer queued, so the one counted here is new.
  expect(await change('others')).toBe(1)
})

test('when a repository is renamed, its items get no new runs, and a new item gets its own', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => items,
  )
  const issue = (ref: string): FoundItem => {
    const changedAt = new Date(now).toISOString()
    return { kind: 'issue', ref, url: '', createdAt: changedAt, changedAt, findChangeAuthor: async () => 'others' }
  }
  // These exist when the automation is saved, so the first check notes them without creating runs.
  items = [issue('acme/app#1'), issue('acme/app#2')]
  await service('createTrigger', { input, machineId })
  await fireDue()
  now += 5 * minuteMs
  // Renamed items keep their number and time of change, by which `acme/shop#1` is recognised as
  // the former `acme/app#1`. #3 matches no item that has gone, so it is new.
  items = [issue('acme/shop#3'), ...items.map((item) => ({ ...item, ref: item.ref.replace('app', 'shop') }))]
  await fireDue()
  expect(db.listQueuedLocalRuns().map(({ sourceRef }) => sourceRef)).toEqual(['acme/shop#3'])
})
