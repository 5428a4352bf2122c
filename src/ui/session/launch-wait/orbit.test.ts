/*
 * Checks the keyframes that make the dots loop and pass behind the centre. The first test runs the
 * real motion, while the second feeds hand-made depths to the layer split, where the expected
 * offsets can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { layerKeyframes, wholeTurns, type OrbitPoint } from './orbit.ts'
import { getThinkingMotion } from './thinking-motion.ts'

test('the motion ends where it begins, and each dot is in one layer at a time', () => {
  const { back, front } = getThinkingMotion()
  for (const [body, frames] of front.entries()) {
    expect(frames.at(-1)).toEqual({ ...frames[0], offset: 1 })
    const isShown = frames.map(({ opacity }, index) => [Number(opacity) > 0, Number(back[body]![index]!.opacity) > 0])
    expect(isShown.filter(([inFront, behind]) => inFront === behind)).toEqual([])
  }
})

test('a dot changes its layer exactly at the crossing, which never leaves its step', () => {
  const at = (z: number): OrbitPoint => ({ x: 0, y: 0, z, scale: 1, opacity: 1 })
  const offsets = (points: OrbitPoint[]) =>
    layerKeyframes(points, 'front').map(({ offset, opacity }) => [offset, +opacity!])
  // Depth 1 to -1 crosses zero halfway through the first of two steps, at 0.5 / 2 = 0.25, where an
  // opaque and a transparent frame meet.
  expect(offsets([at(1), at(-1), at(-1)])).toEqual([
    [0, 1],
    [0.25, 1],
    [0.25, 0],
    [0.5, 0],
    [1, 0],
  ])
  // A start at depth 0 crosses at once, so the offset is raised to 0.001 to stay behind the frame
  // at 0.
  expect(offsets([at(0), at(-1)]).map(([offset]) => offset)).toEqual([0, 0.001, 0.001, 1])
  expect([wholeTurns(0), wholeTurns(9 * Math.PI) * 4.5]).toEqual([1, 5])
})
