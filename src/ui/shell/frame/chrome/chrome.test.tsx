/*
 * Checks three timing-dependent parts of the window frame in a browser: the peek controller on
 * fake timers, the wait for leaving animations, and swipe navigation through real wheel events.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { listenForSwipes } from '#ui/shell/commands/swipe-navigation.ts'
import { createPeekController } from './peek-controller.ts'
import { waitForAnimations } from '#ui/shell/uncalled/wait-for-animations.ts'

// Only the first test fakes the clock; the others need real time for their animations and events.
afterEach(() => void vi.useRealTimers())

test('a peek outlasts its menu and a hold, ignores touches, and stays shut until the pointer has left', () => {
  vi.useFakeTimers()
  const panel = document.body
  let [isOpen, hasMenu] = [false, true]
  const peek = createPeekController({ setPeeking: (open) => (isOpen = open), layerOpen: () => hasMenu })
  // `advanceTimersByTime` returns `vi`, which is truthy, so the result is `isOpen` after that
  // time.
  const after = (ms: number) => vi.advanceTimersByTime(ms) && isOpen

  peek.enter(panel, 'touch', true)
  expect(isOpen).toBe(false)
  peek.enter(panel, 'mouse', true)
  peek.leave(panel, 'mouse')
  expect(after(200)).toBe(true)
  hasMenu = false
  // The open menu has kept the panel open for 200 ms after the pointer left. Once the menu is
  // gone, it is still open 79 ms later and shut at 80.
  expect([after(79), after(1)]).toEqual([true, false])

  peek.enter(panel, 'mouse', true)
  peek.suppressUntilLeave()
  peek.enter(panel, 'mouse', true)
  expect(isOpen).toBe(false)
  peek.leave(panel, 'mouse')
  peek.enter(panel, 'mouse', true)
  peek.hold()
  peek.leave(panel, 'mouse')
  expect(after(1000)).toBe(true)
  peek.release(false)
  expect(after(140)).toBe(false)
})

test.each([
  { animation: '30ms', limitMs: 1e6, left: 0 },
  { animation: '1s infinite', limitMs: 1e6, left: 1 },
  { animation: '1000s', limitMs: 10, left: 1 },
])('the wait for an animation of $animation ends', async ({ animation, limitMs, left }) => {
  // The attribute switches the animation on, so a case must not inherit it from the one before.
  document.documentElement.removeAttribute('data-leaving')
  const { container } = await render(
    <p className="leaves">
      <style>{`@keyframes out { to { opacity: 0 } } [data-leaving] .leaves { animation: out ${animation} }`}</style>
    </p>,
  )
  await waitForAnimations('data-leaving', '.leaves', limitMs)
  // The 30 ms animation is over and no longer listed. The endless one and the one cut off after 10
  // ms still run, which proves that the wait ended without them.
  expect(container.firstElementChild!.getAnimations()).toHaveLength(left)
})

test.each([
  { name: 'a long swipe navigates once', init: { deltaX: -60 }, expected: ['back'] },
  { name: 'a list that can still scroll keeps the swipe', init: { deltaX: 60 }, expected: [] },
  { name: 'so does a modifier', init: { deltaX: -60, shiftKey: true }, expected: [] },
  { name: 'scrolling down is no swipe', init: { deltaX: -60, deltaY: 90 }, expected: [] },
  { name: 'nor is a wheel that counts lines', init: { deltaX: -60, deltaMode: 1 }, expected: [] },
])('$name', async ({ init, expected }) => {
  const { container } = await render(
    <div style={{ width: 100, overflowX: 'auto' }}>
      <p style={{ width: 300 }}>Wide</p>
    </div>,
  )
  const directions: string[] = []
  const stop = listenForSwipes((direction) => directions.push(direction))
  // Twelve steps of -60 make one gesture. The third brings it to -180, past the 140 px threshold,
  // and the other nine must not navigate again. With 90 px down per step, the sideways distance
  // never reaches twice the vertical one.
  const events = Array.from({ length: 12 }, () => new WheelEvent('wheel', { bubbles: true, ...init }))
  for (const event of events) container.querySelector('p')!.dispatchEvent(event)
  // Listening turns the browser's own overscroll off, and stopping must restore it.
  const isTheBrowsers = () => getComputedStyle(document.body).overscrollBehaviorX === 'auto'
  expect([directions, isTheBrowsers()]).toEqual([expected, false])
  stop()
  expect(isTheBrowsers()).toBe(true)
})
