/*
 * Gets a device code from GitHub and polls for the token that the person's approval releases. The
 * code comes back with a `waitForToken` that remembers the device code, its lifetime and the abort
 * signal, so the caller can show the user code before waiting. Refusals, expiry and unreadable
 * answers become a `DeviceFlowError` with a reason, whereas an abort during a pause rejects with
 * the timer's own error.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { hasTexts } from '#common/json/checks.ts'
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import { userAgent, type GithubFetch } from './github.ts'

/** The OAuth 2.0 Device Authorization Grant (RFC 8628) of GitHub. */

const scope = 'read:user'
/**
 * Holds for each request by itself; a poll that runs into it counts as a failed poll.
 */
const requestTimeoutMs = 15_000
const standardIntervalSeconds = 5
const slowDownSeconds = 5
/**
 * Counts failures in a row: two are survived, the third ends the wait.
 */
const mostFailedPolls = 3

/** A failure of the sign-in. Its message never carries an answer's body, which may hold a token. */
export class DeviceFlowError extends Error {
  override name = 'DeviceFlowError'
  readonly reason: 'transport' | 'denied' | 'expired'

  constructor(reason: DeviceFlowError['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

export interface DeviceCode {
  verificationUrl: string
  userCode: string
  /** Seconds. */
  expiresIn: number
  /** Polls until the person has entered the code. */
  waitForToken(): Promise<string>
}

export async function requestDeviceCode(
  fetch: GithubFetch,
  clientId: string,
  signal: AbortSignal,
): Promise<DeviceCode> {
  // Gives network failures, timeouts and bodies that aren't JSON the same error. The HTTP status
  // isn't examined, since the callers judge the answer by its fields.
  async function post(path: string, fields: Record<string, string>): Promise<unknown> {
    try {
      const response = await fetch(`https://github.com${path}`, {
        method: 'POST',
        headers: { Accept: 'application/json', 'User-Agent': userAgent },
        body: new URLSearchParams({ client_id: clientId, ...fields }),
        signal: AbortSignal.any([signal, AbortSignal.timeout(requestTimeoutMs)]),
      })
      return await response.json()
    } catch {
      throw new DeviceFlowError('transport', 'GitHub gave no answer that can be read')
    }
  }

  const code = await post('/login/device/code', { scope })
  const expiresIn = finiteNumberOf(recordOf(code)?.expires_in)
  if (!hasTexts(code, ['device_code', 'user_code', 'verification_uri']) || expiresIn === undefined) {
    throw new DeviceFlowError('transport', 'GitHub device-code response had an unexpected shape')
  }
  const poll = { device_code: code.device_code as string, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' }

  return {
    verificationUrl: code.verification_uri as string,
    userCode: code.user_code as string,
    expiresIn,
    async waitForToken() {
      // Because of `??`, an interval of 0 stands and only a missing or unusable one is replaced.
      let seconds = finiteNumberOf(code.interval) ?? standardIntervalSeconds
      let failedPolls = 0
      // The lifetime counts from this call: 900 seconds put the end 900,000 ms ahead.
      for (const end = Date.now() + expiresIn * 1000; Date.now() < end;) {
        // Pauses before the first poll too, as the person has only just got the code. With `ref:
        // false` the timer doesn't keep the process alive.
        await delay(seconds * 1000, undefined, { signal, ref: false })
        let answer
        try {
          answer = recordOf(await post('/login/oauth/access_token', poll))
          failedPolls = 0
        } catch (err) {
          // The person may be entering the code while the network stumbles.
          if (++failedPolls < mostFailedPolls) continue
          throw err
        }
        const [token, error] = [textOf(answer?.access_token), textOf(answer?.error)]
        if (token) return token
        if (!error) throw new DeviceFlowError('transport', 'GitHub token poll response had an unexpected shape')
        // Leaves the loop for the same error that a passed deadline gives.
        if (error === 'expired_token') break
        // The longer pause stays for the rest of the flow: 5 seconds become 10, and 15 after a
        // second request to slow down.
        if (error === 'slow_down') seconds += slowDownSeconds
        else if (error !== 'authorization_pending') {
          throw new DeviceFlowError(error === 'access_denied' ? 'denied' : 'transport', 'GitHub refused the sign-in')
        }
      }
      throw new DeviceFlowError('expired', 'The code has expired')
    },
  }
}
