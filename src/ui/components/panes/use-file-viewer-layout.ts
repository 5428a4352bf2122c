/*
 * Joins what a file viewer needs to lay itself out: whether it is maximized, whether its tree
 * shows and how wide, and a content width stored per scope. The caller owns the wish for a tree;
 * the measured body decides whether it fits.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { useRef, useState, useSyncExternalStore } from 'react'
import { treeVisibility, treeWidthStore } from './file-tree-state.ts'
import { useMeasuredFlag } from './use-measured-flag.ts'
import { usePersistedWidth } from './use-persisted-width.ts'

const leastBodyWithTreePx = 640
const leastContentWidthPx = 800

/** Give the viewer's body `measureBody` as its `ref`; `bodyRef` then holds it. */
export function useFileViewerLayout(treeWanted: boolean, setTreeWanted: (wanted: boolean) => void, scopeKey: string) {
  const [maximized, setMaximized] = useState(false)
  const [measure, tooNarrowForTree] = useMeasuredFlag(leastBodyWithTreePx)
  const bodyRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  // The wish outlives a narrow body: at 639 px the tree hides, and at 640 it is back without a
  // press.
  const treeShown = treeWanted && !tooNarrowForTree

  // A viewer without its tree isn't drawn again while another one's is dragged.
  const [firstWidthPct] = useState(treeWidthStore.get)
  // React skips the redraw when the snapshot stays equal, so a hidden tree answers with the width
  // from the first render.
  const treeWidthPct = useSyncExternalStore(treeWidthStore.subscribe, () =>
    treeShown ? treeWidthStore.get() : firstWidthPct,
  )
  const width = usePersistedWidth(`content-width.${scopeKey}`, leastContentWidthPx)

  return {
    maximized,
    setMaximized,
    tooNarrowForTree,
    treeShown,
    treeWidthPct,
    toggleTree: () => {
      setTreeWanted(!treeWanted)
      treeVisibility.set(!treeWanted)
    },
    measureBody: useComposedRefs<HTMLDivElement>(bodyRef, measure),
    bodyRef,
    contentRef,
    widthPx: width.px,
    previewWidth: width.preview,
    commitWidth: width.commit,
    resetWidth: width.reset,
  }
}
