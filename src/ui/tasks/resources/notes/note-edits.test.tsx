import { QueryClient } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { noteEdits, saveNoteEdit, writeNoteText, type Note } from './note-edits.ts'

test('what is taken back while it is being saved is taken back in the note too', async () => {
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
  writeNoteText('t', read, 'A wheel')
  for (const { resolve } of answers) resolve()
  await first
  await saveNoteEdit(parts, 'n')
  expect(stored.content).toBe('A wheel')
  expect(noteEdits.read()).toEqual({})
})
