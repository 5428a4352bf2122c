/*
 * Tests the queue with four places and a set of ids that stands for the agents at work. A refused
 * `start` hands itself over as `onTurn`, so being called means asking again from the beginning;
 * `end` frees a place and lets the queue react.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createUnattendedQueue, type UnattendedWork } from './unattended-queue.ts'

function openQueue() {
  const background = new AbortController()
  const queue = createUnattendedQueue({ background: background.signal, maxAgents: 4 })
  const atWork = new Set<string>()
  const begun: string[] = []
  queue.follow(() => atWork)
  const start = (kind: UnattendedWork['kind'], id: string, isStillWanted = () => true): void => {
    if (!isStillWanted() || !queue.enter({ id, kind }, () => start(kind, id, isStillWanted))) return
    atWork.add(id)
    begun.push(id)
  }
  async function end(id: string) {
    // The id must go before `look`, which counts this set to find free places.
    atWork.delete(id)
    queue.look()
    // A called work that does not ask again is dropped only after its `onTurn` was awaited, so the
    // test lets those steps finish.
    await sleep(0)
  }
  return { queue, background, begun, start, end }
}

test('what waits begins in its turn: wakes before automations, which never take the last places', async () => {
  const { queue, begun, start, end } = openQueue()
  for (const id of ['a1', 'a2', 'a3']) start('automation', id)
  for (const id of ['w1', 'w2', 'w3', 'w4']) start('wake', id)
  expect([begun, queue.waitsFor('a3'), queue.waitsFor('a1')]).toEqual([
    ['a1', 'a2', 'w1', 'w2'],
    expect.stringContaining('starts when one of them is done'),
    undefined,
  ])
  // Two places stay free of automations: a3 is refused with one or two free, and begins when w3
  // ends and three are.
  for (const id of ['a1', 'a2', 'w1', 'w2', 'w3']) await end(id)
  expect(begun.slice(4)).toEqual(['w3', 'w4', 'a3'])
})

test('what is no longer wanted in its turn holds up nobody, and a back end that ends starts nothing', async () => {
  const { background, begun, start, end } = openQueue()
  let isWanted = true
  for (const id of ['w1', 'w2', 'w3', 'w4']) start('wake', id)
  start('wake', 'given up', () => isWanted)
  start('wake', 'w5')
  start('wake', 'w6')
  isWanted = false
  await end('w1')
  expect(begun.slice(4)).toEqual(['w5'])
  background.abort()
  await end('w2')
  expect(begun.slice(4)).toEqual(['w5'])
})
