/*
 * Checks that a worktree's tab shows a loading state while the task's resources are unknown, and
 * reports the worktree as gone once they have arrived without it. A button in the test's pane
 * plays the arrival by turning undefined into an empty list.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { TaskPage } from '../task-page.ts'
import { TabContent } from './tab-content.tsx'

test('a worktree counts as gone only once the task has said what it holds', async () => {
  function Pane() {
    // Begins as undefined, which `TabContent` tells apart from an empty list.
    const [resources, setResources] = useState<TaskResourceRecord[]>()
    return (
      <>
        <button type="button" onClick={() => setResources([])}>
          Answer
        </button>
        <TabContent
          page={{ task: { id: 't' }, contents: { resources } } as TaskPage}
          selection={{ kind: 'resource', resourceId: 'w' }}
          active
          isNamed
        />
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Pane },
    client: { app: { getRepos: async () => [], listTasks: async () => [] } as never },
  })
  await expect.element(page.getByText('Loading...')).toBeVisible()
  // From here on the list is known and holds nothing with the id `w`.
  await page.getByRole('button', { name: 'Answer' }).click()
  await expect.element(page.getByText('This is no longer in the task')).toBeVisible()
})
