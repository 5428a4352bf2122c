import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { NoteForm } from './note-form.tsx'

test('a note that could not be saved comes back before what was written since, and keeps the page until then', async () => {
  const saving = Promise.withResolvers<never>()
  const addTaskContextItem = vi.fn<() => Promise<never>>().mockReturnValueOnce(saving.promise)
  addTaskContextItem.mockResolvedValue({} as never)
  await openTestWindow({
    pages: { dashboard: () => <NoteForm taskId="t" announcer={{ isUp: () => true, landed() {}, failed() {} }} /> },
    client: { app: { addTaskContextItem } },
  })
  const note = page.getByRole('textbox', { name: 'Note' })
  await note.fill('The till is slow')
  const add = page.getByRole('button', { name: 'Add note' })
  await add.click()
  await note.fill('It beeps')
  saving.reject(new Error('The disk is full'))
  await expect.element(note).toHaveValue('The till is slow\n\nIt beeps')
  expect(isPageNeeded()).toBe(true)
  await add.click()
  await expect.element(note).toHaveValue('')
  expect(isPageNeeded()).toBe(false)
})
