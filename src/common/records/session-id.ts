/**
 * Whether a text can be the id of a session, Orvane's or an agent program's. Ids become file names and arguments, so
 * nothing else may pass.
 */
export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z\d][\w-]{0,127}$/i.test(value)
}
