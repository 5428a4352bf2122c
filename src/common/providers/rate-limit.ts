const rateLimitWords = /rate[ -]?limit|too many requests|abuse detection|throttl|exceeding usage/i

/** Some hosts answer a spent quota with 401 or 403, and only their words tell it from a refused token. */
export function isRateLimitFailure(status: number | undefined, message: string): boolean {
  return status === 429 || ((status === 401 || status === 403) && rateLimitWords.test(message))
}
