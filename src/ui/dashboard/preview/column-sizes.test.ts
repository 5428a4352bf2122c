/*
 * Checks the arithmetic of widths that columns share, and that a movement of the wheel keeps its
 * target until a pause.
 */
import { expect, test } from 'vitest'
import { sharedWidth, steppedWidth } from './column-sizes.ts'
import { createWheelClassifier } from './use-preview-strip-wheel.ts'

// In the second case 1 × 400 is less than 500, so the width is (500 + 400) / 2 = 450. In the
// first, 2 × 500 reaches beyond 300 and the width stays.
test.each([
  ['keeps its left edge', { index: 2, anchorLeft: 300 }, 500, 500],
  ['shares the way to the pointer where nothing is left to scroll', { index: 1, anchorLeft: 500 }, 400, 450],
  ['is never too narrow to read', { index: 0, anchorLeft: 0 }, 10, 320],
  ['is never wider than the strip', { index: 0, anchorLeft: 0 }, 5000, 1200],
])('with Shift, a column %s', (_, edge, width, expected) => {
  expect(sharedWidth(width, { ...edge, viewPx: 1200 })).toBe(expected)
})

test('a step with Shift shows one column more or less', () => {
  expect(steppedWidth(600, true, 1200, 4)).toBe(1200)
  expect(steppedWidth(600, false, 1200, 4)).toBe(400)
  // Four columns would be 300 wide each, less than 320, so three remain the most.
  expect(steppedWidth(400, false, 1200, 4)).toBe(400)
  expect(steppedWidth(1200, true, 1200, 4)).toBe(1200)
})

test('one movement of the wheel stays with what it began on', () => {
  const isStrips = createWheelClassifier()
  const move = { x: 10, y: 0, overTerminal: false, scrollsInside: false }
  expect(isStrips({ ...move, x: 0, y: 10, atMs: 0 })).toBe(false)
  expect(isStrips({ ...move, atMs: 1000 })).toBe(true)
  // Only 100 ms after the last event, this one still belongs to the strip; after a pause of 900 ms
  // the next is judged afresh.
  expect(isStrips({ ...move, scrollsInside: true, atMs: 1100 })).toBe(true)
  expect(isStrips({ ...move, scrollsInside: true, atMs: 2000 })).toBe(false)
  expect(isStrips({ ...move, atMs: 2100 })).toBe(false)
  expect(isStrips({ ...move, scrollsInside: true, overTerminal: true, atMs: 3000 })).toBe(true)
})
