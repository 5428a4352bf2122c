/** A request got no answer from the back end, so nobody knows whether it was carried out. */
export class ConnectionLostError extends Error {
  override readonly name = 'ConnectionLostError'

  constructor(cause?: unknown) {
    super('Orvane did not answer. Check the connection to it and try again.', { cause })
  }
}

/** Whether the back end itself refused a request: it was not carried out, and there is nothing to look up. */
export const isDefiniteRefusal = (error: unknown): boolean =>
  error instanceof Error && !(error instanceof ConnectionLostError) && error.name !== 'AbortError'
