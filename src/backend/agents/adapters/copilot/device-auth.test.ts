/*
 * Runs the device sign-in together with its real polling code against scripted answers, with mocks
 * for fetch, the token store and the error report. Answers are used up in the order of the
 * requests: the first is for the code, the next ones are for its polls, and a new flow begins with
 * a code again. A test's list of answers is therefore its timeline.
 */
import { expect, test, vi } from 'vitest'
import { createCopilotDeviceAuth, type DeviceAuthState } from './device-auth.ts'
import { requestDeviceCode } from './device-flow.ts'

/**
 * The interval of 0 lets the polls follow one another without fake timers, while 900 seconds keep
 * a flow from expiring during a test.
 */
const code = {
  device_code: 'd',
  user_code: 'AB-CD',
  verification_uri: 'https://github.com/login/device',
  expires_in: 900,
  interval: 0,
}

/** Opens the sign-in against a GitHub that gives these answers, one after the other. */
function openDeviceAuth(answers: unknown[], store = vi.fn<() => void>()) {
  const states: DeviceAuthState[] = []
  const reportError = vi.fn<() => void>()
  // An answer may also be a promise, which holds its request open until the test resolves it.
  const fetch = vi.fn<() => Promise<Response>>(async () => Response.json(await answers.shift()))
  const auth = createCopilotDeviceAuth({
    requestCode: (signal) => requestDeviceCode(fetch, 'client', signal),
    setAdapterAuthEnv: store,
    reportError,
    emitState: (state) => states.push(state),
  })
  return { auth, states, store, fetch, reportError }
}

// `undefined` can't be written as JSON, so that poll fails like a broken connection; a single
// failure is survived and the next poll brings the token. The empty object has neither token nor
// error, which ends the flow at once.
test.each([
  { polls: [{ error: 'authorization_pending' }, undefined, { access_token: 't' }], end: { state: 'success' } },
  { polls: [{ error: 'access_denied' }], end: { failureReason: 'denied' } },
  { polls: [{ error: 'expired_token' }], end: { failureReason: 'expired' } },
  { polls: [{}], end: { failureReason: 'transport' } },
])('a flow ends with $end', async ({ polls, end }) => {
  const { auth, states, store } = openDeviceAuth([code, ...polls])
  expect(await auth.start('account')).toMatchObject({ userCode: 'AB-CD', expiresIn: 900 })
  await expect.poll(() => states).toMatchObject([{ state: 'pending' }, end])
  // Only the successful row has a `state` in `end`; the others must leave the store untouched.
  expect(store.mock.calls).toEqual(end.state ? [['copilot', { COPILOT_GITHUB_TOKEN: 't' }, 'account']] : [])
})

test('a token that arrives after a cancel is not stored, and doesn’t end the next flow', async () => {
  const late = Promise.withResolvers()
  const { auth, states, store, fetch } = openDeviceAuth([code, late.promise, code, { access_token: 'second' }])
  const { flowId } = await auth.start(null)
  await expect(auth.start(null)).rejects.toMatchObject({ code: 'device-auth-in-progress' })
  // The second call is the first poll, so the cancel below meets a token request that is already
  // under way.
  await expect.poll(() => fetch.mock.calls.length).toBe(2)
  auth.cancel('another')
  auth.cancel(flowId)
  await auth.start(null)
  // The mock ignores the abort signal, so the first token really arrives, but only after the
  // second flow has taken the place.
  late.resolve({ access_token: 'first' })
  await expect
    .poll(() => states.map(({ state, failureReason }) => failureReason ?? state))
    .toEqual(['pending', 'canceled', 'pending', 'success'])
  expect(store.mock.calls).toEqual([['copilot', { COPILOT_GITHUB_TOKEN: 'second' }, null]])
})

test('a start that fails frees the place, and a token that cannot be stored fails the flow', async () => {
  const store = vi.fn<() => void>(() => {
    throw new Error('No keyring')
  })
  // An `expires_in` given as text fails the check of the shape, so the first start rejects and the
  // second takes the next answer.
  const { auth, states, reportError } = openDeviceAuth(
    [{ ...code, expires_in: '900' }, code, { access_token: 't' }],
    store,
  )
  await expect(auth.start(null)).rejects.toThrow('GitHub device-code response had an unexpected shape')
  await auth.start(null)
  await expect.poll(() => states.at(-1)).toMatchObject({ failureReason: 'transport' })
  // Only the failing store is reported; the malformed code went to the caller of `start`.
  expect(reportError).toHaveBeenCalledOnce()
})
