/*
 * Browser tests of the list's selection and of editing a description in a row. A helper mounts the
 * real list in a test window over stubbed source, changes and writes, and hands back a function
 * that unmounts it again. The stubs carry just the members that the list needs here, which is why
 * they are cast by way of unknown. The tests then drive rows with the mouse and keys, and read the
 * outcome from roles, focus and visible text, not from component state.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import type { PendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ResourceList } from './resource-list.tsx'
import type { ResourceWrites } from './use-resource-writes.tsx'
import { useResourceWriteAnnouncer } from './write-announcer.ts'

/**
 * Id and name are equal, so a row found by its name can be checked by its data-resource as well.
 */
const folderOf = (name: string) =>
  ({ kind: 'folder', id: name, name, path: `/${name}`, onDisk: true, bindingState: 'live' }) as TaskResourceRecord

/**
 * Reads the rows that are marked as selected in the order of the DOM. The list only draws the rows
 * near the view, so lists in these tests have to stay short.
 */
const selectedNames = () =>
  page
    .getByRole('row', { selected: true })
    .elements()
    .map((each) => (each as HTMLElement).dataset.resource)

async function openList(
  resources: readonly TaskResourceRecord[],
  open: () => void = () => {},
  describe?: ResourceActionSource['describe'],
) {
  // Keeps the current row in real state, since the list moves focus and extends selections from
  // the value that it gets back.
  function List() {
    const announcer = useResourceWriteAnnouncer(() => {})
    const [current, setCurrent] = useState<string>()
    return (
      <ResourceList
        label="Folders"
        emptyText=""
        resources={resources}
        source={{ resources, canArchive: true, canRename: false, describe } as unknown as ResourceActionSource}
        changes={{ pending: { countdowns: new Map() } } as unknown as PendingResourceChanges}
        writes={{ writing: new Set() } as unknown as ResourceWrites}
        announcer={announcer}
        current={current}
        onCurrentChange={setCurrent}
        openerOf={() => open}
      />
    )
  }
  // This value lives outside the component, so a test can take the list away while the window, and
  // with it any notice, stays open.
  const isOpen = createPageValue(true)
  await openTestWindow({ pages: { dashboard: () => usePageValue(isOpen) && <List /> } })
  return () => isOpen.set(false)
}

test('a click with Shift selects all rows from the last clicked one on', async () => {
  const open = vi.fn<() => void>()
  await openList(['one', 'two', 'three', 'four'].map(folderOf), open)
  const row = (name: string) => page.getByRole('row', { name })
  await row('two').click()
  await page.getByRole('button', { name: 'four', exact: true }).click({ modifiers: ['Shift'] })
  await vi.waitFor(() => expect(selectedNames()).toEqual(['two', 'three', 'four']))
  // Without the list's mouse-down handler the browser would have marked the text between the two
  // rows.
  expect(getSelection()?.toString()).toBe('')
  await expect.element(row('four')).toHaveFocus()
  expect(open).not.toHaveBeenCalled()
})

test("the task's prompt is not selected with the other rows, since nothing can be done with it", async () => {
  const prompt = { kind: 'note', id: 'prompt', title: 'Mend it', origin: 'prompt', bindingState: 'live' }
  await openList([prompt as TaskResourceRecord, folderOf('one')])
  await page.getByRole('row', { name: 'one' }).click()
  // Selecting all puts the prompt's id in the set too. It is the narrowing to rows that can be
  // acted on that keeps it unmarked.
  await userEvent.keyboard('{Control>}a{/Control}')
  await vi.waitFor(() => expect(selectedNames()).toEqual(['one']))
})

const fileOf = (name: string) =>
  ({
    kind: 'file',
    id: name,
    name,
    path: `/${name}`,
    onDisk: true,
    bindingState: 'live',
    description: null,
  }) as unknown as TaskResourceRecord

test('a description that could not be saved stays in its field, and stands in the notice once that is gone', async () => {
  await page.viewport(1000, 700)
  const leave = await openList([fileOf('log')], undefined, () => Promise.reject(new Error('The disk is full')))
  const row = page.getByRole('row', { name: 'log' })
  await expect.element(row).toBeVisible()
  ;(row.element() as HTMLElement).focus()
  await userEvent.keyboard('{F2}')
  await page.getByRole('textbox').fill('What the shop said last night')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Unable to describe log: The disk is full')).toBeVisible()
  await expect.element(page.getByRole('textbox')).toHaveValue('What the shop said last night')
  const inNotice = page.getByText('What the shop said last night')
  // A field's value is no text content, so this finds nothing as long as the words stand only in
  // the field.
  expect(inNotice.query()).toBeNull()
  leave()
  await expect.element(inNotice).toBeVisible()
})

test('a description that is saved late leaves the field open in which the person writes by then', async () => {
  await page.viewport(1000, 700)
  // Left unresolved, this keeps the first save under way while the second field is opened.
  const saved = Promise.withResolvers<void>()
  await openList([fileOf('log'), fileOf('plan')], undefined, () => saved.promise as never)
  for (const name of ['log', 'plan']) {
    const row = page.getByRole('row', { name })
    await expect.element(row).toBeVisible()
    ;(row.element() as HTMLElement).focus()
    await userEvent.keyboard('{F2}')
    await page.getByRole('textbox').fill(`About the ${name}`)
    // Only the first text is submitted. The second field stays open, so the late answer for "log"
    // arrives while "plan" is being edited.
    if (name === 'log') await userEvent.keyboard('{Enter}')
  }
  saved.resolve()
  await userEvent.keyboard(' of today')
  await expect.element(page.getByRole('textbox')).toHaveValue('About the plan of today')
})
