/** Times and sizes that hold for all sessions. Tests shorten them. */
export interface ManagerLimits {
  /** Changes of the roster within this time are announced together. */
  rosterDelayMs: number
}

export const defaultManagerLimits: ManagerLimits = {
  rosterDelayMs: 50,
}
