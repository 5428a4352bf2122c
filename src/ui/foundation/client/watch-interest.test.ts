/*
 * Runs the registry on fake timers against a stub that logs each declared list, with a visibility
 * flag that the test flips. `next` empties the log, moves the clock and answers what was declared
 * meanwhile.
 */
import { expect, test, vi } from 'vitest'
import { presenceLeaseMs, type DeclaredInterest } from '#common/git/interest.ts'
import { createEventHub } from './event-hub.ts'
import { createInterestRegistry } from './watch-interest.ts'

test('the back end is told what is on screen: once for each change, before the lease ends, and after a reconnect', () => {
  vi.useFakeTimers()
  const { events, emit } = createEventHub()
  const declared: string[] = []
  const declareInterest = async ({ worktreePaths }: DeclaredInterest) => void declared.push(worktreePaths.join())
  let isVisible = true
  const visibility = { isVisible: () => isVisible, onVisible: () => () => {} }
  const registry = createInterestRegistry({ git: { declareInterest } as never, events }, visibility)
  const next = (ms = 0) => {
    declared.length = 0
    vi.advanceTimersByTime(ms)
    return declared.slice()
  }

  const [releaseA] = [registry.acquire('/a'), registry.acquire('/b')]
  expect(next()).toEqual(['/a,/b'])
  // One view takes the place of another.
  const releaseAgain = registry.acquire('/a')
  releaseA()
  expect(next()).toEqual([])
  // Renewal comes every third of a lease, so one whole lease must show more than one declaration.
  expect(next(presenceLeaseMs).length).toBeGreaterThan(1)
  declared.length = 0
  emit('reconnect')
  expect(declared).toEqual(['/a,/b'])
  isVisible = false
  expect(next(presenceLeaseMs)).toEqual([])
  // This drops the last hold on `/a`. A change is declared even while the page is hidden; only
  // renewals stop.
  releaseAgain()
  expect(next()).toEqual(['/b'])
  vi.useRealTimers()
})
