/** What one collection found in one runtime root. Runtimes are named by their digest, everything else by its path. */
export interface GarbageReport {
  mode: 'collect'
  wouldCollect: string[]
  collected: string[]
  /** Marked for collection and still needed. */
  condemnedAndPinned: string[]
  /** Marked earlier, and needed again. */
  revived: string[]
  /** Left for a later run, since others work on them. */
  lockContended: string[]
  pinned: string[]
  tooYoung: string[]
  invalidRuntimes: string[]
  /** Their owners are gone. */
  staleLeases: string[]
  removedStaleLeases: string[]
  malformedLeases: string[]
  quarantinedLeases: { path: string; reason: string }[]
  restoredLeases: string[]
  /** Perhaps of a newer Orvane. */
  unrecognisedLeases: string[]
  /** What was left behind where a runtime was being made. */
  wouldCollectStaging: string[]
  collectedStaging: string[]
  failed: { path: string; error: string }[]
}

export const emptyGarbageReport = (): GarbageReport => ({
  mode: 'collect',
  wouldCollect: [],
  collected: [],
  condemnedAndPinned: [],
  revived: [],
  lockContended: [],
  pinned: [],
  tooYoung: [],
  invalidRuntimes: [],
  staleLeases: [],
  removedStaleLeases: [],
  malformedLeases: [],
  quarantinedLeases: [],
  restoredLeases: [],
  unrecognisedLeases: [],
  wouldCollectStaging: [],
  collectedStaging: [],
  failed: [],
})
