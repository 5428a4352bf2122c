import { expect, test } from 'vitest'
import type { StreamingPreview } from '#ui/session/transcript/stream/entries.ts'
import { createPreviewStore } from './streaming-preview.ts'

test('a reply that takes long to draw is drawn less often than it grows, but never lacks its end', async () => {
  const store = createPreviewStore()
  let draws = 0
  store.subscribe(() => {
    draws++
    for (const end = performance.now() + 60; performance.now() < end;);
  })
  const written = (words: number): StreamingPreview => ({
    id: 'reply',
    content: [{ type: 'text', text: 'word '.repeat(words) }],
  })
  for (let words = 1; words <= 30; words++) {
    store.set(written(words))
    await new Promise((resolve) => setTimeout(resolve))
  }
  expect(draws).toBeLessThan(20)
  await expect.poll(() => store.get('reply')).toEqual(written(30))
  store.set(written(31))
  store.set(null)
  expect(store.get('reply')).toBeNull()
})
