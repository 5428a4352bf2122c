/*
 * Checks how unsaved note texts reach the back end, with a fake one that answers from local
 * variables. The tests write texts with writeNoteText, save through saveNoteEdit or saveLeftEdits,
 * and then look at what the fake received and what is left over. Edits and save problems live in
 * module-wide stores that the tests share, so a test has to clear its own before the next one
 * runs.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import {
  dropNoteEdit,
  holdNoteEdit,
  noteEdits,
  saveLeftEdits,
  saveNoteEdit,
  saveProblems,
  writeNoteText,
  type Note,
} from './note-edits.ts'

test('what is taken back while it is being saved is taken back in the note too', async () => {
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let stored = { id: 'n', type: 'markdown', content: 'A wheel', version: 1 } as Note
  let asked = 0
  const updateTaskContextItem = async (_taskId: string, _noteId: string, { content }: { content: string }) => {
    // The index is taken before the wait, so each request has a promise of its own; the two
    // promises allow for two requests.
    await answers[asked++]!.promise
    stored = { ...stored, content, version: stored.version + 1 }
    return stored
  }
  const parts = { client: fakeClient({ app: { updateTaskContextItem } as never }), queryClient: new QueryClient() }
  const read = stored

  writeNoteText('t', read, 'A wheel and an axle')
  const first = saveNoteEdit(parts, 'n')
  // Equal to the note as read, this text would normally drop the edit. writeNoteText keeps it
  // because a save of the note is already registered.
  writeNoteText('t', read, 'A wheel')
  for (const { resolve } of answers) resolve()
  await first
  await saveNoteEdit(parts, 'n')
  expect(stored.content).toBe('A wheel')
  expect(noteEdits.read()).toEqual({})
})

test('what could not be saved without a connection is saved once that is back', async () => {
  const reconnected = new ListenerSet<void>()
  let stored = { id: 'n', type: 'markdown', content: 'A wheel', version: 1 } as Note
  let isOffline = true
  const updateTaskContextItem = async (_taskId: string, _noteId: string, { content }: { content: string }) => {
    if (isOffline) throw new ConnectionLostError(new Error('offline'))
    return (stored = { ...stored, content, version: stored.version + 1 })
  }
  const client = fakeClient({
    app: { updateTaskContextItem } as never,
    events: { onReconnect: reconnected.add },
  })
  const parts = { client, queryClient: new QueryClient() }
  writeNoteText('t', stored, 'A wheel and an axle')
  // The second failure finds the note already waiting for a connection and adds no further
  // listener.
  for (const _attempt of [1, 2]) expect(await saveNoteEdit(parts, 'n')).toMatchObject({ kind: 'failed' })

  isOffline = false
  reconnected.call()
  await expect.poll(() => noteEdits.read()).toEqual({})
  expect(stored).toMatchObject({ content: 'A wheel and an axle', version: 2 })
  expect([saveProblems.read().size, reconnected.size]).toEqual([0, 0])
})

// Both cases save with version 1 against a stored version 2. The renamed note still has the
// content of version 1, so the edit moves to version 2 and is written as version 3. The rewritten
// one differs from version 1, so the conflict is reported and its new content stays.
test.each([
  { name: 'renamed is saved', change: { title: 'Wheels' }, problem: undefined, saved: 'A wheel and an axle' },
  { name: 'rewritten asks first', change: { content: 'Two' }, problem: { kind: 'conflict' }, saved: 'Two' },
])('what is written while a note is $name', async ({ change, problem, saved }) => {
  const read = { id: 'n', type: 'markdown', content: 'A wheel', version: 1 } as Note
  let stored = { ...read, ...change, version: 2 }
  const updateTaskContextItem = async (
    _taskId: string,
    _noteId: string,
    { content, expectedVersion }: { content: string; expectedVersion: number },
  ) => {
    if (expectedVersion !== stored.version) throw new CodedError('version_conflict', 'The note has changed.')
    return (stored = { ...stored, content, version: stored.version + 1 })
  }
  const app = {
    updateTaskContextItem,
    getTaskContext: async () => ({ items: [stored] }),
    getTaskNoteRevision: async () => read,
  }
  const parts = { client: fakeClient({ app: app as never }), queryClient: new QueryClient() }
  writeNoteText('t', read, 'A wheel and an axle')
  expect(await saveNoteEdit(parts, 'n')).toEqual(problem)
  expect(stored.content).toBe(saved)
  // The conflict case leaves its edit and problem in the shared stores, and a later test compares
  // all edits that are left.
  dropNoteEdit('n')
})

test('whoever writes on after a save without an answer is not told that somebody else has changed the note', async () => {
  const read = { id: 'unanswered', type: 'markdown', content: 'A wheel', version: 1 } as Note
  let stored = read
  const updateTaskContextItem = async (
    _taskId: string,
    _noteId: string,
    { content, expectedVersion }: { content: string; expectedVersion: number },
  ) => {
    if (expectedVersion !== stored.version) throw new CodedError('version_conflict', 'The note has changed.')
    stored = { ...stored, content, version: stored.version + 1 }
    // The text is stored as version 2 before the answer is lost, so the caller sees a failure
    // although the write succeeded.
    if (expectedVersion === read.version) throw new ConnectionLostError()
    return stored
  }
  const app = {
    updateTaskContextItem,
    getTaskContext: async () => ({ items: [stored] }),
    getTaskNoteRevision: async () => read,
  }
  const parts = { client: fakeClient({ app: app as never, events: {} }), queryClient: new QueryClient() }
  writeNoteText('t', read, 'A wheel and')
  expect(await saveNoteEdit(parts, read.id)).toMatchObject({ kind: 'failed' })
  writeNoteText('t', read, 'A wheel and an axle')
  // The edit is still based on version 1 and meets a conflict. The stored text is the one whose
  // save got no answer, so the edit moves to version 2 and is written as version 3.
  expect(await saveNoteEdit(parts, read.id)).toBeUndefined()
  expect(stored.content).toBe('A wheel and an axle')
})

test('the next page saves what was written into a note, unless somebody writes there in another window', async () => {
  const [left, open] = ['left', 'open'].map((id) => ({ id, type: 'markdown', content: 'A wheel', version: 1 }) as Note)
  const saved: string[] = []
  const updateTaskContextItem = async (_taskId: string, id: string, { content }: { content: string }) => {
    saved.push(id)
    return { ...left, id, content, version: 2 }
  }
  const parts = { client: fakeClient({ app: { updateTaskContextItem } as never }), queryClient: new QueryClient() }
  for (const note of [left!, open!]) writeNoteText('t', note, 'A wheel and an axle')
  // Holds the note's lock in shared mode, so the exclusive request in saveLeftEdits, which doesn't
  // wait, gets no lock and skips the note.
  const release = holdNoteEdit('open')
  await saveLeftEdits(parts)
  expect([saved, Object.keys(noteEdits.read())]).toEqual([['left'], ['open']])
  release()
  // The lock is given up only some time after release returns, so saving is tried again until no
  // edit is left.
  const saveAgain = () => saveLeftEdits(parts).then(() => noteEdits.read())
  await expect.poll(saveAgain).toEqual({})
  expect(saved).toEqual(['left', 'open'])
})
