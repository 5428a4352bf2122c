/*
 * Runs the diagnostics modules together in a browser page. Rejections and component errors pass
 * through the real recording code and end in `records`, by way of a stub that stands where the
 * back end would. The array is shared by the tests and emptied in place before each one, since the
 * stub keeps pushing to the same array. The other tests call their module directly and compare
 * what it answers.
 */
import { CancelledError, QueryObserver, type QueryCacheNotifyEvent } from '@tanstack/react-query'
import { Component, useLayoutEffect, useState, type ReactNode } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '../cache/query-client.ts'
import { captureComponentError } from './component-errors.ts'
import { attachCause, describeCauseChain } from './error-chain.ts'
import { installWindowErrorLogging, sendErrorRecordsTo, type RendererErrorRecord } from './error-records.ts'
import { formatOrbiterLaunchFailure } from './orbiter-report.ts'
import { logQueryCacheEvent, type QueryLog } from './query-log.ts'
import { resourceSummarySince } from './timings.ts'
import { installUpdateLoopSampling } from './update-loops.ts'

const records: RendererErrorRecord[] = []
const recordRendererError = async (record: RendererErrorRecord) => void records.push(record)
sendErrorRecordsTo({ app: { recordRendererError } } as never)

/** The runner would take errors that nobody catches for its own. */
const keepFromRunner = (event: Event) => {
  event.preventDefault()
  event.stopImmediatePropagation()
}
// The logging has to listen before `keepFromRunner` does: `stopImmediatePropagation` silences
// listeners that were added later, and nothing would be recorded.
installWindowErrorLogging()
beforeEach(() => {
  records.length = 0
  for (const name of ['error', 'unhandledrejection']) addEventListener(name, keepFromRunner)
})
afterEach(() => {
  for (const name of ['error', 'unhandledrejection']) removeEventListener(name, keepFromRunner)
})

test('the stacks of an error and its causes stand below each other, once each', () => {
  const error = new Error('top', { cause: new Error('below', { cause: { code: 5 } }) })
  expect(describeCauseChain(error)).toMatch(/^Error: top[^]*\nCaused by: Error: below[^]*\nCaused by: {"code":5}$/)
  const loop = new Error('loop')
  loop.cause = loop
  // The walk stops when it meets the same error again, so there is no "Caused by" line at all.
  expect(describeCauseChain(loop)).toBe(loop.stack)
  expect(describeCauseChain('text')).toBeUndefined()
  let long = new Error('0')
  for (let depth = 1; depth < 50; depth++) long = new Error(String(depth), { cause: long })
  // Fifty errors are nested, the walk yields eight, and the first of these is the error itself:
  // seven causes are left.
  expect(describeCauseChain(long)!.match(/Caused by/g)).toHaveLength(7)
  const cause = new Error('new')
  const top = new Error('top')
  attachCause(top, cause)
  // Without the check for a cause that is there already, the second call would hang `cause` below
  // itself and make a loop.
  attachCause(top, cause)
  expect([top.cause, cause.cause]).toEqual([cause, undefined])
})

test.each([
  { reason: 'a plain text', expected: { level: 'error', message: 'a plain text' } },
  { reason: new DOMException('stopped', 'AbortError'), expected: { level: 'warn', message: 'stopped' } },
  { reason: new CancelledError(), expected: { level: 'warn', message: 'CancelledError' } },
])('a rejection that nobody handles is recorded: $expected.message', async ({ reason, expected }) => {
  // oxlint-disable-next-line prefer-promise-reject-errors -- that is the point
  void Promise.reject(reason)
  // The browser reports an unhandled rejection only after the running task, so the record has to
  // be waited for. `toMatchObject` with a list of one also proves that nothing else was recorded.
  await vi.waitFor(() => expect(records).toMatchObject([{ ...expected, source: 'unhandledrejection' }]))
})

class Boundary extends Component<{ children: ReactNode }> {
  override state = { failed: false }
  /**
   * Rendering nothing after the failure keeps the broken child from being rendered, and from
   * throwing, again.
   */
  static getDerivedStateFromError = () => ({ failed: true })
  /**
   * React passes the error and an object with `componentStack`, which is just what the function
   * takes. It uses no `this`, so it can be assigned as it is.
   */
  override componentDidCatch = captureComponentError
  override render = () => (this.state.failed ? null : this.props.children)
}

/**
 * The effect has no dependency list, so it runs after each commit and sets state again, until
 * React throws. Its function has a name because the expected stack is searched for `countForever`.
 */
function EndlessUpdates() {
  const [count, setCount] = useState(0)
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the fault that is looked for
  useLayoutEffect(function countForever() {
    // oxlint-disable-next-line react/set-state-in-effect -- the same
    setCount((before) => before + 1)
  })
  return count
}

function Broken(): ReactNode {
  throw new TypeError('no such thing')
}

test.each([
  {
    name: 'where it happened',
    child: <Broken />,
    stack: /TypeError: no such thing[^]*Caused by: [^\n]*TypeError: no such thing\n +at Broken/,
  },
  {
    name: 'what led to an update loop',
    child: <EndlessUpdates />,
    stack: /Caused by: UpdateLoopSample: \d+ updates dispatched from this call site\n[^]*countForever/,
  },
])('an error from a component tells $name', async ({ child, stack }) => {
  // Sampling must be in place before the first render. The second call finds it installed and
  // answers true without wrapping the dispatcher again.
  expect([installUpdateLoopSampling(), installUpdateLoopSampling()]).toEqual([true, true])
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await render(<Boundary>{child}</Boundary>)
  expect(records[0]).toMatchObject({ level: 'error', source: 'caught', stack: expect.stringMatching(stack) })
})

test('the log of reads tells a write by hand from a fetch', async () => {
  const entries: string[] = []
  const names = ['fetchStarted', 'fetchSettled', 'fetchAbandoned', 'cacheWritten', 'invalidated'] as const
  // Each method pushes its own name and ignores its arguments, so `entries` holds the bare order
  // of events.
  const log = Object.fromEntries(names.map((name) => [name, () => entries.push(name)])) as unknown as QueryLog
  const queryClient = createPageQueryClient()
  queryClient.getQueryCache().subscribe((event: QueryCacheNotifyEvent) => logQueryCacheEvent(log, event))
  const leave = new QueryObserver(queryClient, { queryKey: ['a'], queryFn: () => 1 }).subscribe(() => {})
  await vi.waitFor(() => expect(entries).toEqual(['fetchStarted', 'fetchSettled']))
  queryClient.setQueryData(['a'], 2)
  // With no observer left, the invalidation below only marks the query. Otherwise it would fetch
  // again, and `fetchStarted` would stand among the entries.
  leave()
  await queryClient.invalidateQueries({ queryKey: ['a'] })
  // Removal is told as an abandoned fetch, although none is under way here.
  queryClient.removeQueries({ queryKey: ['a'] })
  expect(entries.slice(2)).toEqual(['cacheWritten', 'invalidated', 'fetchAbandoned'])
})

test('the summary of resources has those that were asked for since a time', async () => {
  const start = performance.now()
  await (await fetch('/?secret')).text()
  await vi.waitFor(() => expect(resourceSummarySince(start).resourceCount).toBe(1))
  const { initiatorCounts, lastResponseEndMs, slowestResources } = resourceSummarySince(start)
  // Of a page's start the scripts are of interest.
  expect([initiatorCounts, slowestResources]).toEqual([{ fetch: 1 }, []])
  // No script was loaded, so the latest end falls back to `start` itself.
  expect(lastResponseEndMs).toBe(Math.round(start))
})

test('the report of a failed launch has a line for each thing that is known', () => {
  const known = { stage: 'connect', code: 'timeout', platform: 'linux', arch: 'x64', appVersion: '1.2.3' }
  // Step, cause, self-check and log are left out when unknown; the runtime alone keeps its line
  // and says so.
  expect(formatOrbiterLaunchFailure(known).split('\n')).toEqual([
    'Orvane orbiter launch failure',
    'Stage: connect',
    'Code: timeout',
    'Platform: linux x64',
    'App version: 1.2.3',
    'Runtime: unknown',
  ])
  const more = { ...known, step: 'dial', reason: 'no answer', runtimeDigest: 'abc', stderrTail: 'one\ntwo' }
  expect(formatOrbiterLaunchFailure(more)).toMatch(
    /Step: dial\nSelf-check: no answer\n[^]*Runtime: abc\n\nOrbiter log \(last lines\):\none\ntwo$/,
  )
})
