/*
 * Checks the element helpers on real nodes: a box with one line in it is built once, then
 * measured, searched for its scroll container and clicked.
 */
import { expect, test } from 'vitest'
import { clampDomOffset, createElementWith, listen, readDatasetNumber, roundTo } from './dom-elements.ts'
import { scrollContainerOf } from './scrolling.ts'

test('elements are made with their properties, and places in them stay inside', () => {
  const line = createElementWith('span', { dataset: { line: '12abc' }, textContent: 'four', style: { width: '3px' } })
  const box = createElementWith(
    'div',
    { dataset: ['open', 'wide'], style: 'overflow-y: auto', children: [line] },
    document.body,
  )
  expect(box.outerHTML).toBe(
    '<div data-open="" data-wide="" style="overflow-y: auto;"><span data-line="12abc" style="width: 3px;">four</span></div>',
  )
  // `parseInt` stops at the first letter and reads 12 from "12abc". The box has no `data-line`,
  // and its `data-open` is empty, so neither gives a number.
  expect([readDatasetNumber(line), readDatasetNumber(box), readDatasetNumber(box, 'open')]).toEqual([
    12,
    undefined,
    undefined,
  ])
  // The ends are the text's 4 characters, the box's 1 child, and 0 for a comment, which is neither
  // text nor element.
  expect([
    clampDomOffset(line.firstChild!, 9),
    clampDomOffset(box, 9),
    clampDomOffset(document.createComment('x'), 1),
  ]).toEqual([4, 1, 0])
  expect([scrollContainerOf(line), scrollContainerOf(box)]).toEqual([box, document])
  let clicks = 0
  const stop = listen(box, 'click', () => (clicks += 1))
  // The click bubbles up to the listener on the box; the second one comes after its removal and
  // isn't counted.
  line.click()
  stop()
  line.click()
  expect(clicks).toBe(1)
  expect([roundTo(0.12345), roundTo(0.12345, 10)]).toEqual([0.123, 0.1])
})
