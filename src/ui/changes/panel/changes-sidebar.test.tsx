/*
 * Draws the panel in a real browser window with a fake back end and the commit form already open.
 * One test follows how an unsaved edit blocks the commit and how dropping it lifts the block. The
 * other measures that a changed file and the commit button both fit into a low panel.
 */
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
  // A test that needs a changed file spreads this and replaces summary and keys together, as they
  // describe the same files.
  retry: () => {},
}

const status = { staged: [], unstaged: [], untracked: [], untrackedFolders: [], conflicted: [], branch: 'login' }

/** As high as beside a file that is open below it. */
async function openCommitPanel(files = nothingChanged, answer: object = status) {
  // Opened before anything is drawn, so the panel has the form in its first render. The draft is
  // found by the resource id, which has to be that of the worktree passed below.
  openCommitForm(worktree.resourceId)
  const state = createPanelState({ kind: 'working' })
  const Panel = () => (
    <div style={{ height: 248 }}>
      <PanelBody
        taskId={null}
        worktree={worktree}
        worktrees={[worktree]}
        mode="changes"
        onModeChange={() => {}}
        state={state}
        dispatch={() => {}}
        files={files}
        selection={{ selection: [], anchor: null }}
        select={() => {}}
        edits={undefined}
        onOpenComment={() => {}}
        closeView={undefined}
        list={{ current: null }}
        nextStep={null}
        onOpen={() => {}}
      />
    </div>
  )
  await openTestWindow({
    pages: { dashboard: Panel },
    client: {
      git: {
        // The status is cast because the tests give only the fields that the panel needs here.
        status: async () => answer as StatusAnswer,
        declareInterest: async () => {},
        mergeBase: async () => ({ sha: null, reason: 'none' }),
        log: async () => [],
        getLastCommit: async () => null,
      },
    },
  })
}

test('nothing is committed beside a file with an unsaved edit', async () => {
  const edits = createWorktreeEdits(fakeClient({}), worktree.path)
  // The panel gets no edit controller, so it can learn of this edit only through the edits kept
  // for the worktree's path. Both sides must therefore use the same path.
  edits.resume('cart.ts', { path: 'cart.ts', text: 'half an edit', baseHash: '' })
  await openCommitPanel()
  const block = page.getByText('Save or discard your edit first')
  await expect.element(block).toBeVisible()
  // Nothing is mounted again here, so the message goes only if the panel listens for changes of
  // the kept edits.
  edits.dropPaths(['cart.ts'])
  await expect.element(block).not.toBeInTheDocument()
})

test('a file can be staged and committed without scrolling', async () => {
  const file = { path: 'cart.ts', status: 'modified' as const, hunks: [], additions: 1, deletions: 0 }
  // The file is given twice, as the list takes its files from the diff summary and the commit form
  // gets the git status. They have to agree.
  await openCommitPanel(
    {
      ...nothingChanged,
      summary: { files: [file], untrackedFolders: [] },
      keys: [{ path: file.path, section: 'working' }],
    },
    { ...status, unstaged: [{ path: file.path, status: file.status }] },
  )
  // At least nine tenths of the row and of the button must be visible in the 248 pixels, without
  // any scrolling beforehand.
  await expect.element(page.getByRole('treeitem', { name: /^cart\.ts/ })).toBeInViewport({ ratio: 0.9 })
  await expect.element(page.getByRole('button', { name: 'Commit', exact: true })).toBeInViewport({ ratio: 0.9 })
})
