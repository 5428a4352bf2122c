/*
 * Runs `TaskDraftSync` against a back end that the tests play with their own put and list
 * functions, over local tables that start with nothing in them. `openPage` loads and connects the
 * sync; its `type` changes a draft and lets the timers run out, so a test sees the state after the
 * pause and any retries. The last three tests call the merging and reading helpers directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TaskDraftRecord } from '#common/records/task-draft.ts'
import { fromStored, mergeStoredAttachments } from './composer-draft.ts'
import type { DraftsTable } from './drafts-database.ts'
import { keyOf, LocalDrafts } from './local-drafts.ts'
import { mergeEdits } from './merge-texts.ts'
import { TaskDraftSync, type DraftRequests } from './task-draft-sync.ts'

const ref = { taskId: 'task', draftId: '' }
const recordOf = (text: string, rev: number): TaskDraftRecord => ({ ...ref, text, rev, metadata: {}, attachments: [] })
const emptyTable = <Value>(): DraftsTable<Value> => ({
  get: async () => undefined,
  getAll: async () => [],
  put: async () => {},
  change: async () => {},
})

async function openPage(put: DraftRequests['putTaskDraft'], list: DraftRequests['listTaskDrafts'] = async () => []) {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void vi.useRealTimers())
  const sync = new TaskDraftSync(new LocalDrafts({ drafts: emptyTable(), indexes: emptyTable() }))
  const app = { putTaskDraft: vi.fn<typeof put>(put), listTaskDrafts: list, deleteTaskDraft: vi.fn<() => never>() }
  await sync.load()
  sync.connect(app)
  const type = async (text: string) => {
    sync.update(ref, (draft) => ({ ...draft, text }))
    // This passes the 300 ms pause and, where writes fail, the five retry delays, so the write has
    // been settled or has stalled by then.
    await vi.runAllTimersAsync()
  }
  return { sync, app, type, text: () => sync.local.read(keyOf(ref))?.text }
}

test('a draft that is stuck keeps its unsent text through the next list, and sends it with the next change', async () => {
  let rev = 0
  const { sync, app, type, text } = await openPage(
    async () => ({ status: 'stale', current: recordOf('theirs', ++rev) }),
    async () => [recordOf('theirs', ++rev)],
  )
  await type('ours')
  await sync.ensure(ref)
  // Refusals one to five each queue another put, and the sixth exceeds `conflictLimit` and stalls
  // the entry. The list then brings revision 7, but `pendingUpload` is still set, so it doesn't
  // replace the text, and the stall keeps `#pump` from sending.
  expect([text(), app.putTaskDraft.mock.calls.length]).toEqual(['theirs\n\nours', 6])
  app.putTaskDraft.mockResolvedValue({ status: 'saved', rev: 99 })
  await type(`${text()}!`)
  expect(sync.entry(ref)).toMatchObject({ rev: 99, pendingUpload: false })
})

test('failed writes are retried, then wait for the connection; nothing is sent that the back end has', async () => {
  const { sync, app, type } = await openPage(
    () => Promise.reject(new Error('offline')),
    () => Promise.reject(new Error('offline')),
  )
  await type('')
  await type('text')
  // The first five failures each have a delay; the sixth finds none left, so the entry stalls with
  // its text still pending.
  expect(sync.entry(ref)).toMatchObject({ stalled: true, pendingUpload: true })
  app.putTaskDraft.mockClear().mockResolvedValue({ status: 'saved', rev: 1 })
  sync.connect(app)
  await type('text')
  // `connect` sends the text once. Typing the same text raises the version, but the content then
  // equals `serverContent` and is acknowledged without a request.
  expect([app.putTaskDraft.mock.calls.length, app.deleteTaskDraft.mock.calls.length]).toEqual([1, 0])
})

test('a list that is older than a write does not take the draft away', async () => {
  const old = Promise.withResolvers<TaskDraftRecord[]>()
  const lists = [old.promise]
  const { sync, type, text } = await openPage(
    async () => ({ status: 'saved', rev: 1 }),
    () => lists.pop() ?? Promise.reject(new Error('offline')),
  )
  const reading = sync.ensure(ref)
  await type('new')
  // The list was asked for while `rev` was null, and the write has since made it 1. `#mergeList`
  // sees that and asks again; merging this list would count the draft as deleted elsewhere.
  old.resolve([])
  await reading
  expect(text()).toBe('new')
})

test('what was written since a backup outlives its restoring', async () => {
  let stored = recordOf('', 0)
  const { sync, type, text } = await openPage(
    async (_taskId, _draftId, draft, baseRev) => {
      if (stored.rev !== (baseRev ?? 0)) return { status: 'stale', current: stored }
      stored = recordOf(draft.text, stored.rev + 10)
      return { status: 'saved', rev: stored.rev }
    },
    async () => [stored],
  )
  await type('half')
  const backup = stored
  await type('whole text')
  stored = backup
  // 'half' became revision 10 and 'whole text' 20, but the list now brings 10. A revision below
  // the known one marks the local text as pending, so it is put again on top of 10.
  await sync.ensure(ref)
  await vi.runAllTimersAsync()
  expect([text(), stored.text]).toEqual(['whole text', 'whole text'])
})

test('a draft that is closed elsewhere goes, unless words stand here that nobody else has', async () => {
  const tab = { taskId: 'task', draftId: 'tab' }
  let stored: TaskDraftRecord | null = null
  const { sync } = await openPage(
    async (_taskId, _draftId, draft, baseRev) => {
      if ((stored?.rev ?? null) !== baseRev) return { status: 'stale', current: stored }
      stored = { ...tab, ...draft, rev: (baseRev ?? 0) + 1 }
      return { status: 'saved', rev: stored.rev }
    },
    async () => (stored ? [stored] : []),
  )
  const read = () => sync.local.read(keyOf(tab))
  const startIds = { sessionId: 's', initialPromptId: 'p' }
  sync.update(tab, (draft) => ({ ...draft, text: 'Mend', startIds }))
  await vi.runAllTimersAsync()
  stored = null
  // The put names revision 1 and is refused with null. The text differs from the base 'Mend', so
  // the draft gives up its `startIds` and is put again with a null revision.
  sync.update(tab, (draft) => ({ ...draft, text: 'Mend the login' }))
  await vi.runAllTimersAsync()
  expect([read(), stored]).toMatchObject([{ text: 'Mend the login' }, { text: 'Mend the login' }])
  // That session may be under way.
  expect(read()).not.toHaveProperty('startIds')

  stored = null
  await sync.ensure(tab)
  expect(read()).toBeUndefined()
})

test.each([
  { name: 'with a choice that was made here', change: { strategy: 'terminal' } as const, comesBack: false },
  {
    name: 'but for a file that was added here',
    change: { attachments: [{ id: 'photo', name: 'photo', mimeType: 'image/png', path: '/photo' }] },
    comesBack: true,
  },
])("a task's own draft that was sent elsewhere does not come back, $name", async ({ change, comesBack }) => {
  let stored: TaskDraftRecord | null = null
  const { sync, type, text } = await openPage(async (_taskId, _draftId, draft, baseRev) => {
    if ((stored?.rev ?? null) !== baseRev) return { status: 'stale', current: stored }
    stored = { ...ref, ...draft, rev: (baseRev ?? 0) + 1 }
    return { status: 'saved', rev: stored.rev }
  })
  await type('Mend it')
  stored = null
  sync.update(ref, (draft) => ({ ...draft, ...change }))
  await vi.runAllTimersAsync()
  // The refused put finds the words already known. A changed strategy alone doesn't save the
  // draft, but the id 'photo' is missing from the base, so there the whole draft is put again.
  expect([text(), stored !== null]).toEqual([comesBack ? 'Mend it' : undefined, comesBack])
})

test('words that another device has kept from a session stay when the session opens here', async () => {
  const lists = [[recordOf('Mend the login', 2)]]
  const { sync } = await openPage(
    async () => ({ status: 'saved', rev: 1 }),
    async () => lists.pop() ?? [],
  )
  const startIds = { sessionId: 's', initialPromptId: 'p' }
  sync.update(ref, (draft) => ({ ...draft, text: 'Mend', startIds, startedText: 'Mend' }))
  await vi.runAllTimersAsync()
  await sync.ensure(ref)
  // Revision 2 replaces revision 1 and brings no `startIds`. `keepUnsent` then no longer ties the
  // draft to session 's' and counts its words as unsent.
  expect([sync.local.read(keyOf(ref))?.text, sync.keepUnsent(ref, 's')]).toEqual(['Mend the login', true])
})

test('the drafts of a deleted task go', async () => {
  const { type, text } = await openPage(async () => ({ status: 'task-gone' }))
  await type('late')
  expect(text()).toBeUndefined()
})

test.each([
  ['one two three', 'ONE two three', 'one two 3', 'ONE two 3'],
  ['one two three', 'one two', 'zero one two three', 'zero one two'],
  ['a cat sat', 'a cut sat', 'a cap sat', 'a cut\n\ncap sat'],
  ['go', 'go on', 'go on and on', 'go on and on'],
  ['Mend it', 'Mend it today', 'Mend it with a test', 'Mend it today\n\nwith a test'],
  ['keep this', '', 'keep this too', 'keep this too'],
])('%j, edited to %j and to %j, becomes %j', (base, theirs, ours, merged) => {
  // Edits to different words are combined. Where both sides changed the same word, both stay,
  // theirs first and a blank line between: 'cut' and 'cap' give 'cut\n\ncap'.
  expect(mergeEdits(base, theirs, ours)).toBe(merged)
})

test('a stored draft keeps only the fields that have their form', () => {
  const source = { sessionId: 's', title: 't', include: false }
  const metadata = {
    agent: { modelId: 3 },
    strategy: 'chat',
    taskContext: true,
    startIds: { sessionId: 's', initialPromptId: 1 },
    branchTarget: { repoId: 'r' },
    dashboardTabOpen: false,
    source: { ...source, boundary: { sourceLastSeq: 1 } },
  }
  const content = { text: 'x', attachments: [] }
  // Each field is judged alone: false is kept as a value, and `source` loses just its `boundary`,
  // not its other fields.
  expect(fromStored({ ...content, metadata })).toEqual({ ...content, dashboardTabOpen: false, source })
})

test('stored attachments come before those that are still uploading', () => {
  const file = (id: string) => ({ id, name: id, mimeType: 'text/plain', path: `/${id}` })
  const uploading = { ...file('c'), status: 'uploading' }
  const live = [{ ...file('a'), uploaded: true as const }, file('b'), uploading]
  // 'a' comes once, in its stored form. 'broken' lacks the other fields and goes, as does 'b',
  // which is neither stored nor uploading.
  expect(mergeStoredAttachments([file('a'), { id: 'broken' }], live)).toEqual([file('a'), uploading])
})
