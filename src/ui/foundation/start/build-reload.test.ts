/*
 * Drives the reload guard with a fake clock and a made-up page, whose visibility, input and
 * storage the tests set by hand. A test reports a build, moves the time on and counts the reloads.
 * Timers and the guard's `now` share the fake clock, so waits are exact to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBuildReloadGuard } from './build-reload.ts'

beforeEach(() => {
  // Starts well above zero, so that a last input 60 seconds ago is still a positive time, 940,000.
  vi.useFakeTimers({ now: 1_000_000 })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * By default somebody is at the page but last typed 60 seconds ago. That is past the guard's 3
 * seconds of quiet, so a reload starts at once. The input time is fixed here, and the person grows
 * idle as the clock moves on.
 */
function createPage({ pageBuild = 'old' as string | null, attended = true, inputMsAgo = 60_000 } = {}) {
  const stored = new Map<string, string>()
  const onVisible = new Set<() => void>()
  const lastInputAt = Date.now() - inputMsAgo
  const page = { visible: true, composing: false, needed: false, reloads: 0, reloadWorks: true }
  const show = () => {
    page.visible = true
    for (const listener of onVisible) listener()
  }
  const guard = createBuildReloadGuard({
    pageBuild,
    clock: {
      now: Date.now,
      setTimeout: (run, delayMs) => setTimeout(run, delayMs) as unknown as number,
      clearTimeout,
    },
    visibility: {
      // Read through `page` at each call, so a test changes the answer by setting a field.
      isVisible: () => page.visible,
      onVisible(listener) {
        onVisible.add(listener)
        return () => onVisible.delete(listener)
      },
    },
    isAttended: () => attended,
    isNeeded: () => page.needed,
    input: { isComposing: () => page.composing, lastInputAt: () => lastInputAt },
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
    async reload() {
      page.reloads++
      // With `reloadWorks` off, the guard takes the page as still there and plans another attempt.
      return page.reloadWorks
    },
  })
  // `Object.assign` returns `page` itself. A copy would cut the tests' writes off from the
  // callbacks above.
  return Object.assign(page, { stored, show, guard })
}

test.each([
  { name: 'another build', reports: [{ buildId: 'new' }], reloads: 1 },
  { name: 'the same build', reports: [{ buildId: 'old' }], reloads: 0 },
  { name: 'a server too old to say', reports: [{ legacy: true }], reloads: 1 },
  {
    name: 'the first build that a page without one hears of',
    pageBuild: null,
    reports: [{ buildId: 'a' }],
    reloads: 0,
  },
  { name: 'the second one', pageBuild: null, reports: [{ buildId: 'a' }, { buildId: 'b' }], reloads: 1 },
  { name: 'a server without a build', reports: [{ buildId: null }], reloads: 0 },
] as const)('$name: $reloads reloads', async ({ reports, reloads, ...options }) => {
  // A page without a build adopts the first one it hears of: `a` becomes its own, and only `b`
  // differs.
  const page = createPage(options)
  for (const report of reports) page.guard.serverBuild(report)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(page.reloads).toBe(reloads)
})

test('somebody who types, composes or sends is not interrupted, and a hidden page waits until it is seen', async () => {
  const typing = createPage({ inputMsAgo: 1000 })
  typing.guard.serverBuild({ buildId: 'new' })
  // The last input was 1000 ms ago, so the guard waits 2000 ms more, and 1900 falls just short of
  // that.
  await vi.advanceTimersByTimeAsync(1900)
  expect(typing.reloads).toBe(0)
  typing.composing = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(typing.reloads).toBe(0)
  typing.composing = false
  // While composing, the guard looks again every 3 seconds: at 2000, 5000, 8000 and 11,000 ms. The
  // next look, at 14,000, lies within this step.
  await vi.advanceTimersByTimeAsync(3000)
  expect(typing.reloads).toBe(1)

  // Nobody is at this page, which skips the wait for quiet, but a needed page still holds the
  // reload back.
  const sending = createPage({ attended: false })
  sending.needed = true
  sending.guard.serverBuild({ buildId: 'new' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sending.reloads).toBe(0)
  sending.needed = false
  await vi.advanceTimersByTimeAsync(3000)
  expect(sending.reloads).toBe(1)

  const hidden = createPage({ inputMsAgo: 0 })
  hidden.visible = false
  hidden.guard.serverBuild({ buildId: 'new' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(hidden.reloads).toBe(0)
  // A hidden page has no timer running, only a listener. Showing it reaches `reload` in the same
  // call, so nothing has to be awaited.
  hidden.show()
  expect(hidden.reloads).toBe(1)

  const empty = createPage({ attended: false, inputMsAgo: 0 })
  empty.guard.serverBuild({ buildId: 'new' })
  expect(empty.reloads).toBe(1)
})

test('the same build again, a lost connection or a disposal call the reload off', async () => {
  for (const callOff of [
    ({ guard }: ReturnType<typeof createPage>) => guard.serverBuild({ buildId: 'old' }),
    ({ guard }: ReturnType<typeof createPage>) => guard.connectionLost(),
    ({ guard }: ReturnType<typeof createPage>) => guard.dispose(),
  ]) {
    // Input just now makes the guard wait 3 seconds, which leaves a pending reload to call off.
    const page = createPage({ inputMsAgo: 0 })
    page.guard.serverBuild({ buildId: 'new' })
    callOff(page)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(page.reloads).toBe(0)
  }
})

test('a page is never loaded twice in a row for one build, but again after a reload that failed', async () => {
  const page = createPage()
  // A marker 5 seconds old lies within the guard's ten minutes, so it warns once and gives up this
  // target.
  page.stored.set('orvane.reloadedForBuild:new', String(Date.now() - 5000))
  page.guard.serverBuild({ buildId: 'new' })
  await vi.advanceTimersByTimeAsync(120_000)
  expect([page.reloads, vi.mocked(console.warn).mock.calls.length]).toEqual([0, 1])

  const stuck = createPage()
  stuck.reloadWorks = false
  stuck.guard.serverBuild({ buildId: 'new' })
  // Moves no time, but lets the promises after the failed reload settle. The marker is then gone
  // again, or it would block the retry 60 seconds later.
  await vi.advanceTimersByTimeAsync(0)
  expect([stuck.reloads, stuck.stored.size]).toEqual([1, 0])
  await vi.advanceTimersByTimeAsync(61_000)
  expect(stuck.reloads).toBe(2)
})
