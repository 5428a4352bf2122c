/*
 * Checks the press recogniser and the Ctrl mapping without a browser or real time. Each table row
 * drives one press that starts at (100, 100), fires its timer by hand through `wait`, and compares
 * the full list of callbacks, so an extra or missing call fails too.
 */
import { expect, test } from 'vitest'
import { createKeyCapGesture, type KeyCapGesture } from './key-cap-gesture.ts'
import { withControl } from './terminal-keys.ts'

function press(mode: 'repeat' | 'hold', follow: (gesture: KeyCapGesture, wait: () => void) => void): string[] {
  const heard: string[] = []
  // One slot is enough, because the gesture never has two timers running at once.
  let timer: (() => void) | undefined
  const gesture = createKeyCapGesture({
    start: { x: 100, y: 100 },
    mode,
    actions: {
      primary: (isFirst) => heard.push(isFirst ? 'key' : 'again'),
      armed: (isArmed) => heard.push(isArmed ? 'armed' : 'disarmed'),
      alternate: () => heard.push('other'),
    },
    setTimer(run) {
      timer = run
      // After a cancel, `wait` finds nothing to run.
      return () => (timer = undefined)
    },
  })
  follow(gesture, () => timer?.())
  return heard
}

test.each<[name: string, mode: 'repeat' | 'hold', follow: Parameters<typeof press>[1], expected: string[]]>([
  ['a tap presses the key', 'hold', (gesture) => gesture.release(), ['key']],
  [
    'a held arrow repeats',
    'repeat',
    (gesture, wait) => {
      wait()
      wait()
      gesture.release()
    },
    ['key', 'again'],
  ],
  [
    'a held key means the other one',
    'hold',
    (gesture, wait) => {
      wait()
      gesture.release()
    },
    ['armed', 'disarmed', 'other'],
  ],
  [
    'a swipe up means the other one at once',
    'repeat',
    (gesture) => {
      // 25 px up and 4 across: past the 18 px of a swipe, so it arms without a wait.
      gesture.move(104, 75)
      gesture.release()
    },
    ['armed', 'disarmed', 'other'],
  ],
  [
    'a swipe that comes back is a tap',
    'hold',
    (gesture) => {
      gesture.move(100, 80)
      // Only 5 px up is left, below the 18 that keep a swipe armed.
      gesture.move(100, 95)
      gesture.release()
    },
    ['armed', 'disarmed', 'key'],
  ],
  [
    'a finger that slides away presses nothing',
    'hold',
    (gesture) => {
      // 40 px sideways exceeds the 28 px limit, so the release stays silent.
      gesture.move(140, 100)
      gesture.release()
    },
    [],
  ],
  [
    'a held key is called off by sliding away',
    'hold',
    (gesture, wait) => {
      wait()
      gesture.move(140, 100)
      gesture.release()
    },
    ['armed', 'disarmed'],
  ],
])('%s', (_name, mode, follow, expected) => {
  expect(press(mode, follow)).toEqual(expected)
})

test('Ctrl turns letters into control characters, and leaves everything else alone', () => {
  // `c` and `C` both give 3, since 0x43 & 0x1f is 3.
  expect(['c', 'C', '[', ' ', '?', '1', 'ab', '\x1b[A'].map(withControl)).toEqual([
    '\x03',
    '\x03',
    '\x1b',
    '\0',
    '\x7f',
    '1',
    'ab',
    '\x1b[A',
  ])
})
