import type { Page } from 'playwright-core'

const quietMs = 2000

/**
 * Waits until a page is quiet. For a minute after the start, it reads the state of all tasks, and what that costs has
 * its own benchmark.
 */
export async function untilQuiet(page: Page): Promise<void> {
  let last = performance.now()
  const note = () => void (last = performance.now())
  page.on('request', note)
  while (performance.now() - last < quietMs) await new Promise((resolve) => setTimeout(resolve, quietMs / 10))
  page.off('request', note)
}
