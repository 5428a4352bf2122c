/*
 * Draws a very long file list in a real page and times how long it takes to fold or unfold one
 * folder. `treePage` on `window` is the way in; it calls the module's `toggle`, which the drawn
 * component sets anew after each render. `flushSync` makes React finish that render before the
 * timing goes on. The bare list goes through the same steps with both sets of rows worked out
 * beforehand, so its time leaves out the tree's own work.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { buildTree, flattenTree } from '#ui/changes/tree/model/build-tree.ts'
import { ChangedFilesTree } from '#ui/changes/tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import type { RowParts, TreeFile } from '#ui/changes/tree/view/tree-file.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { drawPage } from '../draw-page.tsx'

// A tree of 100,000 changed files, or with `?bare=1` only a virtual list of the rows that it would have.

const parameters = new URLSearchParams(location.search)
const folderCount = 100
const filesPerFolder = 1000
const toggledFolder = 'folder-50/'

/**
 * Index 50,123 gives `folder-50/file-123.ts`.
 */
const paths = Array.from(
  { length: folderCount * filesPerFolder },
  (_, index) => `folder-${Math.floor(index / filesPerFolder)}/file-${index % filesPerFolder}.ts`,
)

/**
 * Does nothing until a component has been laid out, so rounds before that measure no work.
 */
let toggle = () => {}
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

export const treePage = {
  /** Milliseconds of one toggle, up to the frame after it. */
  async toggleFolder(rounds: number): Promise<number> {
    const times: number[] = []
    for (let round = 0; round < rounds; round++) {
      // Starting on a frame gives rounds the same footing: otherwise the wait for the next frame
      // would vary with the moment of the call.
      await nextFrame()
      const start = performance.now()
      flushSync(toggle)
      await nextFrame()
      times.push(performance.now() - start)
    }
    // The upper median: five rounds take the third shortest time, and so do four. `rounds` must be
    // at least 1.
    return times.sort((one, other) => one - other)[Math.floor(rounds / 2)]!
  },
}
Object.assign(window, { treePage })

const files: TreeFile[] = paths.map((path) => ({
  key: { path, section: 'working' },
  status: 'modified',
  additions: 1,
  deletions: 1,
}))
const parts: RowParts = { renderKey: () => '' }

function Tree() {
  const expansion = useFolderExpansion('bench', true)
  const isOpen = expansion.choices.get(toggledFolder) ?? true
  // There is no dependency list, so `isOpen` is that of the latest render and rounds alternate
  // between closing and opening. `void` matters: React would take the assigned function for a
  // cleanup and call it.
  useLayoutEffect(() => void (toggle = () => expansion.setExpanded([toggledFolder], !isOpen)))
  return (
    <div style={{ display: 'flex', height: '100vh' }}>
      <ChangedFilesTree
        label="Files"
        layout="tree"
        files={files}
        expansion={expansion}
        selection={[]}
        select={() => {}}
        onOpen={() => {}}
        onShowFolder={() => {}}
        parts={parts}
      />
    </div>
  )
}

const rowsWhen = (isOpen: boolean) =>
  flattenTree(buildTree(paths).roots, ({ id }) => isOpen || id !== toggledFolder).map(({ node }) => node.name)

function BareList() {
  const [lists] = useState(() => [rowsWhen(false), rowsWhen(true)])
  const [shown, setShown] = useState(1)
  useLayoutEffect(() => void (toggle = () => setShown(1 - shown)))
  const scroller = useRef<HTMLDivElement>(null)
  const rows = lists[shown]!
  // oxlint-disable-next-line react/incompatible-library -- no compiler is at work here
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    // Rows aren't measured, so this has to match the height drawn below.
    estimateSize: () => 28,
    overscan: 10,
  })
  return (
    <div ref={scroller} style={{ height: '100vh', overflow: 'auto' }}>
      <div style={{ position: 'relative', height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => (
          <div key={index} style={{ position: 'absolute', height: 28, transform: `translateY(${start}px)` }}>
            {rows[index]}
          </div>
        ))}
      </div>
    </div>
  )
}

const client = createHttpTransport({ token: parameters.get('token') ?? '' })
// The mere presence of `bare` counts, so `?bare=0` shows the bare list too.
drawPage(client, [], parameters.has('bare') ? <BareList /> : <Tree />)
