/*
 * Builds a few plain sentences from the origin of an automation's session. A sentence that doesn't
 * apply is a falsy value, which is filtered out before the rest are joined with spaces. The joined
 * text is escaped as a whole, so that a branch or remote name in it can't open or close a context
 * block.
 */
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { WorkspaceTarget } from '#common/records/workspace-target.ts'
import { escapeContextBlockBody } from './context-block.ts'

/** Tells an agent what it must know of an automation's run, and can't see in its folder. */
export function automationContext({ phase, sourceKind, workspace }: Extract<SessionOrigin, { kind: 'automation' }>) {
  const cause = sourceKind === 'schedule' ? 'The schedule has come round again' : 'The item has changed'
  const sentences = [
    'Only this message is from an automation that the user set up, not written by the user.',
    phase === 'follow_up' && `${cause} since your last turn.`,
    workspace && describeWorkspace(workspace, phase === 'first'),
  ]
  return escapeContextBlockBody(sentences.filter(Boolean).join(' '))
}

function describeWorkspace(workspace: WorkspaceTarget, isNew: boolean): string | undefined {
  // A folder without a base branch gives a falsy value, which the caller filters out like an empty
  // text.
  if (workspace.kind === 'folder') return workspace.baseBranch && `Start new branches from ${workspace.baseBranch}.`
  const { startsAt, headBranch, remote, forkHeadRef } = workspace
  const sentences = [
    isNew && `Your worktree is on a new branch that starts at ${startsAt}.`,
    headBranch && `The pull request's own branch is ${headBranch} on ${remote}.`,
    forkHeadRef && `The pull request's present head was fetched to ${forkHeadRef}, and is not checked out.`,
  ]
  return sentences.filter(Boolean).join(' ')
}
