/*
 * Checks how zoom, desktop darkness and window state reach the pages, using test windows that
 * record what is sent to them. Each test drives the events by hand and then compares whole lists,
 * so a surplus message fails it as much as a missing one.
 */
import { expect, test, vi } from 'vitest'
import { systemDarkTracker } from './system-dark.ts'
import { createTestWindow } from './testing/test-window.ts'
import { attachWindowEvents } from './window-events.ts'
import { zoomController } from './zoom.ts'

// The two page zooms, 1.21 and 1.25, leave a single stored 1.25. The launcher was never attached
// and still gets that factor, but as a chromeless window it is sent no message.
test('all windows follow the zoom of one, in steps, and only a change is stored', async () => {
  const [one, launcher] = [createTestWindow(), createTestWindow()]
  const persist = vi.fn<(factor: number) => void>()
  const zoom = zoomController({
    windows: () => [one, launcher],
    persist,
    isChromeless: (each) => each === launcher,
    onApplied() {},
  })
  zoom.attachWindow(one, { reapplyOnResize: true })
  zoom.seed(2.6)
  zoom.stepIn()
  zoom.stepIn()
  one.page.events.emit('zoomChanged', 1.21)
  one.page.events.emit('zoomChanged', 1.25)
  expect([persist.mock.calls.flat(), launcher.page.zoom, launcher.page.sent]).toEqual([[3, 3, 1.25], 1.25, []])

  // Emptied so that only the resizes count: three in a row end in one message.
  one.page.sent.length = 0
  for (let times = 0; times < 3; times++) one.events.emit('resize')
  await new Promise(setImmediate)
  expect([one.page.sent, one.page.zoom]).toEqual([[['zoom:authoritative', 1.25]], 1.25])
})

// The theme starts as not dark while the remembered value is true. `later` collects both the theme
// listener and the timer, and running both may still report a change once at most.
test.each([
  ['the desktop agrees', true, []],
  ['its time is over', false, [false]],
])('on Linux the remembered darkness holds until %s', (_name, isDarkLater, changes) => {
  const window = createTestWindow()
  const [written, heard]: boolean[][] = [[], []]
  const later: (() => void)[] = []
  let isDark = false
  const tracker = systemDarkTracker({
    theme: {
      dark: () => isDark,
      onUpdated(listener) {
        later.push(listener)
        return () => {}
      },
    },
    windows: () => [window],
    remembered: { read: () => true, write: (value) => void written!.push(value) },
    setTimer: (run) => void later.push(run),
    platform: 'linux',
  })
  tracker.attach(window)
  tracker.subscribe((value) => heard!.push(value))
  expect(tracker.windowArguments()).toEqual(['--orvane-system-dark=1'])
  isDark = isDarkLater
  for (const run of later) run()
  expect([written, heard, window.page.sent.map(([, value]) => value)]).toEqual([changes, changes, changes])
})

// Swiping up sends nothing and left means back.
test('a page hears of swipes, and that its window is maximised still after full screen', () => {
  const window = createTestWindow({ maximized: true })
  attachWindowEvents(window, { onFocus() {} })
  for (const direction of ['up', 'left'] as const) window.events.emit('swipe', direction)
  window.events.emit('leaveFull')
  expect(window.page.sent).toEqual([
    ['window:swipe', 'back'],
    ['window:fullscreen', false],
    ['window:maximized', true],
  ])
})
