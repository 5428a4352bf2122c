import type { FileDiffMetadata } from '@pierre/diffs'
import { useWorkerPool } from '@pierre/diffs/react'
import type { WorkerPoolManager } from '@pierre/diffs/worker'
import { useEffect, useLayoutEffect, useReducer, useState } from 'react'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { isPlaceholderDiff } from '../patch/file-diffs.ts'
import type { ViewerItem } from '../viewer-item.ts'
import { holdBackItems } from './held-items.ts'

/** Whoever waits longer rather reads without colours. */
const longestWaitMs = 150

/** Long diffs whose colours are there, or aren't waited for any more. */
const prepared = new WeakSet<FileDiffMetadata>()
const preparations = new WeakMap<FileDiffMetadata, Promise<void>>()

async function prepare(pool: WorkerPoolManager, diff: FileDiffMetadata): Promise<void> {
  // The view asks for them again when it draws the file, and tells what fails.
  await waitWithTimeout(
    pool.primeDiffHighlightCache(diff).catch(() => {}),
    longestWaitMs,
  )
  prepared.add(diff)
}

/** A worker finds the colours of long diffs. Until then each keeps the form that it was drawn in. */
export function useColouredItems(items: readonly ViewerItem[]): readonly ViewerItem[] {
  const pool = useWorkerPool()
  const [drawn] = useState(() => createPageValue(items))
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)

  const isReady = (item: ViewerItem): boolean =>
    !pool?.isInitialized() ||
    item.type === 'file' ||
    item.collapsed === true ||
    prepared.has(item.fileDiff) ||
    isPlaceholderDiff(item.fileDiff) ||
    pool.shouldHighlightOnMainThread(item.fileDiff)
  // What is typed must reach the screen at once.
  const holds = !items.some(({ edit }) => edit)
  const shown = holds ? holdBackItems(drawn.read(), items, isReady).items : items
  useLayoutEffect(() => drawn.set(shown))

  useEffect(() => {
    for (const item of items) {
      if (!pool || isReady(item) || item.type === 'file') continue
      const { fileDiff } = item
      void preparations.getOrInsertComputed(fileDiff, () => prepare(pool, fileDiff)).then(drawAgain)
    }
    // oxlint-disable-next-line react/exhaustive-deps -- what is ready follows from the items
  }, [pool, items])
  return shown
}
