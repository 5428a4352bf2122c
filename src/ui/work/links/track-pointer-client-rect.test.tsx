/*
 * Checks in a real browser that a wrapped link reports the line under the pointer as its box, and
 * its whole box again after tracking stops.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { trackPointerClientRect } from './track-pointer-client-rect.ts'

test('a link over two lines stands where the pointer is', async () => {
  await render(
    <p style={{ width: 90, font: '16px/20px monospace' }}>
      <a href="#there">a link that wraps</a>
    </p>,
  )
  const link = page.getByRole('link').element() as HTMLElement
  const [first, second] = [...link.getClientRects()] as [DOMRect, DOMRect]
  const stop = trackPointerClientRect(link)
  const hover = ({ x, y, width, height }: DOMRect) =>
    userEvent.hover(document.documentElement, { position: { x: x + width / 2, y: y + height / 2 } })
  // The second line comes first because tracking starts at the first, which would match without
  // any pointer movement.
  for (const line of [second, first]) {
    await hover(line)
    expect(link.getBoundingClientRect()).toEqual(line)
  }
  stop()
  expect(link.getBoundingClientRect().height).toBeGreaterThan(first.height)
})
