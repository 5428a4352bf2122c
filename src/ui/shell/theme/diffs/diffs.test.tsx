/*
 * Runs the real diff renderer with its workers, through a pool taken from `DiffRenderProvider`.
 * One test follows a long file from worker to computed colour, the other fills the caches and
 * trims them step by step.
 */
import { parseDiffFromFile } from '@pierre/diffs'
import { File, useWorkerPool } from '@pierre/diffs/react'
import type { WorkerPoolManager } from '@pierre/diffs/worker'
import { useEffect, type ReactNode } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import { render } from 'vitest-browser-react'
import '../base.css'
import { DiffRenderProvider } from './diff-render-provider.tsx'
import { holdRender, trimRenderCaches } from './render-caches.ts'

/**
 * The key is part of the text, so two files with different keys differ in every row.
 */
const fileOf = (cacheKey: string, rows: number) => ({
  name: 'a.ts',
  cacheKey,
  contents: Array.from({ length: rows }, (_, row) => `const a${row} = '${cacheKey}'`).join('\n'),
})

/**
 * The pool can be had only from a hook inside the provider, so `Probe` hands it out through a
 * promise.
 */
async function openPool(children?: ReactNode) {
  const { promise, resolve } = Promise.withResolvers<WorkerPoolManager>()
  function Probe() {
    const pool = useWorkerPool()
    useEffect(() => resolve(pool!), [pool])
    return children
  }
  const { container } = await render(
    <DiffRenderProvider>
      <Probe />
    </DiffRenderProvider>,
  )
  return { pool: await promise, container }
}

test("a long file is highlighted in a worker, and follows the page's colours", async () => {
  // 2500 rows come to about 51,000 characters, just over the 50,000 that the main thread may take.
  const { pool, container } = await openPool(<File file={fileOf('long', 2500)} />)
  container.style.setProperty('--syntax-string', 'rgb(1, 2, 3)')
  await pool.initialize()
  const look = () => {
    const root = container.querySelector('diffs-container')?.shadowRoot
    const string = [...(root?.querySelectorAll('span') ?? [])].find(({ textContent }) => textContent === "'long'")
    // The pool's state tells why there are no colours.
    return { color: string && getComputedStyle(string).color, ...pool.getStats() }
  }
  // Colours arrive some time after the plain text, hence the polling.
  await expect.poll(look).toMatchObject({ color: 'rgb(1, 2, 3)' })
  expect(pool.shouldHighlightOnMainThread(fileOf('long', 2500))).toBe(false)
  expect(pool.isWorkingPool()).toBe(true)
})

test('old diffs go before files, and what is newest or in use stays', async () => {
  const { pool } = await openPool()
  await pool.initialize()
  for (const key of ['held', 'old', 'new']) {
    await pool.primeDiffHighlightCache({ ...parseDiffFromFile(fileOf('before', 5), fileOf(key, 5)), cacheKey: key })
  }
  for (const key of ['first', 'last']) await pool.primeFileHighlightCache(fileOf(key, 10))
  onTestFinished(holdRender('held'))
  // Trims for real, so each call starts from what the last one left and the limits must fall.
  const keptAt = (rowLimit: number) => {
    trimRenderCaches(pool, rowLimit)
    const { diffCache, fileCache } = pool.inspectCaches()
    return [...diffCache.toJSON(), ...fileCache.toJSON()].map(({ key }) => key)
  }
  // Three diffs of 5 old and 5 new rows and two files of 10 rows make 50, which just fits. At 49
  // `old` goes, as `held` is older but in use.
  expect(keptAt(50)).toEqual(['held', 'old', 'new', 'first', 'last'])
  expect(keptAt(49)).toEqual(['held', 'new', 'first', 'last'])
  expect(keptAt(1)).toEqual(['held', 'new', 'last'])
})
