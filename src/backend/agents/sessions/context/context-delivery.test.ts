/*
 * Checks how the record of what a session was told changes with deliveries, dropped prompts and
 * new conversations, and what a task's context and related tasks hold. Every test works on a fresh
 * database in a temporary folder. The delivery tests share a small in-place store for told items,
 * and read the outcome back from the session's metadata.
 */
import { expect, test } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { recordContextDelivery, type ContextDeliveryServices, type ToldItems } from './context-delivery.ts'
import { taskContextFor } from './task-context.ts'
import { relatedTasksOf } from './task-relations.ts'

function openDatabase() {
  const folder = temporaryFolder()
  const database = openAppDatabase(`${folder.path}/app.db`)
  // The database closes first, so that its file is no longer open when the folder is removed.
  return { database, [Symbol.dispose]: () => (database.close(), folder.remove()) }
}

/**
 * Wires the delivery code to the real database and a recording logger. The session `s` is saved up
 * front, because `told` and `state` assume that it exists.
 */
function startServices(database: ReturnType<typeof openDatabase>['database']) {
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter()
  const announced: string[] = []
  events.on('task-context-pending-changed', ({ taskId }) => announced.push(taskId))
  database.saveSessionMetadata({ id: 's', adapterId: 'codex', createdAt: '1', lastActiveAt: '1' })
  const told = () => database.getSessionMetadata('s')!.contextNotifiedItems
  const services: ContextDeliveryServices = {
    database,
    events,
    logger,
    taskContext: {
      markNotified(id, items) {
        // The whole record is replaced, not merged, so an empty list leaves `{}`.
        const contextNotifiedItems = Object.fromEntries(items.map((item) => [item.id, item.version]))
        database.updateSessionMetadata(id, { contextNotifiedItems })
      },
      revertNotified(id, before, after) {
        // Compares the record as a whole and as JSON text, so one differing version, or another
        // order of ids, keeps it from being taken back.
        const stands = JSON.stringify(told()) === JSON.stringify(after)
        if (stands) database.updateSessionMetadata(id, { contextNotifiedItems: before })
        return stands
      },
    },
  }
  const state = (): [ToldItems, string | undefined] => [
    told(),
    database.getSessionMetadata('s')!.resourcesNotifiedFingerprint,
  ]
  return { services, announced, lines, state }
}

const items = (version: number) => [{ id: 'n', version }]
const resources = (fingerprint: string) => ({ fingerprint, sections: { files: fingerprint } })

test('what a dropped prompt would have told is taken back, but nothing that was told since', async () => {
  using opened = openDatabase()
  const { services, announced, state } = startServices(opened.database)
  await recordContextDelivery(services, 's', 't', { sharedContext: items(1), taskResources: resources('f1') })
  expect(state()).toEqual([{ n: 1 }, 'f1'])

  // Held open by hand, so that another delivery can land before the prompt turns out to be
  // dropped.
  const written = Promise.withResolvers<boolean>()
  const dropped = { sharedContext: items(2), taskResources: resources('f2'), written: () => written.promise }
  const first = recordContextDelivery(services, 's', 't', dropped)
  // Holds although `first` is not awaited yet: the record is written before the first wait.
  expect(state()).toEqual([{ n: 2 }, 'f2'])
  // Tells resources only. Items therefore still stand at version 2 and can go back to 1, while the
  // fingerprint is now f3 instead of f2 and must stay.
  await recordContextDelivery(services, 's', 't', { taskResources: resources('f3') })
  written.resolve(false)
  await first
  expect(state()).toEqual([{ n: 1 }, 'f3'])
  // One each for the first delivery, the dropped one and its taking back. The delivery of
  // resources alone announces nothing.
  expect(announced).toEqual(['t', 't', 't'])
})

test('a new conversation was told nothing', async () => {
  using opened = openDatabase()
  const { services, announced, lines, state } = startServices(opened.database)
  await recordContextDelivery(services, 's', 't', { sharedContext: items(1), taskResources: resources('f1') })
  await recordContextDelivery(services, 's', 't', { freshConversation: true })
  expect(state()).toEqual([{}, undefined])
  // Nothing is left to clear, and the empty delivery after it returns at once, so neither adds to
  // the two announcements.
  await recordContextDelivery(services, 's', 't', { freshConversation: true })
  await recordContextDelivery(services, 's', 't', {})
  expect(announced).toHaveLength(2)

  await recordContextDelivery(services, 's', 't', { sharedContext: items(1), taskResources: resources('f1') })
  // The same items and fingerprint are already on record, but a new conversation makes the state
  // before this delivery empty. Taking it back must therefore end at `{}` and not at version 1.
  const again = { sharedContext: items(1), taskResources: resources('f1'), freshConversation: true }
  await recordContextDelivery(services, 's', 't', { ...again, written: async () => false })
  expect(state()).toEqual([{}, undefined])
  // A rejected `written` is caught and logged, so the call itself still resolves.
  await recordContextDelivery(services, 's', 't', { ...again, written: () => Promise.reject(new Error('gone')) })
  expect(lines).toMatchObject([
    { message: 'could not take back a dropped context delivery', fields: { sessionId: 's' } },
  ])
})

test('related tasks are named once, and a relationship counts more than an adoption', () => {
  using opened = openDatabase()
  const { database } = opened
  for (const id of ['a', 'b', 'c', 'd']) database.upsertTask({ id, name: id.toUpperCase(), prompt: '' })
  const link = { reason: null, creatorId: null, addedBy: 'user', sessionId: null }
  database.taskRelationships.insert({ fromId: 'a', toId: 'b', kind: 'subtask', ...link })
  // The pair a and b is now linked twice, by a relationship and an adoption; only the
  // relationship's phrase may show.
  database.familyAdoptions.add({ kind: 'task', id: 'a' }, 'b', null)
  database.familyAdoptions.add({ kind: 'task', id: 'a' }, 'c', null)
  database.familyAdoptions.add({ kind: 'task', id: 'd' }, 'a', null)
  const phrases = (id: string) => relatedTasksOf(database, id).map(({ otherName, phrase }) => `${otherName} ${phrase}`)
  // Sorted, so that the test doesn't depend on the order in which relations are found. The next
  // check looks at the same links from their other ends.
  expect(phrases('a').toSorted()).toEqual(['B subtask-of', 'C adopted-by', 'D adopter-of'])
  expect([phrases('b'), phrases('c')]).toEqual([['A parent-of'], ['A adopter-of']])
})

test("a task's context leaves out what is set aside and what the prompt says already", () => {
  using opened = openDatabase()
  const { database } = opened
  const repo = database.addRepo({ path: '/repos/app', name: 'app', description: 'The app' })
  const worktree = { id: 'w', repoId: repo.id, path: '/w', branch: 'fix', head: null, isMain: false }
  database.upsertWorktree({ ...worktree, base: null, createdBy: null, sessionId: null })
  database.upsertTask({ id: 't', name: 'Fix', prompt: 'Fix it' })
  // The first note repeats the task's prompt and is left out. The launch note loses its leading
  // context block and the line that ends it, so only `Go` remains.
  for (const [origin, content] of [
    ['prompt', 'Fix it'],
    ['user', 'Note'],
    ['launch', '<orvane-inbox>\n1\n</orvane-inbox>\n\n(End of the context that Orvane added.)\n\nGo'],
  ] as const) {
    database.addTaskFile({ taskId: 't', kind: 'markdown', title: origin, content, origin })
  }
  // The archived folder is what was set aside, so just the worktree `t:w` is expected among the
  // resources. Its branch comes from the stored worktree `w`, since the entry here names none.
  const context = taskContextFor(database, 't', database.getTask('t')!, () => [
    { kind: 'worktree', id: 't:w', repo, path: '/w', base: null, goneAt: null },
    { kind: 'folder', id: 't:f', path: '/f', bindingState: 'archived' },
  ])
  expect(context).toEqual({
    name: 'Fix',
    prompt: 'Fix it',
    resources: [expect.objectContaining({ id: 't:w' })],
    notes: [
      { title: 'user', content: 'Note' },
      { title: 'launch', content: 'Go' },
    ],
    branchByWorktreeId: new Map([['w', 'fix']]),
    repoMetaById: new Map([[repo.id, { displayName: 'app', description: 'The app' }]]),
    relatedTasks: [],
  })
})
