/*
 * Exercises the directory picker at two levels. One test mounts the picker in a browser page with
 * a stubbed listing call and follows a typed path from the edit button to the pick callback. The
 * table tests call the name matching and path resolving functions directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DirectoryListing } from '#contract/requests/directories.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import DirectoryPicker from './directory-picker.flow.tsx'
import { closestName } from './entries.ts'
import { resolveTyped } from './picker-paths.ts'

const home: DirectoryListing = {
  path: '/home/ada',
  parent: null,
  entries: [{ name: 'plan.md', type: 1 }],
  truncated: false,
}

test('the main button takes the file whose path was typed', async () => {
  const onPick = vi.fn<(path: string) => void>()
  // Answers for a file with ENOTDIR and its parent, which is how the picker tells a file from a
  // missing place.
  const listDirectory = async (path: string): Promise<DirectoryListing> =>
    path.endsWith('plan.md')
      ? { path, parent: home.path, entries: [], truncated: false, error: 'No folder', errorCode: 'ENOTDIR' }
      : home
  await openTestWindow({
    pages: {
      dashboard: () => (
        <DirectoryPicker options={{ mode: 'file-path' }} onPick={onPick} onUpload={() => {}} onCancel={() => {}} />
      ),
    },
    client: { app: { listDirectory } as never },
  })
  await page.getByRole('button', { name: 'Edit path' }).click()
  await userEvent.fill(page.getByRole('combobox', { name: 'Path' }), '/home/ada/plan.md')
  await page.getByRole('button', { name: 'Select this file' }).click()
  await vi.waitFor(() => expect(onPick.mock.calls).toEqual([['/home/ada/plan.md']]))
})

// 'wep' has three letters, so one edit is allowed and 'web' fits. 'boat' may differ by one as
// well, but 'cart' is three edits away.
test.each([
  { name: 'a misspelt name', wanted: 'wep', closest: 'web' },
  { name: 'a name that is near to none', wanted: 'boat', closest: undefined },
  { name: 'a link that is there and leads nowhere', wanted: 'car', closest: undefined },
])('$name has the right suggestion', ({ wanted, closest }) => {
  expect(closestName(['car', 'cart', 'web'], wanted)).toBe(closest)
})

test.each([
  { typed: 'd:', folder: 'C:\\code', path: 'd:\\' },
  { typed: 'd:', folder: '/code', path: '/code/d:' },
  { typed: 'web', folder: 'C:\\', path: 'C:\\web' },
])('$typed leads from $folder to $path', ({ typed, folder, path }) => {
  expect(resolveTyped(typed, folder)).toBe(path)
})
