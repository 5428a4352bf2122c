/** One line of git's ref listing. Every field is git's own text, empty where there is nothing to say. */
export interface RefRecord {
  /** The full name. */
  name: string
  objectname: string
  /** What an annotated tag points to. */
  peeledObjectname: string
  /** Where a symbolic ref, such as a remote's `HEAD`, leads. */
  symref: string
  /** In seconds; of the commit itself, so empty for an annotated tag. */
  committerDate: string
  upstream: string
  upstreamRemote: string
  /** The upstream's ref on its remote. */
  upstreamMerge: string
  push: string
  /** Where the branch is checked out. Absent when the installed git can't tell. */
  worktreePath?: string
}

export interface GitRefTip {
  type: 'branch' | 'remote' | 'tag'
  name: string
  fullName: string
  /** The commit, also for an annotated tag. */
  sha: string
}
