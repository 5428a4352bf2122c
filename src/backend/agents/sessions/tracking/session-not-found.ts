/** Nothing is stored of the session: it never was, or it has been deleted. */
export class SessionNotFoundError extends Error {
  override name = 'SessionNotFoundError'
  readonly sessionId: string

  constructor(sessionId: string) {
    super(`There is no session ${sessionId}`)
    this.sessionId = sessionId
  }
}
