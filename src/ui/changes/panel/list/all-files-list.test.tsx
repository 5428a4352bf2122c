/*
 * Browser tests for what the file lists say when a filter finds nothing or its search fails. Each
 * test opens a list in a test window over a fake client, with the filter fixed to "cart" and the
 * git answers replaced where the test needs it. One test breaks the search and then retries it,
 * the other runs the same steps on both lists.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { UntrackedFolder } from '#common/git/status.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AllFilesList } from './all-files-list.tsx'
import { ChangeList, type FileListProps } from './change-list.tsx'

/**
 * A settled scope without changed files, so rows can only come from untracked folders or from the
 * fake git answers.
 */
const emptyScope = (untrackedFolders: UntrackedFolder[]): ScopeFiles => ({
  section: 'all',
  source: null,
  summary: { files: [], untrackedFolders } as unknown as ScopeFiles['summary'],
  keys: [],
  isPending: false,
  error: null,
  retry: () => {},
})

/**
 * The path is also the store key. Each test passes one of its own, so that folder state kept under
 * it is not shared between tests.
 */
async function openFiles(worktreePath: string, files: ScopeFiles, git: FakeRequests['git'], List = AllFilesList) {
  const props: FileListProps = {
    ref: null,
    worktreePath,
    storeKey: worktreePath,
    files,
    status: undefined,
    filter: 'cart',
    onClearFilter: () => {},
    selection: [],
    select: () => {},
    onOpen: () => {},
    comments: undefined,
    notes: undefined,
  }
  await openTestWindow({
    pages: { dashboard: () => <List {...props} /> },
    client: {
      git: {
        readTrackedLevel: async () => ({ snapshot: '1', folder: '', files: ['cart.ts'], folders: [] }),
        trackedSummary: async () => ({ snapshot: '1', fileCount: 1, folderCount: 0 }),
        listIgnoredEntries: async () => [],
        filterTrackedFiles: async () => ({ snapshot: '1', paths: [], total: 0, truncated: false }),
        ...git,
      },
    },
  })
}

test('a search that fails says so, and not that no file matches', async () => {
  // Read at every call, so flipping it lets the retry succeed without opening the list again.
  let fails = true
  await openFiles('/shop', emptyScope([]), {
    async filterTrackedFiles() {
      if (fails) throw new Error('The index is broken')
      return { snapshot: '1', paths: ['cart.ts'], total: 1, truncated: false }
    },
  })
  await expect.element(page.getByRole('alert')).toHaveTextContent('The index is broken')
  fails = false
  await page.getByRole('alert').getByRole('button').click()
  await expect.element(page.getByRole('treeitem', { name: 'cart.ts' })).toBeVisible()
})

test.each([
  ['all files', AllFilesList],
  ['the changes', (props: FileListProps) => <ChangeList {...props} actions={null} />],
])('a filter of %s tells of new files that are not listed, and finds them once they are', async (name, List) => {
  // The folder brings a count but no file paths. Nothing can match "cart" until its files are
  // asked for and `pictures/cart.png` arrives.
  const files = emptyScope([{ path: 'pictures/', fileCount: 900 }])
  await openFiles(
    `/${name}`,
    files,
    { listUntrackedFolderFiles: async (_, folder) => ({ folder, files: ['pictures/cart.png'] }) },
    List,
  )
  await expect.element(page.getByText('No listed file matches "cart"')).toBeVisible()
  await expect.element(page.getByText("900 untracked files in pictures/ aren't shown")).toBeVisible()
  await page.getByRole('button', { name: 'Show files' }).click()
  await expect.element(page.getByRole('treeitem', { name: 'cart.png' })).toBeVisible()
})
