/** What starts an agent although nobody is there: each kind has one runner. */
export interface UnattendedWork {
  /** The same id waits only once. */
  id: string
  kind: 'automation' | 'wake' | 'action'
  /** Of one place, such as a repository, one runs at a time; a silent one holds up no other. */
  place: string
}

/** Stored, so that a restart, a busy machine or a silent host loses nothing and at most lets it wait. */
export interface UnattendedQueue {
  add(work: UnattendedWork): void
  /** Why the work still waits, in words for the person. */
  waitsFor(id: string): string | undefined
  /** Its share of the common limit on agents at work is free again. */
  ended(id: string): void
}
