export interface LogScope {
  /** Measured against in place of the branch's own base. */
  targetBranch?: string | null
  /** The log ends above this commit; it is worked out when absent. */
  baseSha?: string | null
  /** Listed from in place of the worktree's head. */
  headSha?: string | null
  /** Leaves out the commits that only the upstream has. */
  localOnly?: boolean
}

export interface LogRequest {
  maxCount?: number
  scope?: LogScope
  includeStats?: boolean
}

export interface CommitStats {
  additions: number
  deletions: number
  files: number
}

export interface LogEntry {
  hash: string
  parents: string[]
  subject: string
  /** The whole message, with its subject. */
  message: string
  author: string
  authorEmail: string
  /** ISO times. */
  authoredAt: string
  committedAt: string
  isHead: boolean
  /** The branches, remote branches and tags that point here. */
  refTypes: { name: string; type: 'branch' | 'remote' | 'tag' }[]
  /** Against the first parent. Only when asked for, and only for the newest commits. */
  stats?: CommitStats
}
