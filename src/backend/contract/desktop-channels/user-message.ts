/** An error whose `userMessage` says in a whole sentence what happened and what to do next. */
export interface UserFacingError extends Error {
  readonly userMessage: string
}

export function userMessageOf(error: unknown): string | undefined {
  const message = error instanceof Error && 'userMessage' in error ? error.userMessage : undefined
  return typeof message === 'string' ? message : undefined
}
