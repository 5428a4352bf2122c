import type { WorkerPoolManager } from '@pierre/diffs/worker'

const defaultRowLimit = 60_000

const holds = new Set<{ cacheKey: string }>()

/** Keeps a render in the cache for as long as a view shows it. Answers the function that lets it go. */
export function holdRender(cacheKey: string): () => void {
  const hold = { cacheKey }
  holds.add(hold)
  return () => void holds.delete(hold)
}

type CachingPool = Pick<WorkerPoolManager, 'inspectCaches' | 'evictDiffFromCache' | 'evictFileFromCache'>

/** The pool limits only how many renders it keeps, however long they are. Diffs go first, and the oldest of them first. */
export function trimRenderCaches(pool: CachingPool, rowLimit = defaultRowLimit): void {
  const { diffCache, fileCache } = pool.inspectCaches()
  const diffs: { key: string; rows: number; evict: () => void }[] = []
  const files: typeof diffs = []
  diffCache.forEach(({ result: { code } }, key) => {
    const rows = code.additionLines.length + code.deletionLines.length
    diffs.push({ key, rows, evict: () => void pool.evictDiffFromCache(key) })
  })
  fileCache.forEach(({ result: { code } }, key) => {
    files.push({ key, rows: code.length, evict: () => void pool.evictFileFromCache(key) })
  })

  const held = new Set(Array.from(holds, ({ cacheKey }) => cacheKey))
  let total = [...diffs, ...files].reduce((sum, { rows }) => sum + rows, 0)
  for (const { key, rows, evict } of [...diffs.slice(0, -1), ...files.slice(0, -1)]) {
    if (total <= rowLimit) return
    if (held.has(key)) continue
    evict()
    total -= rows
  }
}
