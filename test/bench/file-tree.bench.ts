/*
 * Times opening and closing a folder in a tree page, against a bare list on the same page module.
 * Each measurement opens a page of its own, so neither side inherits the state of the other. The
 * two take turns for three rounds, and their medians are compared.
 */
import type { treePage } from '../kit/tree-page/page.tsx'
import { openTerminalPages } from '../kit/terminal-pages.ts'
import type { Bench } from './bench.ts'
import { median } from './watched-browser.ts'

const rounds = 3
const toggles = 20

/** However many files have changed, a folder opens and closes at once. */
const bench: Bench = async () => {
  // Frames come as fast as they are drawn, not as the screen shows them.
  await using pages = await openTerminalPages('tree-page', ['--disable-frame-rate-limit', '--disable-gpu-vsync'])
  const measure = async (bare?: number) => {
    // Without `bare` the spread adds nothing, so the page gets no such option at all.
    await using shown = await pages.open([], { width: 400, height: 800, ...(bare && { bare }) })
    await shown.page.getByText('folder-0', { exact: true }).waitFor()
    const run = (count: number) =>
      shown.page.evaluate((given) => {
        const { treePage: calls } = window as unknown as { treePage: typeof treePage }
        return calls.toggleFolder(given)
      }, count)
    // The first 20 toggles only warm up the new page; the result of the second 20 counts.
    await run(toggles)
    return await run(toggles)
  }
  const results = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    results.ours.push(await measure())
    results.bare.push(await measure(1))
  }
  return [
    {
      what: 'toggling a folder among 100,000 files, against a bare virtual list that is given the same rows',
      ours: median(results.ours),
      yardstick: median(results.bare),
      unit: 'ms',
      wanted: { atMost: 3 },
    },
  ]
}

export default bench
