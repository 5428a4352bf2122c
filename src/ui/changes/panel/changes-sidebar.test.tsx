import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { StatusAnswer } from '#common/git/status.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { ScopeFiles } from '../data/scope-files.ts'
import { createWorktreeEdits } from '../edits/use-edit-controller.ts'
import { PanelBody } from './changes-sidebar.tsx'
import { openCommitForm } from './commit/commit-drafts.ts'
import { createPanelState } from './panel-state.ts'

const worktree = {
  resourceId: 'shop-login',
  worktreeId: 'login',
  repoId: 'shop',
  repoName: 'shop',
  path: '/shop-login',
  branch: 'login',
}

const nothingChanged: ScopeFiles = {
  section: 'working',
  source: null,
  summary: { files: [], untrackedFolders: [] },
  keys: [],
  isPending: false,
  error: null,
  retry: () => {},
}

test('nothing is committed beside a file with an unsaved edit', async () => {
  const status = { staged: [], unstaged: [], untracked: [], untrackedFolders: [], conflicted: [], branch: 'login' }
  const edits = createWorktreeEdits(fakeClient({}), worktree.path)
  edits.resume('cart.ts', { path: 'cart.ts', text: 'half an edit', baseHash: '' })
  openCommitForm(worktree.resourceId)
  const state = createPanelState({ kind: 'working' })
  const Panel = () => (
    <PanelBody
      taskId={null}
      worktree={worktree}
      worktrees={[worktree]}
      mode="changes"
      onModeChange={() => {}}
      state={state}
      dispatch={() => {}}
      files={nothingChanged}
      selection={{ selection: [], anchor: null }}
      select={() => {}}
      edits={undefined}
      onOpenComment={() => {}}
      closeView={undefined}
      list={{ current: null }}
      onOpen={() => {}}
    />
  )
  await openTestWindow({
    pages: { dashboard: Panel },
    client: {
      git: {
        status: async () => status as unknown as StatusAnswer,
        declareInterest: async () => {},
        mergeBase: async () => ({ sha: null, reason: 'none' }),
        log: async () => [],
        getLastCommit: async () => null,
      },
    },
  })
  const block = page.getByText('Save or discard your edit first')
  await expect.element(block).toBeVisible()
  edits.dropPaths(['cart.ts'])
  await expect.element(block).not.toBeInTheDocument()
})
