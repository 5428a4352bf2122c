/** One row of a branch list. */
export interface BranchRecord {
  name: string
  current: boolean
  remote: boolean
  /** The name of a remote branch without its remote. */
  nameWithoutRemote?: string
  upstream: string | null
  upstreamRemote?: string
  upstreamBranch?: string
  upstreamMissing: boolean
  ahead: number
  behind: number
  /** Empty when unknown. */
  lastCommitHash: string
  /** ISO time of the tip; empty when unknown. */
  committedAt: string
}

export interface RefDecorations {
  refs: string[]
  refTypes: { name: string; type: 'tag' | 'unknown' }[]
}
