/**
 * A process as it survives the reuse of its id. Two identities are the same process when both fields are equal.
 * An empty `startIdentity` means "not known".
 */
export interface ProcessIdentity {
  pid: number
  startIdentity: string
}
