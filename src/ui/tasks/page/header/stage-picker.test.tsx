/*
 * Checks that the stage picker stays away while the stages load and names the stage once they
 * arrive. The test answers the client's call with a promise it resolves itself, so it can look at
 * the page before and after.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { StagePicker } from './stage-picker.tsx'

test('no stage is shown before it is known', async () => {
  const stages = Promise.withResolvers<StoredTaskStage[]>()
  const task = { id: 't', name: 'Round the total', hold: null } as TaskSummary
  await openTestWindow({
    pages: {
      dashboard: () => (
        <>
          <h1>Here</h1>
          <StagePicker task={task} />
        </>
      ),
    },
    client: { app: { listTaskStages: () => stages.promise } },
  })
  // The heading shows that the page has rendered. Without this wait, the check for no picker would
  // also pass on a page that is still blank.
  await expect.element(page.getByRole('heading', { name: 'Here' })).toBeVisible()
  const picker = page.getByRole('button', { name: /^Stage/ })
  expect(picker.elements()).toEqual([])
  stages.resolve([{ taskId: 't', stage: 'development', observed: true, explicit: null }])
  await expect.element(picker).toHaveAccessibleName('Stage: Development')
})
