/**
 * What Orvane remembers of a repository lies in the repository itself, in git's format, so that all its worktrees and all
 * back ends share it. `qm` is how its maker, Quillmere, names what it puts into the folders of others.
 */
export const qmConfigPath = (commonGitDir: string) => `${commonGitDir}/qm/config`
export const maintenanceLockPath = (commonGitDir: string) => `${commonGitDir}/qm/maintenance.lock`

/** Where earlier versions kept the fields of branches: git's own configuration. */
export const legacyBranchKeys = String.raw`^branch\..*\.qm-`

/** The fields of a branch, which stand there as `branch.NAME.FIELD`. */
export const branchFields = {
  /** The branch that this one was made from. */
  mergeBase: 'qm-merge-base',
  /** Where it goes, as Orvane found out, and as the person chose. */
  mergeTarget: 'qm-merge-target',
  userMergeTarget: 'qm-merge-target-user',
  disposition: 'qm-disposition',
  lastAccessed: 'qm-last-accessed',
  lastModified: 'qm-last-modified',
  agentLastActivity: 'qm-agent-last-activity',
} as const
const fieldsWithBranches: readonly string[] = [
  branchFields.mergeBase,
  branchFields.mergeTarget,
  branchFields.userMergeTarget,
]

export const qmBranchKey = (branch: string, field: keyof typeof branchFields) =>
  `branch.${branch}.${branchFields[field]}`

/** Whether the field's value is the name of another branch. */
export const namesBranch = (field: string) => fieldsWithBranches.includes(field)

/** The keys of the repository as a whole. */
export const repositoryKeys = {
  defaultRemote: 'qm.defaultRemote',
  maintenanceLastRun: 'qm.maintenanceLastRun',
  untrackedCacheNotApplicable: 'qm.untrackedCacheNotApplicable',
  fsmonitorNotApplicable: 'qm.fsmonitorNotApplicable',
  commitGraphDisabled: 'qm.commitGraphDisabled',
} as const

/** Says that git's setting is Orvane's own work, which it may take back. */
export const appliedKey = (name: string) => `qm.applied.${name}`
/** Says that Orvane is about to make the setting, in case it is cut off. */
export const pendingKey = (name: string) => `qm.pending.${name}`
