export interface PullRequestActivityAuthor {
  login: string
  isBot: boolean
  avatarUrl: string
  url: string
}

export type PullRequestReviewWord = 'approved' | 'changes-requested' | 'commented' | 'dismissed'

interface ActivityItemBase {
  /** The host's node id. */
  id: string
  url: string
  /** Absent when the author no longer exists. */
  author?: PullRequestActivityAuthor
  /** A review's comments carry the time of the review, not their own. */
  publishedAt: Date
  byViewer: boolean
  isMinimized: boolean
  body: string
}

export type PullRequestActivityItem =
  | (ActivityItemBase & { kind: 'comment' })
  | (ActivityItemBase & { kind: 'review'; state: PullRequestReviewWord; commitSha?: string; commentsTruncated?: true })
  | (ActivityItemBase & {
      kind: 'review-comment'
      reviewId: string
      path: string
      line?: number
      startLine?: number
      originalLine?: number
      outdated?: true
      inReplyTo?: string
      commitSha?: string
    })

export interface PullRequestActivityPage {
  items: PullRequestActivityItem[]
  /** Opaque. Handed back unchanged, it reads what was published since. */
  cursor: string
  hasMore: boolean
}

/** The last lines of a check's log. */
export interface CheckLogTail {
  text: string
  lineCount: number
  /** Lines were dropped at the start. */
  truncated: boolean
  source: 'actions-job' | 'check-run-output'
}

export type CheckLogAnswer = { log: CheckLogTail } | { unavailable: 'no-log' }
