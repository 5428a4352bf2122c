/*
 * Puts the client functions that tests call inside a page on its global object, as foundation, and
 * exports the type by which the tests declare that global.
 */
import { withAbortSignal } from '../abort-signal.ts'
import { createHttpTransport } from '../http-transport.ts'
import { selectBackendTransport } from '../select-transport.ts'
import { exchangeUrlAuthParams, readPairingRefusal, readSessionToken } from '../session-token.ts'

/** What the tests of a served page call in it. */
const foundation = {
  createHttpTransport,
  exchangeUrlAuthParams,
  readPairingRefusal,
  readSessionToken,
  selectBackendTransport,
  withAbortSignal,
}
export type Foundation = typeof foundation

Object.assign(globalThis, { foundation })
