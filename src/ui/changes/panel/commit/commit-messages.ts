import type { LastCommit } from '#common/git/status.ts'
import { recordOf, textMembersOf } from '#common/json/read.ts'
import { movedWorktrees, resourceIdAfterMove } from '#ui/changes/data/moved-worktrees.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** Worktrees come and go. */
const mostWorktrees = 100

/** What was written for each worktree, newest last. The browser keeps it until it is committed. */
export const commitMessages = createStoredValue<Readonly<Record<string, string>>>(
  'changes.commit-messages',
  textMembersOf,
)

export const writeCommitMessage = (resourceId: string, message: string): void =>
  commitMessages.update((stored) => withEntry(stored, resourceId, message || null))

function withEntry<Kept>(stored: Readonly<Record<string, Kept>>, resourceId: string, kept: Kept | null) {
  const entries = Object.entries(stored).filter(([id]) => id !== resourceId)
  if (kept !== null) entries.push([resourceId, kept])
  return Object.fromEntries(entries.slice(-mostWorktrees))
}

type AmendedCommit = Pick<LastCommit, 'sha' | 'message'>

/** The commits that are to be amended. Without that choice, the message that came with it would get a new commit. */
export const amendedCommits = createStoredValue<Readonly<Record<string, AmendedCommit>>>(
  'changes.amended-commits',
  (stored) =>
    Object.fromEntries(
      Object.entries(recordOf(stored) ?? {}).flatMap(([id, commit]) => {
        const { sha, message } = textMembersOf(commit)
        return sha === undefined || message === undefined ? [] : [[id, { sha, message }] as const]
      }),
    ),
)

export const writeAmendedCommit = (resourceId: string, commit: AmendedCommit | null): void =>
  amendedCommits.update((stored) => withEntry(stored, resourceId, commit))

/** The message that came with the choice to amend a commit goes with that, unless the person has changed it. */
export function dropAmendedMessage(resourceId: string, { message }: AmendedCommit): void {
  if (commitMessages.read()[resourceId]?.trim() === message.trim()) writeCommitMessage(resourceId, '')
}

movedWorktrees.add((move) => {
  const follow = <Kept>(stored: Readonly<Record<string, Kept>>) =>
    Object.fromEntries(Object.entries(stored).map(([id, kept]) => [resourceIdAfterMove(move, id), kept]))
  commitMessages.update(follow)
  amendedCommits.update(follow)
})
