/*
 * Renders the output box thirty times with growing text and checks that the last line arrives.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test } from 'vitest'
import { OutputBox } from './output-box.tsx'

test('what a program prints is followed to its end, however often it grows', () => {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const lines: string[] = []
  // `flushSync` commits each pass before the next, so the thirty texts can't be merged into a
  // single render.
  for (let count = 0; count < 30; count++) {
    lines.push(`added ${count} packages`)
    flushSync(() => root.render(<OutputBox text={lines.join('\n')} />))
  }
  expect(host.textContent).toContain('added 29 packages')
  flushSync(() => root.unmount())
})
