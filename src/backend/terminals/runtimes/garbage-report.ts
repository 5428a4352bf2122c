/**
 * The result of one collection in one runtime root. Runtimes are named by their digest, and everything else by its
 * path.
 */
export interface GarbageReport {
  mode: 'collect'
  wouldCollect: string[]
  collected: string[]
  /** Runtimes that are condemned but still needed. */
  condemnedAndPinned: string[]
  /** Runtimes that were condemned earlier and are needed again. */
  revived: string[]
  /** Runtimes that were left for a later run, because another process works on them. */
  lockContended: string[]
  pinned: string[]
  tooYoung: string[]
  invalidRuntimes: string[]
  /** Leases whose owners are gone. */
  staleLeases: string[]
  removedStaleLeases: string[]
  malformedLeases: string[]
  quarantinedLeases: { path: string; reason: string }[]
  restoredLeases: string[]
  /** Leases in an unknown form, perhaps of a newer Orvane. */
  unrecognisedLeases: string[]
  /** Folders in which a runtime was being made when its maker ended. */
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
