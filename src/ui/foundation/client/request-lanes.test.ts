/*
 * Checks how request lanes share out places, running the shared cases once against lanes of a
 * single window and once against lanes built on the lock manager. Further cases cover windows with
 * common locks, locks that fail, and sizes. `observeCalls` starts calls that stay open until a
 * test ends them by name, so a test decides which places are taken. Expectations come after a
 * `settle`, which `end` includes.
 */
import { expect, test } from 'vitest'
import {
  createLockedRequestLanes,
  createRequestLanes,
  laneSizes,
  type RequestLanes,
  type WindowLocks,
} from './request-lanes.ts'

/** Calls that run until they are told to end, with what is running and the order in which they began. */
function observeCalls(lanes: RequestLanes) {
  const ends = new Map<string, () => void>()
  const begun: string[] = []
  const settled: Record<string, unknown> = {}
  return {
    begun,
    settled,
    // Lists calls in the order in which they began. An aborted call that had already begun stays
    // listed until `end`.
    running: () => [...ends.keys()],
    call(name: string, lane: Parameters<RequestLanes['run']>[0], signal?: AbortSignal) {
      const task = () =>
        new Promise<string>((resolve) => {
          begun.push(name)
          ends.set(name, () => resolve(name))
        })
      // A rejection is kept under the call's name like an answer, so an expected abort does not
      // surface as an unhandled rejection.
      lanes.run(lane, task, signal).then(
        (answer) => (settled[name] = answer),
        (err: unknown) => (settled[name] = err),
      )
    },
    async end(name: string) {
      ends.get(name)!()
      ends.delete(name)
      await settle()
    },
  }
}
/** All that follows from promises alone has happened by the next turn. */
const settle = () => new Promise((resolve) => setTimeout(resolve))

// Node has the same lock manager as browsers.
const { locks } = navigator as unknown as { locks: WindowLocks }
/**
 * Gives each locked case a scope of its own, `test 1`, `test 2` and so on. Some tests leave calls
 * running, and their locks would otherwise take places from the next test.
 */
let lastScope = 0

for (const { kind, create } of [
  { kind: 'own', create: createRequestLanes },
  {
    kind: 'locked',
    create: (sizes: Parameters<typeof createRequestLanes>[0]) =>
      createLockedRequestLanes(locks, sizes, `test ${++lastScope}`),
  },
]) {
  test(`${kind} lanes: slow calls leave room for others, which overtake them`, async () => {
    const calls = observeCalls(create({ background: 1, upstream: 2, upstreamSlow: 1 }))
    for (const name of ['slow 1', 'slow 2']) calls.call(name, 'upstream-slow')
    calls.call('quick', 'upstream')
    calls.call('now', 'interactive')
    calls.call('background', 'background')
    await settle()
    expect(calls.running().toSorted()).toEqual(['background', 'now', 'quick', 'slow 1'])
    await calls.end('quick')
    // The end of `quick` frees an upstream place, but `slow 1` still holds the only one for slow
    // calls.
    expect(calls.running()).not.toContain('slow 2')
    await calls.end('slow 1')
    expect(calls.running()).toContain('slow 2')
    expect(calls.settled).toEqual({ quick: 'quick', 'slow 1': 'slow 1' })
  })

  test(`${kind} lanes: an abort removes who waits, and no one else`, async () => {
    const calls = observeCalls(create({ background: 1, upstream: 1, upstreamSlow: 1 }))
    const [started, waiting] = [new AbortController(), new AbortController()]
    calls.call('first', 'background', started.signal)
    await settle()
    calls.call('second', 'background', waiting.signal)
    calls.call('third', 'background')
    await settle()
    // `first` already runs, so its abort neither settles it nor frees its place: the lanes leave a
    // running task to itself. `second` still waits and is rejected with the signal's reason.
    started.abort()
    waiting.abort('not wanted')
    await settle()
    expect(calls.settled).toEqual({ second: 'not wanted' })
    await calls.end('first')
    expect(calls.begun).toEqual(['first', 'third'])
    // A signal that has fired before the call is refused even in the interactive lane, and the
    // task does not begin.
    calls.call('late', 'interactive', waiting.signal)
    await settle()
    expect(calls.settled).toEqual({ first: 'first', second: 'not wanted', late: 'not wanted' })
  })

  test(`${kind} lanes: a failed task passes its failure on and leaves its place`, async () => {
    const lanes = create({ background: 1, upstream: 4, upstreamSlow: 8 })
    // Throws at once instead of returning a rejected promise, and `run` must still answer with a
    // rejection. With one background place, `free again` could not run if the failure had kept it.
    const fail = () => {
      throw new Error('refused')
    }
    await expect(lanes.run('background', fail)).rejects.toThrow('refused')
    expect(await lanes.run('background', async () => 'free again')).toBe('free again')
    await expect(lanes.run('bulk' as 'background', fail)).rejects.toThrow('request lanes: unknown lane bulk')
  })
}

test('two windows of one back end share their places, and windows of another one do not', async () => {
  const sizes = { background: 2, upstream: 1, upstreamSlow: 1 }
  const [one, two, other] = ['same', 'same', 'other'].map((scope) =>
    observeCalls(createLockedRequestLanes(locks, sizes, `windows ${scope}`)),
  )
  for (const calls of [one!, two!, other!]) for (const name of ['a', 'b']) calls.call(name, 'background')
  await settle()
  // The first window asked first and took both background places of the shared scope, so the
  // second has none. The third window's scope has two places of its own.
  expect([one!.running(), two!.running(), other!.running()]).toEqual([['a', 'b'], [], ['a', 'b']])
  await one!.end('a')
  expect(two!.running()).toHaveLength(1)
})

test('a window whose locks fail goes on alone, with the same limits', async () => {
  let requests = 0
  const broken: WindowLocks = {
    request() {
      requests++
      throw new Error('no locks here')
    },
  }
  const calls = observeCalls(createLockedRequestLanes(broken, { background: 1, upstream: 1, upstreamSlow: 1 }, 'x'))
  calls.call('first', 'background')
  await settle()
  calls.call('second', 'background')
  await settle()
  // The count stays at 1 because the second call no longer tries the locks. It waits all the same,
  // since the single background place is taken.
  expect([calls.running(), requests]).toEqual([['first'], 1])
})

test.each([0, -1, 1.5, Number.NaN])('a lane for %s calls is refused', (background) => {
  expect(() => createRequestLanes({ background, upstream: 1, upstreamSlow: 1 })).toThrow(RangeError)
})

test('pages read further lists, and ask other servers, while one list hangs', async () => {
  const calls = observeCalls(createRequestLanes(laneSizes))
  for (const name of ['hangs', 'pull requests', 'repositories']) calls.call(name, 'upstream-slow')
  calls.call('comments', 'upstream')
  await settle()
  // With the sizes that pages really use, two of the three slow lists run at once and the third
  // waits, while `comments` still finds an upstream place.
  expect(calls.running()).toEqual(['hangs', 'pull requests', 'comments'])
  await calls.end('pull requests')
  expect(calls.running()).toContain('repositories')
})
