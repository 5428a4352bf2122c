import type { Shell } from '#platform/shell.ts'

/** What a page draws of its first answers makes it ask for a few small things more. */
const restMs = 1_000
/** A page that is out of sight, or broken, never comes to rest. */
const patienceMs = 10_000

/** Tells when the first page shows what it was opened for, so that work which can wait does. */
export function watchFirstPage(shell: Pick<Shell, 'onWindowCreated'>): { shown: Promise<void>; giveUp: () => void } {
  const { promise: shown, resolve } = Promise.withResolvers<void>()
  const stop = shell.onWindowCreated(({ page }) => {
    page.on('rested', () => setTimeout(resolve, restMs).unref())
    setTimeout(resolve, patienceMs).unref()
  })
  return { shown: shown.then(stop), giveUp: resolve }
}
