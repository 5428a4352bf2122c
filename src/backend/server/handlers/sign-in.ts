/*
 * Connects sign-in requests to the account services: auth for login and exchange, holders for
 * pushed tokens, and featureFlags for flags and experiment arms. A login starts with getLoginUrl
 * and ends either with a code that the page hands to exchangeAuthCode, or with one that arrives at
 * a local listener. The handlers share one variable, the current listener, so a newer loopback
 * login replaces the older.
 */
import { z } from 'zod'
import { loopbackRedirect } from '#common/account/auth-state.ts'
import { noAccountService } from '#backend/account/account-http.ts'
import { digestToken, shortDigest } from '#backend/account/credential.ts'
import { listenForSignInRedirect, type SignInRedirect } from '#backend/account/sign-in-redirect.ts'
import { currentRequestContext } from '../request-context.ts'
import type { BackendServices } from '../services.ts'
import { checked, id, optional, optionalText, orNull } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** The number of the credentials that a page knew when it began something that must not happen for another account. */
export const expectedEpoch = optional(z.string('Invalid credential epoch'))

const tokenClear = z.object({
  tokenDigest: z.string().optional(),
  mode: z.enum(['revoke', 'release']).optional(),
  holderId: z.string().optional(),
  reason: z.string().optional(),
})
const flagOptions = z.object({
  mode: z.enum(['authenticated', 'anonymous']).optional(),
  forceRefresh: z.boolean().optional(),
})

/** Requests for signing in to the maker's account service, and for the flags that this sets. */
export const createSignInHandlers = ({ accounts, logger: parent }: Pick<BackendServices, 'accounts' | 'logger'>) => {
  const { auth, holders, accessTokenProbe, featureFlags } = accounts
  const logger = parent.child('app-auth-port')
  // Reads the context of the request being served, so it has to be called within that request.
  const ownerDeviceUserId = () => currentRequestContext().ownerAccountDeviceUserId
  let redirect: SignInRedirect | undefined

  return {
    getAuthState: () => auth.getAuthState(),
    getCredentialEpoch: () => auth.getCredentialEpoch(),
    getLoginUrl: checked([orNull(z.string()), orNull(z.string())], async (redirectUri, mode) => {
      // Taken now, because the listener's callback runs later, when the redirect arrives, and must
      // still check against the device that asked.
      const owner = ownerDeviceUserId()
      if (redirectUri !== loopbackRedirect) return auth.getLoginUrl(redirectUri, mode, owner)
      // Refused before a listener is opened that no sign-in could reach.
      if (!auth.getAuthState().serviceConfigured) throw noAccountService()
      const listening = await listenForSignInRedirect((code, state) => auth.exchangeAuthCode(code, state, owner))
      // The older listener is closed only once the new one is ready, so a failure to listen leaves
      // it in place.
      redirect?.close()
      redirect = listening
      return auth.getLoginUrl(listening.uri, mode, owner)
    }),
    exchangeAuthCode: checked([id], (code) => auth.exchangeAuthCode(code, null, ownerDeviceUserId())),
    getConnectUrl: checked([id, id, expectedEpoch], async (redirectUri, providerId, epoch) => {
      // The guard runs before the request and again once it settles, so an address obtained while
      // the account changed isn't handed out.
      const checkEpoch = auth.guardEpoch('provider connect', epoch)
      checkEpoch()
      // A superseded epoch wins over a failure.
      return auth.getConnectUrl(redirectUri, providerId).finally(checkEpoch)
    }),
    setAccessToken: checked([z.string(), orNull(z.number()), optionalText], async (token, expiresAt, holderId) => {
      if (!auth.getAuthState().serviceConfigured) throw noAccountService()
      // Only an unfamiliar token is probed. An empty one, or the one already in memory, as when a
      // second holder pushes it, goes straight to the holders.
      const isNew = token !== '' && holders.getMemoryTokenDigest() !== digestToken(token)
      // Just a clear rejection stops the push; with any other outcome of the probe the token is
      // taken.
      if (isNew && (await accessTokenProbe(token)) === 'rejected') {
        // The log gets a short digest, never the token itself.
        logger.warn('setAccessToken refused: Quillmere rejected the pushed token', { tokenDigest: shortDigest(token) })
        return {
          ...auth.getAuthState(),
          error: 'Quillmere rejected the pushed token',
          errorCode: 'auth_token_rejected' as const,
        }
      }
      return holders.setAccessToken(token, expiresAt, holderId)
    }),
    clearInMemoryAuth: checked([optional(tokenClear)], (options) => holders.clearInMemoryAuth(options)),
    logout: () => auth.logout(),
    listFeatureFlags: checked([optional(flagOptions)], (options) => featureFlags.listFlags(options)),
    async listExperimentArms() {
      // A failed refresh is only logged, and the arms are then answered from what featureFlags
      // already has.
      await featureFlags
        .listFlags()
        .catch((err: unknown) => logger.debug('experiment arms are answered without fresh flags', { err }))
      return featureFlags.experimentArms()
    },
  } satisfies HandlerSet<'app'>
}
