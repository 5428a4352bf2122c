/*
 * Runs the note view in a browser window against a fake backend, from reading and writing to
 * conflict, deletion and restoring. The tests act through buttons and keys, then check the page,
 * the calls made and the `noteEdits` store, which holds text not saved yet. That store is shared
 * by the tests, so each that puts an edit there sees it emptied or empties it itself, apart from
 * the first, whose last edit has the same note id.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { noteEdits, type Note } from '#ui/work/notes/note-edits.ts'
import { NoteView } from './note-view.tsx'

/**
 * The ids `n` and `t` come back as the key in `noteEdits` and as the arguments of backend calls.
 */
const note = { type: 'markdown', id: 'n', taskId: 't', title: 'Plan', content: 'A wheel', version: 1, origin: 'user' }
const resource = { ...note, kind: 'note' } as unknown as NoteResource

test('whoever saves a note while writing goes on at the same place, and can undo what they wrote before', async () => {
  // The fake backend's copy of the note. Each update raises its version by one, and later reads
  // return the new object.
  let stored = note as unknown as Note
  const updateTaskContextItem = async (_taskId: string, _noteId: string, { content }: { content: string }) => {
    stored = { ...stored, content, version: stored.version + 1 }
    return stored
  }
  await openTestWindow({
    pages: { dashboard: () => <NoteView taskId="t" resource={resource} /> },
    client: { app: { getTaskContext: async () => ({ items: [stored] }), updateTaskContextItem } as never },
  })
  await page.getByRole('button', { name: 'Edit note' }).click()
  const editor = page.getByRole('textbox', { name: 'Plan' })
  // Until it has loaded, a plain field takes the words, and their undo with it.
  await expect.poll(() => document.querySelector('[data-slot="markdown-editor"] .cm-focused')).not.toBeNull()
  // The words go in at the end of "A wheel". Four steps left then put the caret just before
  // "axle", so that a caret that jumps would show in the text typed next.
  await userEvent.keyboard(' and an axle{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  // Saves without leaving the editor. The poll that follows waits until the store holds no edit,
  // so the next words start a new one.
  await userEvent.keyboard('{Control>}s{/Control}')
  await expect.poll(() => noteEdits.read()).toEqual({})
  // Typed after the save at the same caret, which has to land between "an " and "axle".
  await userEvent.keyboard('oak ')
  await expect.element(editor).toHaveTextContent('A wheel and an oak axle')

  // Another window writes above.
  const [mine] = Object.values(noteEdits.read())
  // Puts "Soon: " before the text in the store. The editor has to take in these 6 characters and
  // move its caret along with them.
  noteEdits.update(() => ({ n: { ...mine!, text: `Soon: ${mine!.text}` } }))
  await userEvent.keyboard('or ash ')
  await expect.element(editor).toHaveTextContent('Soon: A wheel and an oak or ash axle')
  // What was typed slowly is undone in several steps.
  const undo = async () => {
    await userEvent.keyboard('{Control>}z{/Control}')
    return editor.element().textContent
  }
  // Each poll presses undo once more, until the person's words are gone. "Soon: " has to stay, for
  // it came from elsewhere and isn't part of their history.
  await expect.poll(undo).toBe('Soon: A wheel')
})

test('what somebody was writing into a note that an agent deletes can be copied', async () => {
  let items = [note as unknown as Note]
  const { queryClient } = await openTestWindow({
    pages: { dashboard: () => <NoteView taskId="t" resource={resource} /> },
    client: {
      app: {
        // Reads `items` anew on each call, so emptying the variable below deletes the note as far
        // as the page can tell.
        getTaskContext: async () => ({ items }),
        listTaskNoteHistories: async () => [],
        updateTaskContextItem: async () => {
          throw new CodedError('task_context_item_not_found', 'The task has no note n.')
        },
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Edit note' }).click()
  await userEvent.keyboard(' and an axle')
  // The backend now lists no note and refuses updates too, so what was typed can't be saved
  // anywhere.
  items = []
  await queryClient.invalidateQueries()
  // Replaces the real clipboard, which a test window may not be allowed to write to, and records
  // the text.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await page.getByRole('button', { name: 'Copy details' }).click()
  // The whole text is copied, not just the words added to "A wheel".
  expect(write).toHaveBeenCalledWith('A wheel and an axle')
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => noteEdits.read()).toEqual({})
})

test('a note that an agent deletes while somebody reads it can be brought back from there', async () => {
  let items = [note as unknown as Note]
  // Typed as taking no arguments, though the calls it records hold them, as the last check shows.
  const restoreTaskNoteRevision = vi.fn<() => Promise<object>>(async () => ({ ...note, version: 3 }))
  const { queryClient } = await openTestWindow({
    pages: { dashboard: () => <NoteView taskId="t" resource={resource} /> },
    client: {
      app: {
        getTaskContext: async () => ({ items }),
        listTaskNoteHistories: async () => [{ ...note, version: 2, deleted: true, lastActorKind: 'agent' }],
        restoreTaskNoteRevision,
      } as never,
    },
  })
  await expect.element(page.getByText('A wheel')).toBeVisible()
  items = []
  await queryClient.invalidateQueries()
  // The notice depends on the history, whose newest entry is a deletion with an agent as its
  // actor.
  await expect.element(page.getByText('An agent has deleted “Plan”')).toBeVisible()
  await page.getByRole('button', { name: 'Restore note' }).click()
  // Comparing the whole list of calls also proves that there was exactly one. Both numbers are the
  // version of the deleted entry in the history, 2.
  await expect.poll(() => restoreTaskNoteRevision.mock.calls).toEqual([['t', 'n', 2, 2]])
})

test('who takes the newer text of a note can have their own back', async () => {
  const newer = { ...note, content: 'A newer wheel', version: 2 } as unknown as Note
  // Stands for text left from before the window opened: written on version 1, while the backend is
  // at version 2. The test expects the editor at once, without a click on "Edit note".
  noteEdits.update(() => ({ n: { taskId: 't', version: 1, text: 'My own wheel' } }))
  await openTestWindow({
    pages: { dashboard: () => <NoteView taskId="t" resource={resource} /> },
    client: {
      app: {
        getTaskContext: async () => ({ items: [newer] }),
        // The text at version 1, "A wheel". It differs from "A newer wheel", so both sides have
        // changed the content and the person has to choose.
        getTaskNoteRevision: async () => note,
        updateTaskContextItem: async () => {
          throw new CodedError('version_conflict', 'The note is at version 2.')
        },
      } as never,
    },
  })
  const editor = page.getByRole('textbox', { name: 'Plan' })
  await page.getByRole('button', { name: 'Take the newer text' }).click()
  await expect.element(editor).toHaveTextContent('A newer wheel')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.element(editor).toHaveTextContent('My own wheel')
  // Undo brings back the conflict along with the text, so the choice is open again.
  await expect.element(page.getByRole('button', { name: 'Keep my text' })).toBeVisible()
  // Without this the edit would still be in the shared store when the next test opens the same
  // note.
  noteEdits.update(() => ({}))
})

test('a note is deleted once the person has agreed, who can try again when that fails', async () => {
  // Rejects the first call only. Later calls return undefined, which counts as success once
  // awaited.
  const deleteTaskContextItem = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('The disk is full'))
  await openTestWindow({
    pages: { dashboard: () => <NoteView taskId="t" resource={resource} /> },
    client: {
      app: { getTaskContext: async () => ({ items: [note as unknown as Note] }), deleteTaskContextItem } as never,
    },
  })
  await page.getByRole('button', { name: 'Delete' }).click()
  const question = page.getByRole('alertdialog')
  const confirm = question.getByRole('button', { name: 'Delete note' })
  await expect.element(confirm).toBeVisible()
  // Opening the question must not delete anything yet.
  expect(deleteTaskContextItem).not.toHaveBeenCalled()
  await confirm.click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // The same button is pressed again, so the question has to stay open after a failure.
  await confirm.click()
  await expect.element(question).not.toBeInTheDocument()
  expect(deleteTaskContextItem).toHaveBeenCalledTimes(2)
})
