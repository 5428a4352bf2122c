export interface BranchPullRequests<PullRequest> {
  pullRequests: PullRequest[]
  /** Whether the branch has more pull requests, or may have. */
  truncated: boolean
}

/** The pull requests whose head is a branch, last updated first, out of what a host answered for the branch's name. */
export function selectBranchPullRequests<Node, PullRequest>(
  nodes: readonly Node[],
  options: {
    matchesHead(node: Node): boolean
    /** When the pull request was updated, in milliseconds since the epoch. */
    updatedAt(node: Node): number
    map(node: Node): PullRequest
    limit: number
    hasMore: boolean
  },
): BranchPullRequests<PullRequest> {
  const matching = nodes.filter((node) => options.matchesHead(node))
  matching.sort((a, b) => options.updatedAt(b) - options.updatedAt(a))
  return {
    pullRequests: matching.slice(0, options.limit).map((node) => options.map(node)),
    truncated: options.hasMore || matching.length > options.limit,
  }
}

/** Compares names of people, owners or repositories, whose case hosts ignore. */
export const namesEqual = (a: string | null | undefined, b: string | null | undefined): boolean =>
  typeof a === 'string' && a.toLowerCase() === b?.toLowerCase()
