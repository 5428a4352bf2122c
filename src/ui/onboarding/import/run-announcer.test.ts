/*
 * Tests the announcer against a clock that moves when `pass` is called. The helper keeps one
 * waiting callback and collects what was said, so the tests can check both the texts and their
 * timing without real delays.
 */
import { expect, test } from 'vitest'
import { createRunAnnouncer, type HeardRun } from './run-announcer.ts'

/** A clock that the test moves. */
function openAnnouncer() {
  const said: string[] = []
  let now = 0
  let waiting: { at: number; run: () => void } | undefined
  const announcer = createRunAnnouncer(({ text }) => said.push(text), {
    now: () => now,
    after(ms, run) {
      // Each timer has its own object, so cancelling an old one can't remove a newer one.
      const own = (waiting = { at: now + ms, run })
      return () => {
        if (waiting === own) waiting = undefined
      }
    },
  })
  function pass(ms: number) {
    now += ms
    if (!waiting || waiting.at > now) return
    const { run } = waiting
    // Emptied before the call, so that a timer set by the callback isn't wiped.
    waiting = undefined
    run()
  }
  const hear = (text: string | null, more: Partial<HeardRun> = {}) =>
    announcer.hear({ text, runId: text && 'a', hasEnded: false, ...more })
  return { said, pass, hear }
}

test('progress is read aloud now and then, always the newest, and the end at once', () => {
  const { said, pass, hear } = openAnnouncer()
  hear('1 of 9')
  hear('1 of 9')
  expect(said).toEqual([])
  hear('2 of 9')
  hear('3 of 9')
  // '2 of 9' was said at 0, so '3 of 9' waits until 5000. At 1000 '4 of 9' takes its place and
  // waits the remaining 4000.
  pass(1000)
  hear('4 of 9')
  expect(said).toEqual(['2 of 9'])
  pass(10_000)
  expect(said).toEqual(['2 of 9', '4 of 9'])
  hear('5 of 9')
  hear('done', { hasEnded: true })
  pass(10_000)
  expect(said).toEqual(['2 of 9', '4 of 9', 'done'])
  hear('1 of 2', { runId: 'b' })
  expect(said.at(-1)).toBe('1 of 2')
})

test('a run that begins on an open page is read aloud from its first state on', () => {
  const { said, hear } = openAnnouncer()
  hear(null)
  hear('0 of 9')
  expect(said).toEqual(['0 of 9'])
})
