/*
 * Runs the tree in a browser page, as focus, scrolling and row heights need real layout. `List`
 * plays the host: it holds the selection, answers a request for a hidden folder's files a moment
 * later, and opens a dialog from a row's action. The tests act by keys, clicks or the handle, and
 * then poll, because rows are drawn and focused some renders after the key.
 */
import { useReducer, useState, type RefObject } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import {
  listSelectionReducer,
  type ListSelection,
  type ListSelectionAction,
} from '#ui/foundation/helpers/list-selection.ts'
import '#ui/shell/theme/base.css'
import type { FolderFacts } from '../model/build-tree.ts'
import { ChangedFilesTree, type ChangedFilesTreeHandle } from './changed-files-tree.tsx'
import { useFolderExpansion } from './folder-expansion.ts'
import type { TreeFile } from './tree-file.ts'

interface ListProps {
  paths: readonly string[]
  /** A folder whose files are known once somebody has asked for them. */
  hidden?: { path: string; files: readonly string[] }
  onOpen?: (key: FileKey) => void
  handle: RefObject<ChangedFilesTreeHandle | null>
}

const toFile = (path: string): TreeFile => ({ key: { path, section: 'working' }, status: 'modified' })
const reduce = (state: ListSelection<FileKey>, action: ListSelectionAction<FileKey>) =>
  listSelectionReducer(state, action)

function List({ paths, hidden, onOpen = () => {}, handle }: ListProps) {
  const [{ selection }, select] = useReducer(reduce, { selection: [], anchor: null })
  const [isListed, setListed] = useState(false)
  const [isAsked, setAsked] = useState(false)
  const expansion = useFolderExpansion(`test:${paths.length}`, true)
  // Once the files are listed they join `paths` and the fact goes, so the folder then comes from
  // its files alone.
  const folders: FolderFacts[] =
    hidden && !isListed ? [{ path: hidden.path, onDemand: { state: 'unloaded', joins: false } }] : []
  return (
    <TooltipProvider>
      <div style={{ display: 'flex', height: 300, width: 360 }}>
        <ChangedFilesTree
          ref={handle}
          label="Files"
          layout="tree"
          files={[...paths, ...(isListed ? (hidden?.files ?? []) : [])].map(toFile)}
          folders={folders}
          expansion={expansion}
          selection={selection}
          select={select}
          onOpen={onOpen}
          onShowFolder={() => setTimeout(() => setListed(true))}
          parts={{
            renderKey: () => '',
            // The button can be reached by Tab just in the row that is the tab stop, and its click
            // opens the dialog that takes the focus away.
            actions: ({ path }, isTabStop) => (
              <button tabIndex={isTabStop ? 0 : -1} onClick={() => setAsked(true)}>
                Stage {path}
              </button>
            ),
          }}
        />
      </div>
      <Dialog open={isAsked} onOpenChange={setAsked}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Sure?</DialogTitle>
        </DialogContent>
      </Dialog>
      <output>{selection.map(({ path }) => path).join(' ')}</output>
    </TooltipProvider>
  )
}

const row = (name: string) => page.getByRole('treeitem', { name })
/**
 * Gives nothing for an element without the path attribute, such as the action button, so a match
 * means that a row itself has the focus.
 */
const focused = () => document.activeElement?.getAttribute('data-item-path')
const selected = page.getByRole('status')

test('keys lead through thousands of files, and the focus outlasts scrolling', async () => {
  const paths = ['src/a.ts', 'src/b.ts', ...Array.from({ length: 3000 }, (_, index) => `z${index}.ts`)]
  const onOpen = vi.fn<(key: FileKey) => void>()
  const handle = { current: null }
  await render(<List paths={paths} onOpen={onOpen} handle={handle} />)
  await row('a.ts').click()
  // ArrowDown selects `b.ts` alone, and Shift with ArrowUp extends the selection back to `a.ts`.
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowUp}{/Shift}')
  await expect.element(selected).toHaveTextContent('src/a.ts src/b.ts')
  // The first ArrowLeft goes from the file to its folder, the second closes that folder, and so
  // the row of `a.ts` goes.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  expect(focused()).toBe('src/')
  await expect.element(row('a.ts')).not.toBeInTheDocument()
  await userEvent.keyboard('{ArrowRight}{End}')
  await expect.poll(focused).toBe('z2999.ts')
  await userEvent.keyboard('{Enter}')
  expect(onOpen).toHaveBeenLastCalledWith({ path: 'z2999.ts', section: 'working' })

  // Scrolling to the top takes the last row far out of the drawn range. It has to stay in the page
  // all the same, or the focus would fall to the body and Home would reach nobody.
  document.querySelector('[data-changed-files]')!.scrollTop = 0
  await expect.element(row('b.ts')).toBeInTheDocument()
  expect(focused()).toBe('z2999.ts')
  await userEvent.keyboard('{Home}')
  await expect.poll(focused).toBe('src/')
})

test('Tab leads from a file to its actions, and what they ask leads back to it', async () => {
  await render(<List paths={['a.ts', 'b.ts']} handle={{ current: null }} />)
  await row('a.ts').click()
  await userEvent.keyboard('{ArrowDown}')
  const action = page.getByRole('button', { name: 'Stage b.ts' })
  await expect.element(action).toBeInTheDocument()
  await userEvent.keyboard('{Tab}')
  await expect.element(action).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // The action button had the focus before the dialog, yet the row is expected to have it
  // afterwards.
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe('b.ts')
})

test('when the file that has the focus goes, the keys go on at its neighbour', async () => {
  const handle = { current: null }
  const { rerender } = await render(<List paths={['a.ts', 'b.ts', 'c.ts']} handle={handle} />)
  await row('a.ts').click()
  await userEvent.keyboard('{ArrowDown}')
  await expect.poll(focused).toBe('b.ts')
  // `b.ts` had index 1, and `c.ts` has that index once it is gone, so the focus goes there.
  await rerender(<List paths={['a.ts', 'c.ts']} handle={handle} />)
  await expect.poll(focused).toBe('c.ts')
})

test('a file in a folder that is not listed yet is revealed once it is there', async () => {
  const handle: RefObject<ChangedFilesTreeHandle | null> = { current: null }
  const hidden = { path: 'new/', files: ['new/deep/x.ts', 'new/y.ts'] }
  await render(<List paths={['a.ts']} hidden={hidden} handle={handle} />)
  await expect.element(row('a.ts')).toBeInTheDocument()
  // No node and no folder listed on demand covers `gone/`, so the answer comes at once.
  expect(handle.current!.revealPath('gone/x.ts')).toBe(false)
  // The answer is true while the file is still unknown: the request waits for `new/` to be listed,
  // then opens `new/deep/` and focuses the file.
  expect(handle.current!.revealPath('new/deep/x.ts', { focus: true })).toBe(true)
  await expect.poll(focused).toBe('new/deep/x.ts')
})

test('rows stay below each other when the window becomes as narrow as a phone', async () => {
  await page.viewport(900, 600)
  await render(<List paths={['a.ts', 'b.ts']} handle={{ current: null }} />)
  const edges = () => ['a.ts', 'b.ts'].map((name) => row(name).element().getBoundingClientRect())
  await expect.element(row('b.ts')).toBeInTheDocument()
  const { height } = edges()[0]!
  await page.viewport(400, 600)
  await expect.poll(() => edges()[0]!.height).toBeGreaterThan(height)
  // Rows are placed by offsets. If these were still counted with the lower height, the taller rows
  // would overlap and the gap would be negative.
  await expect.poll(() => edges()[1]!.top - edges()[0]!.bottom).toBe(0)
})
