/*
 * Mounts the note form in a test window with a stubbed client and checks what happens to the words
 * when saving fails. Drafts and unanswered notes sit in module-level maps keyed by task id, and
 * both tests use the task "t", so each one has to end with an empty field. Otherwise its draft and
 * its hold on the page would carry over.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { NoteForm } from './note-form.tsx'

const openForm = (addTaskContextItem: BackendClient['app']['addTaskContextItem']) =>
  openTestWindow({
    pages: { dashboard: () => <NoteForm taskId="t" announcer={{ isUp: () => true, landed() {}, failed() {} }} /> },
    client: { app: { addTaskContextItem } },
  })

test('a note that could not be saved comes back before what was written since, and keeps the page until then', async () => {
  // Stays open until it is rejected below, so that the test can type while the first save is still
  // pending. Later calls resolve.
  const saving = Promise.withResolvers<never>()
  const addTaskContextItem = vi.fn<() => Promise<never>>().mockReturnValueOnce(saving.promise)
  addTaskContextItem.mockResolvedValue({} as never)
  await openForm(addTaskContextItem)
  const note = page.getByRole('textbox', { name: 'Note' })
  await note.fill('The till is slow')
  const add = page.getByRole('button', { name: 'Add note' })
  await add.click()
  await expect.element(note).toHaveValue('')
  expect(isPageNeeded()).toBe(true)
  await note.fill('It beeps')
  saving.reject(new Error('The disk is full'))
  await expect.element(note).toHaveValue('The till is slow\n\nIt beeps')
  expect(isPageNeeded()).toBe(true)
  await add.click()
  await expect.element(note).toHaveValue('')
  // The field empties as soon as the note is sent, but the hold is released only after the answer,
  // hence the poll.
  await expect.poll(isPageNeeded).toBe(false)
})

test('a note that is added again after a lost answer is the same one, unless its words changed', async () => {
  const add = vi.fn<BackendClient['app']['addTaskContextItem']>().mockRejectedValue(new ConnectionLostError())
  await openForm(add)
  const note = page.getByRole('textbox', { name: 'Note' })
  for (const words of ['The till is slow', 'The till is slow', 'It beeps']) {
    await note.fill(words)
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.poll(() => add.mock.calls.at(-1)?.[1].content).toBe(words)
    await expect.element(note).toHaveValue(words)
  }
  // The second argument of each call is the note with its id.
  const [lost, again, changed] = add.mock.calls.map(([, { id }]) => id)
  expect(again).toBe(lost)
  expect(changed).not.toBe(lost)
  await note.fill('')
})
