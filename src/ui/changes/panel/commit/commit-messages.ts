import type { LastCommit } from '#common/git/status.ts'
import { textMembersOf } from '#common/json/read.ts'
import { movedWorktrees, resourceIdAfterMove } from '#ui/changes/data/moved-worktrees.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

const mostMessages = 100

/** What was written for each worktree, newest last. The browser keeps it until it is committed. */
export const commitMessages = createStoredValue<Readonly<Record<string, string>>>(
  'changes.commit-messages',
  textMembersOf,
)

export function writeCommitMessage(resourceId: string, message: string): void {
  commitMessages.update((stored) => {
    const others = Object.entries(stored).filter(([id]) => id !== resourceId)
    return Object.fromEntries([...others, ...(message === '' ? [] : [[resourceId, message]])].slice(-mostMessages))
  })
}

/** The message that came with the choice to amend a commit goes with that, unless the person has changed it. */
export function dropAmendedMessage(resourceId: string, { message }: Pick<LastCommit, 'message'>): void {
  if (commitMessages.read()[resourceId]?.trim() === message.trim()) writeCommitMessage(resourceId, '')
}

movedWorktrees.add((move) =>
  commitMessages.update((stored) =>
    Object.fromEntries(Object.entries(stored).map(([id, message]) => [resourceIdAfterMove(move, id), message])),
  ),
)
