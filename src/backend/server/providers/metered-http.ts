import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HttpClient } from '#backend/providers/clients/core/http-client.ts'
import { createMeteredFetch, type RateLimitObservation } from '#backend/providers/data/metering/metered-fetch.ts'

/**
 * The HTTP client for git hosts and trackers. `observeRateLimit` and `noteRequest` are called in the asynchronous scope
 * of the request.
 */
export const meterProviderHttp = (
  http: HttpClient,
  logger: ScopedLogger,
  observeRateLimit: (observation: RateLimitObservation) => void,
  answered: (address: string, headers: Headers) => void,
  noteRequest: () => void,
): HttpClient => ({
  wrapForForcedInsecureSSL: (ignoreSslErrors, run) => http.wrapForForcedInsecureSSL(ignoreSslErrors, run),
  fetch: createMeteredFetch(http.fetch, {
    answered,
    record(signature, durationMs, status, bytes, rateLimit) {
      noteRequest()
      if (rateLimit) observeRateLimit(rateLimit)
      logger.debug(signature, { ms: Math.round(durationMs), status, bytes, remaining: rateLimit?.remaining })
    },
  }),
})
