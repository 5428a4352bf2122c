import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { stagedAsResources } from '#ui/tasks/composer/new-task/staged-as-resources.ts'
import { startStagedResources } from '#ui/tasks/composer/staged/start-staged.ts'
import { AddResourceDialog } from './add-resource-dialog.tsx'
import type { CollectTarget } from './dialog-input.ts'

test('a folder that is taken away from a new task is gone once the dialog is saved', async () => {
  const folders = [{ resourceId: 'f', path: '/plans', name: 'plans' }]
  const onRemoveStaged = vi.fn<CollectTarget['onRemoveStaged']>()
  const collect: Partial<CollectTarget> = {
    staged: stagedAsResources({ ...startStagedResources({}), folders }),
    onRemoveStaged,
    onAddPendingClone() {},
    stagedSlots: new Set(),
    stagedRepoIds: new Set(),
  }
  const Composer = () => (
    <AddResourceDialog
      mode="collect"
      collect={collect as CollectTarget}
      initialCategory="location"
      onClose={() => {}}
    />
  )
  await openTestWindow({
    pages: { dashboard: Composer },
    client: {
      app: { getRepos: async () => [], listFsResources: async () => [] } as never,
      provider: { listProviders: async () => [] } as never,
    },
  })
  await page.getByRole('button', { name: 'Remove plans' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  expect(onRemoveStaged.mock.calls).toEqual([[['folder:f']]])
})
