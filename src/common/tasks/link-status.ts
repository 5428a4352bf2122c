export type PullRequestStatus = 'open' | 'draft' | 'merged' | 'closed'

/** The marks of a pull request, or of a link to one. */
export interface PullRequestMarks {
  state?: string | null
  merged?: boolean | null
  draft?: boolean | null
}

/** How a pull request stands. One that was never read counts as open. */
export function pullRequestStatus({ state, merged, draft }: PullRequestMarks): PullRequestStatus {
  if (merged || state === 'merged') return 'merged'
  if (state === 'closed') return 'closed'
  return draft ? 'draft' : 'open'
}

/** How a pull request stands, for whoever shows it: undefined while nobody has read it. */
export const toldPullRequestStatus = (marks: PullRequestMarks): PullRequestStatus | undefined =>
  marks.state || marks.merged || marks.draft ? pullRequestStatus(marks) : undefined

export const isOpenStatus = (status: PullRequestStatus): status is 'open' | 'draft' =>
  status === 'open' || status === 'draft'

export const isOpenPullRequest = (marks: PullRequestMarks): boolean => isOpenStatus(pullRequestStatus(marks))
