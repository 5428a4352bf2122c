/*
 * Checks who ends a sign-in, and when. The fake agent lets a test decide when the start is
 * answered and when the outcome arrives, so that the owner's abort can fall before, between or
 * after them. The last test runs the wait through a real request lane, to see that a slow person
 * doesn't hold up other reads.
 */
import { expect, test, vi } from 'vitest'
import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { AuthenticationOutcome } from '#common/agents/sign-in.ts'
import { takeCallersSignal } from '#ui/foundation/client/abort-signal.ts'
import { createRequestLanes } from '#ui/foundation/client/request-lanes.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { signAdapterIn } from './adapter-authentication.ts'

/**
 * Cancellable but without a signal, so each test adds the signal of its own owner. The one call
 * that uses it as it stands is expected to fail.
 */
const request = { adapterId: 'one', methodId: 'browser', vars: {}, cancellable: true }

/**
 * Nothing is answered until the test says so: `answerStart` releases the request id, and `outcome`
 * settles the wait that follows.
 */
function openAgent(started: { requestId: string; terminalId?: string } = { requestId: 'r' }) {
  const cancel = vi.fn<(adapterId: string, requestId: string) => Promise<void>>().mockResolvedValue(undefined)
  const start = Promise.withResolvers<typeof started>()
  // `wasAwaited` tells a test that the sign-in has got past its start and is now asking for the
  // outcome.
  const outcome = { ...Promise.withResolvers<AuthenticationOutcome>(), wasAwaited: false }
  const { agent } = fakeClient({
    agent: {
      startAdapterAuthentication: () => start.promise,
      waitAdapterAuthentication() {
        outcome.wasAwaited = true
        return outcome.promise
      },
      cancelAdapterAuthentication: cancel,
    },
  })
  return { agent, cancel, outcome, answerStart: () => start.resolve(started) }
}

test('a sign-in whose owner goes while it starts is cancelled as soon as it has', async () => {
  const { agent, cancel, answerStart } = openAgent()
  const owner = new AbortController()
  const result = signAdapterIn(agent, { ...request, signal: owner.signal })
  // The abort comes after the call but before the start is answered. There is no request id to
  // cancel with yet, so the cancel has to wait for `answerStart`.
  owner.abort(new Error('closed'))
  answerStart()
  await expect(result).rejects.toThrow('closed')
  expect(cancel.mock.calls).toEqual([['one', 'r']])
})

test.each([
  { name: 'its owner goes', ownerGoes: true },
  { name: 'the connection is lost', ownerGoes: false },
])('a sign-in is cancelled once when $name', async ({ ownerGoes }) => {
  const { agent, cancel, outcome, answerStart } = openAgent()
  const owner = new AbortController()
  answerStart()
  const result = signAdapterIn(agent, { ...request, signal: owner.signal })
  // Makes sure that the abort listener is in place. An earlier abort would take the path that the
  // test above covers.
  await vi.waitUntil(() => outcome.wasAwaited)
  if (ownerGoes) owner.abort()
  outcome.reject(new Error('no answer'))
  await expect(result).rejects.toThrow('no answer')
  // A second abort changes nothing if the owner has already gone. After a lost connection it would
  // cancel again if the listener had not been removed.
  owner.abort()
  expect(cancel).toHaveBeenCalledTimes(1)
})

test('a finished sign-in is nobody’s to cancel, but one that goes on in a terminal is', async () => {
  const finished = openAgent()
  const inTerminal = openAgent({ requestId: 'r', terminalId: 't' })
  const owner = new AbortController()
  for (const { answerStart, outcome } of [finished, inTerminal]) {
    answerStart()
    // The terminal sign-in never asks for this outcome: it returns as soon as the start gives a
    // `terminalId`, hence `unconfirmed` below.
    outcome.resolve({ status: 'authenticated' })
  }
  const sign = ({ agent }: typeof finished) => signAdapterIn(agent, { ...request, signal: owner.signal })
  expect(await sign(finished)).toMatchObject({ status: 'authenticated' })
  expect(await sign(inTerminal)).toMatchObject({ status: 'unconfirmed', terminalId: 't' })
  // Both sign-ins share this owner. The finished one has removed its listener, while the one in
  // the terminal keeps it.
  owner.abort()
  expect(finished.cancel).not.toHaveBeenCalled()
  expect(inTerminal.cancel).toHaveBeenCalledTimes(1)
  await expect(signAdapterIn(finished.agent, request)).rejects.toThrow('This sign-in requires a lifecycle owner.')
})

test('a sign-in that waits for the person lets others read in the background', async () => {
  // With a single place in the background lane, one request that stayed open would block every
  // other read there.
  const lanes = createRequestLanes({ background: 1, upstream: 1, upstreamSlow: 1 })
  const signedIn = Promise.withResolvers<AuthenticationOutcome>()
  const waitAdapterAuthentication = vi.fn<() => Promise<AuthenticationOutcome>>(() => {
    // The request holds its place until its signal aborts, which `followAuthentication` brings
    // about after 1500 ms.
    const signal = takeCallersSignal()
    return lanes.run('background', () => rejectOnAbort(signedIn.promise, signal), signal)
  })
  const { agent } = fakeClient({
    agent: { startAdapterAuthentication: async () => ({ requestId: 'r' }), waitAdapterAuthentication },
  })
  const result = signAdapterIn(agent, { ...request, signal: new AbortController().signal })
  await vi.waitUntil(() => waitAdapterAuthentication.mock.calls.length > 0)
  // Gets its turn when the first wait times out and the pause begins. If the wait stayed open
  // until the person was done, this would hang, because the outcome is resolved only afterwards.
  expect(await lanes.run('background', async () => 'git status')).toBe('git status')
  signedIn.resolve({ status: 'authenticated' })
  expect(await result).toMatchObject({ status: 'authenticated' })
})
