export interface MutationResult {
  exitCode: number
  stopped?: 'cancelled' | 'timed-out'
}

export interface RecentUpgrade {
  fromVersion: string | null
  toVersion: string | null
  /** Milliseconds. */
  at: number
}

export interface AdapterUpdateStatus {
  adapterId: string
  installedVersion: string | null
  upgradeSupported: boolean
  upgrading: boolean
  advisories?: { id: string; version: string }[]
  latestVersion: string | null
  updateAvailable: boolean
  /** An update is available, and the user has not dismissed the notice of this version. */
  noticePending: boolean
  recentUpgrade?: RecentUpgrade
  reason?:
    | 'managed-by-desktop-app'
    | 'upgrade-failed'
    | 'installed-version-unknown'
    | 'install-method-unsupported'
    | 'not-installed'
}

/** The copies of an agent's program on this computer; the first is taken unless one is chosen. */
export interface AdapterBinaries {
  candidates: { path: string; version: string | null }[]
  selectedPath: string | null
  /** The version of the program that is started now. */
  resolvedVersion: string | null
}

export type BinaryPathVerdict =
  | { valid: true }
  | { valid: false; reason: 'not-found' | 'not-a-file' | 'not-executable' }

/** The updates that are told of and dismissed together: those that have failed come before those that could be made. */
export function noticedUpdates(statuses: readonly AdapterUpdateStatus[]): AdapterUpdateStatus[] {
  const open = statuses.filter(({ noticePending, upgradeSupported }) => noticePending && upgradeSupported)
  const failed = open.filter(({ reason }) => reason === 'upgrade-failed')
  return failed.length > 0 ? failed : open
}
