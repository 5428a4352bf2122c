/*
 * Checks that slow drawing makes the preview store skip intermediate texts, but neither the last
 * one nor the clearing.
 */
import { expect, test } from 'vitest'
import type { StreamingPreview } from '#ui/session/transcript/stream/entries.ts'
import { createPreviewStore } from './streaming-preview.ts'

test.each([
  { pace: 'as the page has time for it', next: () => new Promise((resolve) => setTimeout(resolve)) },
  { pace: 'faster than the page comes to anything else', next: () => Promise.resolve() },
])(
  'a reply that takes long to draw, and grows $pace, is drawn less often but never lacks its end',
  async ({ next }) => {
    const store = createPreviewStore()
    let draws = 0
    store.subscribe(() => {
      draws++
      // Blocks for 60 ms, above the 50 ms that `createPacedValue` takes as quick, so a pause
      // follows each draw.
      for (const end = performance.now() + 60; performance.now() < end;);
    })
    const written = (words: number): StreamingPreview => ({
      id: 'reply',
      content: [{ type: 'text', text: 'word '.repeat(words) }],
    })
    for (let words = 1; words <= 30; words++) {
      store.set(written(words))
      await next()
    }
    expect(draws).toBeLessThan(20)
    await expect.poll(() => store.get('reply')).toEqual(written(30))
    store.set(written(31))
    // Null has no id, so it differs from `reply` and is shown at once, even while 31 words are
    // held back.
    store.set(null)
    expect(store.get('reply')).toBeNull()
  },
)
