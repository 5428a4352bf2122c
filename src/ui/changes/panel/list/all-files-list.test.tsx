import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AllFilesList } from './all-files-list.tsx'

const nothingChanged: ScopeFiles = {
  section: 'all',
  source: null,
  summary: { files: [], untrackedFolders: [] } as unknown as ScopeFiles['summary'],
  keys: [],
  isPending: false,
  error: null,
  retry: () => {},
}

test('a search that fails says so, and not that no file matches', async () => {
  let fails = true
  const Files = () => (
    <AllFilesList
      ref={null}
      worktreePath="/shop"
      storeKey="shop"
      files={nothingChanged}
      status={undefined}
      filter="cart"
      onClearFilter={() => {}}
      selection={[]}
      select={() => {}}
      onOpen={() => {}}
      comments={undefined}
      notes={undefined}
    />
  )
  await openTestWindow({
    pages: { dashboard: Files },
    client: {
      git: {
        readTrackedLevel: async () => ({ snapshot: '1', folder: '', files: ['cart.ts'], folders: [] }),
        trackedSummary: async () => ({ snapshot: '1', fileCount: 1, folderCount: 0 }),
        listIgnoredEntries: async () => [],
        async filterTrackedFiles() {
          if (fails) throw new Error('The index is broken')
          return { snapshot: '1', paths: ['cart.ts'], total: 1, truncated: false }
        },
      },
    },
  })
  await expect.element(page.getByRole('alert')).toHaveTextContent('The index is broken')
  fails = false
  await page.getByRole('alert').getByRole('button').click()
  await expect.element(page.getByRole('treeitem', { name: 'cart.ts' })).toBeVisible()
})
