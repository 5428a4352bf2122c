import { expect, onTestFinished, test } from 'vitest'
import { dayMs, minuteMs } from '#common/schedules/time-zones.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { FoundItem, ItemSearch } from '#backend/providers/data/queries/item-search.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createLocalAutomationService } from './local-service.ts'

function openService(now: () => number, searchItems: ItemSearch) {
  const stored = openTestDatabase()
  onTestFinished(() => stored[Symbol.dispose]())
  const { database: db } = stored
  const { logger } = createRecordingLogger()
  return { stored, db, ...createLocalAutomationService({ db, logger, now, searchItems, onFired() {} }) }
}

const input = { name: 'Split', provider: 'github', query: 'repo:acme/app', prompt: 'Split it', enabled: true } as const
const machineId = 'here'

test('an automation whose agents make ever new items is stopped until the next day', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => ({ items, isWhole: true }),
  )
  const { id } = (await service('createTrigger', { input, machineId })) as { id: string }
  await fireDue()

  let count = 0
  async function find(more: number): Promise<number> {
    now += 5 * minuteMs
    items = Array.from({ length: more }, () => ({
      kind: 'issue',
      ref: `acme/app#${count++}`,
      url: '',
      changedAt: new Date(now).toISOString(),
      findChangeAuthor: async () => 'others',
    }))
    await fireDue()
    return db.listLocalRuns(id, null, more).filter(({ status }) => status === 'queued').length
  }
  expect([await find(150), await find(100), await find(100)]).toEqual([150, 50, 0])
  now += dayMs
  expect(await find(100)).toBe(100)
})

test('a new automation whose answer was lost is saved again without a twin that does its work twice', async () => {
  const { db, service } = openService(Date.now, async () => ({ items: [], isWhole: true }))
  const saved = await service('createTrigger', { input, machineId })
  expect(await service('createTrigger', { input, machineId })).toEqual(saved)
  await service('createTrigger', { input: { ...input, prompt: 'Label it' }, machineId })
  expect(db.listLocalAutomations()).toHaveLength(2)
})

test('an item whose run could not begin gets another one when the person asks, and not before', async () => {
  const item = { kind: 'issue', ref: 'acme/app#1', url: '', findChangeAuthor: async () => 'others' as const } as const
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { stored, db, service, fireDue } = openService(
    () => now,
    async () => ({ items, isWhole: true }),
  )
  const { id } = (await service('createTrigger', { input, machineId })) as { id: string }
  await fireDue()
  items = [{ ...item, changedAt: new Date(now).toISOString() }]
  now += 5 * minuteMs
  await fireDue()
  const [run] = db.listQueuedLocalRuns()
  await service('skipRun', { runId: run!.id, machineId, failure: { code: 'no-agent', message: 'Signed out' } })

  now += 5 * minuteMs
  await fireDue()
  expect(db.listQueuedLocalRuns()).toEqual([])
  await service('runNow', { id, machineId })
  const [again, ...others] = db.listQueuedLocalRuns()
  expect([again?.sourceRef, others]).toEqual([item.ref, []])
  expect(db.getLocalRun(run!.id)).toMatchObject({ status: 'expired', failureReason: 'superseded' })

  const { id: runId, provider, sourceKind, sourceRef } = again!
  stored.addTasks('task')
  db.recordAutomationRunLaunch({ runId, provider, sourceKind, sourceRef, taskId: 'task' }, again!.createdAt)
  await service('claimRun', { runId, machineId })
  await service('reportRun', { runId, machineId, verdict: 'fail', reason: 'Out of credit' })
  await service('runNow', { id, machineId })
  expect(db.listQueuedLocalRuns()).toEqual([])
})

test('while its agent works, an item gets another run only for what others are known to have changed', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => ({ items, isWhole: true }),
  )
  await service('createTrigger', { input, machineId })
  await fireDue()
  async function change(author: 'me' | 'others' | 'unknown'): Promise<number> {
    now += 5 * minuteMs
    const changedAt = new Date(now).toISOString()
    items = [{ kind: 'pr', ref: 'acme/app#1', url: '', changedAt, findChangeAuthor: async () => author }]
    await fireDue()
    return db.listQueuedLocalRuns().length
  }
  expect(await change('unknown')).toBe(1)
  const runId = db.listQueuedLocalRuns()[0]!.id
  await service('claimRun', { runId, machineId })
  expect([await change('unknown'), await change('me')]).toEqual([0, 0])
  await service('reportRun', { runId, machineId, verdict: 'complete', reason: null })
  expect([await change('me'), await change('unknown')]).toEqual([0, 1])

  await service('claimRun', { runId: db.listQueuedLocalRuns()[0]!.id, machineId })
  expect(await change('others')).toBe(1)
})

test('when a repository is renamed, its items get no new runs, and a new item gets its own', async () => {
  let now = Date.parse('2026-01-01')
  let items: FoundItem[] = []
  const { db, service, fireDue } = openService(
    () => now,
    async () => ({ items, isWhole: true }),
  )
  const issue = (ref: string): FoundItem => {
    const changedAt = new Date(now).toISOString()
    return { kind: 'issue', ref, url: '', changedAt, findChangeAuthor: async () => 'others' }
  }
  items = [issue('acme/app#1'), issue('acme/app#2')]
  await service('createTrigger', { input, machineId })
  await fireDue()
  now += 5 * minuteMs
  items = [issue('acme/shop#3'), ...items.map((item) => ({ ...item, ref: item.ref.replace('app', 'shop') }))]
  await fireDue()
  expect(db.listQueuedLocalRuns().map(({ sourceRef }) => sourceRef)).toEqual(['acme/shop#3'])
})
