/*
 * Checks scroll offsets in a real layout: each scroller is a flex box of 100 pixels whose children
 * have fixed sizes, so the expected numbers follow from those sizes. `scrollerOf` builds the box
 * and removes it when its test ends. The last test needs no page and compares plain values.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { rememberRowOrder, sortByRememberedOrder } from '../uncalled/row-order.ts'
import { scrollAnchorRestoreTarget } from './scroll-anchor.ts'
import { keepInView, scrollNearest } from './scrolling.ts'
import { isClippedInStrip, stripRevealOffset } from './strip-reveal.ts'

/** A scroller of 100 pixels with children of these sizes. */
function scrollerOf(axis: 'x' | 'y', ...sizes: number[]) {
  const scroller = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => scroller.remove())
  const direction = axis === 'x' ? 'row' : 'column'
  scroller.style.cssText = `display:flex;flex-direction:${direction};width:100px;height:100px;overflow:auto;overflow-anchor:none;scrollbar-width:none`
  scroller.innerHTML = sizes.map((size) => `<div style="flex:0 0 ${size}px"></div>`).join('')
  return { scroller, child: (index: number) => scroller.children[index] as HTMLElement }
}

test('an element stays in view while its neighbours grow, until a key is pressed', async () => {
  // Only `setTimeout` is faked, so the time limit in `keepInView` can't end the hold during the
  // test, while animation frames still come.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { scroller, child } = scrollerOf('y', 200, 20, 500)
  const growTo = async (size: number) => {
    child(0).style.flexBasis = `${size}px`
    // Resize observers report after layout, later in a frame than its animation callbacks, so only
    // the second frame is sure to show the corrected offset.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    return scroller.scrollTop
  }
  keepInView(child(1), scroller, 'y')
  expect([scroller.scrollTop, await growTo(300)]).toEqual([120, 220])
  document.body.dispatchEvent(new KeyboardEvent('keydown'))
  expect(await growTo(400)).toBe(220)
})

// The tall element spans 200 to 500. From 450 its end is the nearer edge, 500 - 100 = 400; from
// 250 it fills the view, so nothing moves.
test.each([
  { size: 20, from: 0, to: 120 },
  { size: 20, from: 300, to: 200 },
  { size: 300, from: 450, to: 400 },
  { size: 300, from: 250, to: 250 },
])('an element of $size pixels is reached from $from at $to', ({ size, from, to }) => {
  const { scroller, child } = scrollerOf('y', 200, size, 500)
  scroller.scrollTop = from
  scrollNearest(child(1))
  expect(scroller.scrollTop).toBe(to)
})

test('a strip scrolls as little as it must, a preview grid by pages', () => {
  const { scroller, child } = scrollerOf('x', 50, 60, 30, 300)
  expect([0, 2].map((index) => stripRevealOffset(scroller, child(index)))).toEqual([undefined, 40])
  scroller.dataset.previewGrid = ''
  expect(stripRevealOffset(scroller, child(2))).toBe(100)
  // The third child spans 110 to 140 and is cut off at 100; the last is wider than the strip and
  // can never be whole.
  expect([0, 2, 3].map((index) => isClippedInStrip(scroller, child(index)))).toEqual([false, true, false])
})

test('rows keep their first order, and a list whose anchor is gone goes to its end', () => {
  const [a, b, c] = [{ key: 'a' }, { key: 'b' }, { key: 'c' }]
  const order = rememberRowOrder(new Map(), [b, a])
  expect(rememberRowOrder(order, [a])).toBe(order)
  expect(sortByRememberedOrder([c, a, b], order)).toEqual([b, a, c])
  expect(scrollAnchorRestoreTarget({ rowId: 'gone', viewOffset: 3 }, [{ id: 'a' }])).toBe('end')
})
