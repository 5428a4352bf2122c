import type { LastCommit } from '#common/git/status.ts'
import { movedWorktrees, resourceIdAfterMove } from '#ui/changes/data/moved-worktrees.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { createRequestChannel, useAnswer } from '#ui/foundation/request-channel.ts'
import type { CommitFailure } from './commit-failure.ts'

export interface CommitDraft {
  isOpen: boolean
  /** Why the last attempt failed. */
  failure: CommitFailure | null
  unanswered: UnansweredCommit | null
}

/** A commit that git may still finish: the connection or the back end was lost while it ran. */
export interface UnansweredCommit {
  message: string
  /** The last commit before it. */
  after: string | undefined
  /** Does what follows a commit. */
  finish: () => void
}

const closed: CommitDraft = { isOpen: false, failure: null, unanswered: null }
const drafts = new Map<string, PageValue<CommitDraft>>()

/** The commit that is being written for a worktree, by its resource id. Its views share it. */
export const commitDraftOf = (resourceId: string): PageValue<CommitDraft> =>
  drafts.getOrInsertComputed(resourceId, () => createPageValue(closed))

movedWorktrees.add((move) => {
  for (const [id, draft] of drafts) {
    const now = resourceIdAfterMove(move, id)
    if (now === id) continue
    commitDraftOf(now).set(draft.read())
    drafts.delete(id)
  }
})

export function changeCommitDraft(resourceId: string, change: Partial<CommitDraft>): void {
  const draft = commitDraftOf(resourceId)
  draft.set({ ...draft.read(), ...change })
}

/** To be called with each last commit that git tells of. */
export function finishUnansweredCommit(resourceId: string, { sha, message }: LastCommit): void {
  const { unanswered } = commitDraftOf(resourceId).read()
  if (!unanswered || sha === unanswered.after) return
  // Hooks may add to a message.
  const [subject = ''] = unanswered.message.trim().split(/\s*\n/, 1)
  if (message.includes(subject)) unanswered.finish()
}

/** Has the worktree's panels show the form, now or when one comes. */
export const openCommitForm = (resourceId: string): void => changeCommitDraft(resourceId, { isOpen: true })

/** The panel may still have to be drawn. */
const formRequests = createRequestChannel<null>({ retain: { ttlMs: 5000 } })

/** Opens the form where the worktree's panel shows it, whatever the panel shows now. */
export function showCommitForm(resourceId: string): void {
  openCommitForm(resourceId)
  formRequests.request(resourceId, null)
}

/** For a panel: `show` makes room for the form when somebody asks for it. */
export function useShownCommitForm(resourceId: string, show: () => void): void {
  useAnswer(
    formRequests,
    (asked) => {
      if (asked !== resourceId) return false
      show()
      return true
    },
    [resourceId],
  )
}
