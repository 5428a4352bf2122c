import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { Note } from './note-edits.ts'
import { NoteView } from './note-view.tsx'

const note = { type: 'markdown', id: 'n', taskId: 't', title: 'Plan', content: 'A wheel', version: 1, origin: 'user' }
const resource = { ...note, kind: 'note' } as unknown as NoteResource

test('a note is deleted once the person has agreed, who can try again when that fails', async () => {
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
  expect(deleteTaskContextItem).not.toHaveBeenCalled()
  await confirm.click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  await confirm.click()
  await expect.element(question).not.toBeInTheDocument()
  expect(deleteTaskContextItem).toHaveBeenCalledTimes(2)
})
