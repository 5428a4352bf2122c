import type { IssueWriteIdentity } from '#common/providers/issue-writes.ts'
import type { MergeMethod, PullRequestWriteIdentity } from '#common/providers/pull-request-writes.ts'
import { isNonBlankText } from '#common/providers/write-checks.ts'
import type { PullRequestWriteRequest } from '#common/providers/write-requests.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

interface Opened {
  /** Gets the focus back. */
  opener: HTMLElement | null
}

export interface IssueDialogRequest extends Opened {
  action: 'close' | 'reopen' | 'delete'
  /** Empty while none could be chosen. */
  connectionId: string
  issue: IssueWriteIdentity
}

export interface PullRequestCreateRequest extends Opened {
  kind: 'create'
  connectionId: string
  /** What to begin with. `repository` is `owner/name`. */
  branch?: { repository: string; headRef: string; baseRef: string; title?: string }
}

export interface PullRequestManageRequest extends Opened {
  kind: 'manage'
  target: PullRequestWriteIdentity & { providerId: 'github'; connectionId: string }
  /** What the person was looking at. */
  visibleHeadSha: string
  visibleBaseRef: string
  /** The person came to merge it, and not to edit its texts. */
  toMerge: boolean
}

export type PullRequestDialogRequest = PullRequestCreateRequest | PullRequestManageRequest

export const issueDialogRequest = createPageValue<IssueDialogRequest | null>(null)
export const pullRequestDialogRequest = createPageValue<PullRequestDialogRequest | null>(null)

export type ManageAction = 'edit' | 'close' | 'reopen' | 'merge' | 'enqueue'

export interface ShownPullRequest {
  title: string
  body: string
  headSha: string
  baseRef: string
}

/** What GitHub is asked to do; nothing when there is nothing to change. A merge is refused once either branch moved. */
export function toManageRequest(
  action: ManageAction,
  target: PullRequestManageRequest['target'],
  shown: ShownPullRequest,
  entered: { title: string; body: string; mergeMethod?: MergeMethod },
): PullRequestWriteRequest | undefined {
  const expected = { expectedHeadSha: shown.headSha, expectedBaseRef: shown.baseRef }
  switch (action) {
    case 'edit': {
      const { title, body } = entered
      if (!isNonBlankText(title) || (title === shown.title && body === shown.body)) return undefined
      return { ...target, action, ...(title !== shown.title && { title }), ...(body !== shown.body && { body }) }
    }
    case 'close':
    case 'reopen':
      return { ...target, action: 'set-state', state: action === 'close' ? 'closed' : 'open' }
    case 'enqueue':
      return { ...target, action, ...expected }
    case 'merge':
      return entered.mergeMethod && { ...target, action, ...expected, mergeMethod: entered.mergeMethod }
  }
}
