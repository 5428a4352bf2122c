/**
 * What was read, or that it couldn't be, and why. Whoever gets one has to look at both: nothing is offered, deleted or
 * promised on the strength of an unknown.
 */
export type Reading<Value> = Known<Value> | Unknown

export interface Known<Value> {
  is: 'known'
  value: Value
}

export interface Unknown {
  is: 'unknown'
  /** Why it couldn't be read, for people. */
  reason: string
}

export const known = <Value>(value: Value): Known<Value> => ({ is: 'known', value })
export const unknown = (reason: string): Unknown => ({ is: 'unknown', reason })
