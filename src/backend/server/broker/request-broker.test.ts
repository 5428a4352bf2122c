/*
 * Tests who may answer a request and how a request ends without an answer. The emitter only
 * collects request ids, so each test plays the window itself and decides when, and as whom, to
 * answer.
 */
import { expect, test } from 'vitest'
import { createRequestBroker } from './request-broker.ts'

function openBroker() {
  const ids: string[] = []
  // The default limit of ten minutes keeps the timer from ending a request during a test; a test
  // of the limit passes its own.
  const broker = createRequestBroker<object, string>({
    emit: (requestId) => ids.push(requestId),
    isAnswer: (answer) => typeof answer === 'string',
    timeoutMs: 600_000,
  })
  return { broker, ids }
}

test('only the window that was asked answers, in the right shape, and once', async () => {
  const { broker, ids } = openBroker()
  const asked = broker.request({ callerId: 'mine' })
  // The order matters: the three refused tries must leave the request open for 'first', which then
  // closes it to 'second'.
  const tries = [
    broker.answer(ids[0], 'stranger', 'other'),
    broker.answer(ids[0], 'nobody', undefined),
    broker.answer(ids[0], 7, 'mine'),
    broker.answer(ids[0], 'first', 'mine'),
    broker.answer(ids[0], 'second', 'mine'),
  ]
  expect(tries.map(({ accepted }) => accepted)).toEqual([false, false, false, true, false])
  expect(await asked).toBe('first')
})

test('a request that runs out, is given up or outlives the broker answers null, and takes no answer after that', async () => {
  const { broker, ids } = openBroker()
  const stop = new AbortController()
  expect(await broker.request({ callerId: 'mine' }, { timeoutMs: 1 })).toBeNull()
  const givenUp = broker.request({ callerId: 'mine' }, { signal: stop.signal })
  stop.abort()
  expect(await givenUp).toBeNull()
  const left = broker.request({ callerId: 'mine' })
  broker.dispose()
  expect(await left).toBeNull()
  // All three requests were emitted before they ended, so each has an id to try.
  expect(ids.map((id) => broker.answer(id, 'late', 'mine').accepted)).toEqual([false, false, false])
})
