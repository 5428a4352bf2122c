import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import type { PendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ResourceList } from './resource-list.tsx'
import type { ResourceWrites } from './use-resource-writes.tsx'
import type { ResourceWriteAnnouncer } from './write-announcer.ts'

const folderOf = (name: string) =>
  ({ kind: 'folder', id: name, name, path: `/${name}`, onDisk: true, bindingState: 'live' }) as TaskResourceRecord

const selectedNames = () =>
  page
    .getByRole('row', { selected: true })
    .elements()
    .map((each) => (each as HTMLElement).dataset.resource)

async function openList(resources: readonly TaskResourceRecord[], open: () => void = () => {}) {
  function List() {
    const [current, setCurrent] = useState<string>()
    return (
      <ResourceList
        label="Folders"
        emptyText=""
        resources={resources}
        source={{ resources, canArchive: true, canRename: false } as unknown as ResourceActionSource}
        changes={{ pending: { countdowns: new Map() } } as unknown as PendingResourceChanges}
        writes={{ writing: new Set() } as unknown as ResourceWrites}
        announcer={{} as ResourceWriteAnnouncer}
        current={current}
        onCurrentChange={setCurrent}
        openerOf={() => open}
      />
    )
  }
  await openTestWindow({ pages: { dashboard: List } })
}

test('a click with Shift selects all rows from the last clicked one on', async () => {
  const open = vi.fn<() => void>()
  await openList(['one', 'two', 'three', 'four'].map(folderOf), open)
  const row = (name: string) => page.getByRole('row', { name })
  await row('two').click()
  await page.getByRole('button', { name: 'four', exact: true }).click({ modifiers: ['Shift'] })
  await vi.waitFor(() => expect(selectedNames()).toEqual(['two', 'three', 'four']))
  expect(getSelection()?.toString()).toBe('')
  await expect.element(row('four')).toHaveFocus()
  expect(open).not.toHaveBeenCalled()
})

test("the task's prompt is not selected with the other rows, since nothing can be done with it", async () => {
  const prompt = { kind: 'note', id: 'prompt', title: 'Mend it', origin: 'prompt', bindingState: 'live' }
  await openList([prompt as TaskResourceRecord, folderOf('one')])
  await page.getByRole('row', { name: 'one' }).click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await vi.waitFor(() => expect(selectedNames()).toEqual(['one']))
})
