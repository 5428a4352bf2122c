/*
 * Opens a window with a task that has three related ones, and checks that each of their lines can
 * be hit at its own place on screen, which is more than being present in the document.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { RelatedTasksSection } from './related-tasks.tsx'

test('of several related tasks, each has its line in sight', async () => {
  const names = ['Sign in', 'Sign out', 'Colours']
  const tasks = names.map((name) => ({ id: name, name, status: 'active' }) as TaskSummary)
  const lead = { relations: tasks.map(({ id }) => ({ taskId: id, relation: 'subtask-of' })) } as TaskSummary
  await openTestWindow({
    pages: { dashboard: () => <RelatedTasksSection task={lead} /> },
    client: { app: { listTasks: async () => tasks as never } },
  })
  // This waits until the tasks are read and drawn. `elements()` below takes what is there at that
  // moment and doesn't try again.
  await expect.element(page.getByRole('button', { name: 'Colours' })).toBeVisible()
  const lines = page.getByRole('button', { name: /^(Sign|Colours)/ }).elements()
  const seen = lines.map((line) => {
    const { x, y, height } = line.getBoundingClientRect()
    // `elementFromPoint` gives the topmost element at a point, so a line that is covered or cut
    // off by its container yields false.
    return line.contains(document.elementFromPoint(x + 20, y + height / 2))
  })
  expect(seen).toEqual([true, true, true])
})
