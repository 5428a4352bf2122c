/*
 * Tests the store of unsaved edits without a page: text is written, saved against a fake backend
 * that counts versions, and then compared with what the backend holds. It covers writing during a
 * save and saving over a newer version.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { dropNoteEdit, noteEdits, saveNoteEdit, writeNoteText, type Note } from './note-edits.ts'

test('what is taken back while it is being saved is taken back in the note too', async () => {
  // Holds back the answers to the first two updates, so the test decides when they finish. A third
  // update would fail, having no answer to wait for.
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let stored = { id: 'n', type: 'markdown', content: 'A wheel', version: 1 } as Note
  let asked = 0
  const updateTaskContextItem = async (_taskId: string, _noteId: string, { content }: { content: string }) => {
    await answers[asked++]!.promise
    stored = { ...stored, content, version: stored.version + 1 }
    return stored
  }
  const parts = { client: fakeClient({ app: { updateTaskContextItem } as never }), queryClient: new QueryClient() }
  const read = stored

  writeNoteText('t', read, 'A wheel and an axle')
  const first = saveNoteEdit(parts, 'n')
  // The text equals what was read again, but the save under way still brings the axle to the
  // backend. Dropping the edit as unchanged would leave "A wheel and an axle" stored.
  writeNoteText('t', read, 'A wheel')
  // Resolved only after the second write, so the first save can't have finished before it.
  for (const { resolve } of answers) resolve()
  await first
  await saveNoteEdit(parts, 'n')
  expect(stored.content).toBe('A wheel')
  expect(noteEdits.read()).toEqual({})
})

test.each([
  { name: 'renamed is saved', change: { title: 'Wheels' }, problem: undefined, saved: 'A wheel and an axle' },
  { name: 'rewritten asks first', change: { content: 'Two' }, problem: { kind: 'conflict' }, saved: 'Two' },
])('what is written while a note is $name', async ({ change, problem, saved }) => {
  const read = { id: 'n', type: 'markdown', content: 'A wheel', version: 1 } as Note
  // The backend is already at version 2, while the edit was written on version 1.
  let stored = { ...read, ...change, version: 2 }
  const updateTaskContextItem = async (
    _taskId: string,
    _noteId: string,
    { content, expectedVersion }: { content: string; expectedVersion: number },
  ) => {
    // Refuses version 1 in both cases. The renamed note can be saved with version 2, since its
    // content is still "A wheel"; the rewritten one holds "Two", so the save returns a conflict
    // and leaves it alone.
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
  // The conflict leaves its edit in the shared store, which has to be empty for the next case.
  dropNoteEdit('n')
})
