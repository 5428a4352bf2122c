import { setImmediate as nextTurn } from 'node:timers/promises'

const sliceMs = 5

/** Walks a long list without holding up the event loop. */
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
