/** Anything may be thrown, also what is no error. */
export const errorMessage = (err: unknown): string => (err instanceof Error ? err.message : String(err))
