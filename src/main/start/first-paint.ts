import type { Shell } from '#platform/shell.ts'

/** A page that is out of sight, or broken, never paints. */
const paintMs = 4_000

/** Tells when the person sees the first page, so that work which can wait does. */
export function watchFirstPaint(shell: Pick<Shell, 'onWindowCreated'>): { done: Promise<void>; giveUp: () => void } {
  const { promise: done, resolve } = Promise.withResolvers<void>()
  const stop = shell.onWindowCreated(({ page }) => {
    page.on('painted', resolve)
    setTimeout(resolve, paintMs).unref()
  })
  return { done: done.then(stop), giveUp: resolve }
}
