import { setImmediate as nextTurn } from 'node:timers/promises'

const sliceMs = 5

/** Yields the items of a long list, and lets the event loop run in between. */
export async function* inSlices<T>(items: Iterable<T>): AsyncGenerator<T> {
  let sliceEnd = performance.now() + sliceMs
  for (const item of items) {
    if (performance.now() >= sliceEnd) {
      await nextTurn()
      sliceEnd = performance.now() + sliceMs
    }
    yield item
  }
}
