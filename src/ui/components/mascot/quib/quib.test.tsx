/*
 * Tests the mascot in a real browser, and the geometry and the fling solver as plain functions.
 * The mascot is poked with made-up pointer events; what follows over many frames is polled, and
 * what must be true at once is expected directly. A timeline made from the same root reads the
 * moon's phase from its running animations.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Mascot } from '../mascot.tsx'
import { solveFling, type Scene } from './fling.ts'
import { arcLengthPath, curlTail, outlineStrokes, sampleSpline } from './geometry.ts'
import { createMoonTimeline } from './moon-timeline.ts'

/**
 * The events bubble, because React listens at the root of its tree and not on the element itself.
 */
const poke = (element: Element) => {
  for (const type of ['pointerdown', 'pointerup']) {
    element.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, button: 0 }))
  }
}

test('a planet that is poked four times loses its moon, and has it on its ring again', async () => {
  const { container } = await render(<Mascot mood="idle" size={216} />)
  const root = container.querySelector('.orv')!
  const timeline = createMoonTimeline(root)
  for (let pokes = 0; pokes < 4; pokes++) poke(container.querySelector('.orv-hit')!)
  await expect.poll(() => root.querySelector('.quib-moon') && root.classList.contains('orv-tossing')).toBe(true)
  // The stage goes last, some seconds after the pokes, and a slow machine takes longer.
  await expect.poll(() => root.querySelector('.quib-stage'), { timeout: 60_000 }).toBeNull()
  // Needs no poll: the class is gone by the time the stage is.
  expect(root.classList.contains('orv-tossing')).toBe(false)
  expect(timeline.phase()).toBeGreaterThan(0)

  // `seek` goes forwards only: from a phase of 2 it would add about 5.28 to come round to 1. The
  // moon runs on before the next line reads it, so a difference below 0.05 is allowed.
  timeline.seek(1)
  expect(timeline.phase()).toBeCloseTo(1, 1)
})

test('the moon of a sleeper slows down where it is, and whoever wakes it scatters its Zs', async () => {
  const { container, rerender } = await render(<Mascot mood="idle" size={64} />)
  const root = container.querySelector('.orv')!
  const rate = () => root.querySelector('.orv-moon-x')!.getAnimations()[0]!.playbackRate
  await expect.poll(rate).toBe(1)
  await rerender(<Mascot mood="asleep" size={64} />)
  await expect.poll(rate).toBeLessThan(1)
  await expect.poll(rate).toBe(0.5)

  // The rush is short, and a look now and then would miss it on a busy machine.
  let highest = 0
  const watch = () => {
    highest = Math.max(highest, rate())
    if (highest <= 2) requestAnimationFrame(watch)
  }
  poke(container.querySelector('.orv-hit')!)
  watch()
  const letter = container.querySelector<SVGElement>('.orv-zz')!
  // Hidden by an inline style during the poke itself. Later an empty string shows that the inline
  // style is gone again.
  expect(letter.style.opacity).toBe('0')
  await expect.poll(() => highest).toBeGreaterThan(2)
  await expect.poll(() => letter.style.opacity).toBe('')
  await expect.poll(rate).toBe(0.5)
})

test('a still mascot has nothing that moves, and nobody to catch its moon', async () => {
  const { container } = await render(<Mascot mood="idle" size={216} reducedMotion />)
  const root = container.querySelector('.orv')!
  expect(root.getAnimations({ subtree: true })).toEqual([])
  for (let pokes = 0; pokes < 4; pokes++) poke(container.querySelector('.orv-hit')!)
  expect(root.querySelector('.quib-stage')).toBeNull()
  expect(createMoonTimeline(root).phase()).toBeUndefined()
})

test('lines are smooth, as long as they are, and keep together where they change their depth', () => {
  // The last two points are the same, so one piece of the line has no length.
  const [a, b, c] = [
    { x: 0, y: 0 },
    { x: 30, y: 0 },
    { x: 30, y: 0 },
  ]
  const { pts, idx } = sampleSpline([a, b, c])
  expect([idx.length, pts[0], pts.at(-1)]).toEqual([3, a, c])
  const path = arcLengthPath([a, b])
  // Lengths below 0 and beyond the total go straight on past the ends.
  expect([path.tot, path.at(-5), path.at(12), path.at(33)]).toEqual([
    30,
    { x: -5, y: 0 },
    { x: 12, y: 0 },
    { x: 33, y: 0 },
  ])
  expect(curlTail([a, b], 0.4, () => 1, 1)).toHaveLength(2)

  expect(outlineStrokes([{ ...a, d: 0 }])).toBeUndefined()
  // The depth changes at 20. Both outlines must hold the points at 10 and 20, so that they overlap
  // there and leave no gap.
  const [behind, , before] = outlineStrokes([0, 10, 20, 30].map((x) => ({ x, y: 0, d: x < 20 ? 0 : 2 })))!
  expect([behind!.match(/A/g), before!.match(/A/g)]).toEqual([['A'], ['A']])
  expect([behind, before].every((outline) => outline!.includes('20 2.5') && outline!.includes('10 2.5'))).toBe(true)
})

test('a catch that no whirl leads to is still made', () => {
  const at = { x: 0, y: 0 }
  const scene: Scene = {
    moon: () => ({ ...at, orbit: { x: 40, y: 1 } }),
    T: -100,
    catchPoint: at,
    releasePoint: at,
    waypoint: at,
    home: at,
    room: { x: [0, 0], y: [0, 0] },
  }
  // The numbers fit a flight of 0.76 seconds from 0: 100 * 0.76 = 76 across, and -266 * 0.76 + 350
  // * 0.76² = 0 down.
  expect(solveFling(scene, { x: 76, y: 0 })).toMatchObject({ tr: 0.24, g: 700, V0: { x: 100, y: -266 } })
})
