/*
 * Turns what can go wrong around a commit into plain values, and those values into text. A thrown
 * error passes through readCommitFailure to a CommitFailure, which commitFailureText words for the
 * person. Before a commit, findCommitBlock derives a CommitBlock from the present facts, and
 * commitBlockText words that. Nothing here keeps state, so both kinds can be worked out again at
 * any time.
 */
import type { PausedOperationType } from '#common/git/status.ts'
import { recordOf, textOf, textsOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { gitErrorText, leftLockOf, stagedChangesText } from '#ui/work/git/git-error-text.ts'
import { operationNameKeys } from '#ui/work/git/worktree-git-state.ts'
import type { StagingModel } from '../staging/staging-model.ts'

export type CommitFailure =
  | { kind: 'index-locked' | 'head-changed' | 'cancelled' }
  /** `message`: names the files, where they are known. */
  | { kind: 'index-changed'; message: string | undefined }
  | { kind: 'hook-failed'; output: string; truncated: boolean }
  | { kind: 'trash-failed'; remaining: readonly string[] }
  | { kind: 'other'; message: string }

/**
 * Codes that carry no further data. The `undefined` in the type makes the reader handle codes that
 * aren't listed here.
 */
const plainKinds: Readonly<Record<string, 'index-locked' | 'head-changed' | 'cancelled' | undefined>> = {
  INDEX_LOCKED: 'index-locked',
  HEAD_CHANGED: 'head-changed',
  CANCELLED: 'cancelled',
}

export function readCommitFailure(t: Translator, error: unknown): CommitFailure {
  if (error instanceof CodedError) {
    const { output, truncated, remaining } = recordOf(error.data) ?? {}
    if (error.code === 'INDEX_CHANGED') return { kind: 'index-changed', message: stagedChangesText(t, error) }
    const kind = plainKinds[error.code]
    // Where leftLockOf finds something, the plain kind would lose it. Such an error falls through
    // to 'other', whose text gitErrorText makes from the whole error.
    if (kind && !leftLockOf(error)) return { kind }
    if (error.code === 'COMMIT_HOOK_FAILED') {
      return { kind: 'hook-failed', output: textOf(output) ?? '', truncated: truncated === true }
    }
    if (error.code === 'TRASH_FAILED') {
      return { kind: 'trash-failed', remaining: textsOf(remaining) }
    }
  }
  return { kind: 'other', message: gitErrorText(t, error) }
}

/** The person closed a question that the commit had to ask. */
export const isDismissedPrompt = (error: unknown): boolean =>
  error instanceof CodedError && error.code === 'GPG_CANCELLED'

/**
 * Has no entry for 'other' and 'trash-failed'. commitFailureText returns before its lookup for
 * these two, so a new kind needs either an entry here or a return there.
 */
const reasonKeys = {
  'index-locked': 'git.error.indexLocked',
  'index-changed': 'changesOverlay.commitIndexChanged',
  'head-changed': 'changesOverlay.commitHeadChanged',
  'hook-failed': 'changesOverlay.commitHookFailed',
  cancelled: 'changesOverlay.commitCancelled',
} as const satisfies Partial<Record<CommitFailure['kind'], PlainMessageKey>>

export function commitFailureText(t: Translator, failure: CommitFailure): string {
  if (failure.kind === 'other') return failure.message
  if (failure.kind === 'trash-failed') return failure.remaining.join(', ')
  // A missing or empty message falls back to the general text for a changed index.
  return (failure.kind === 'index-changed' && failure.message) || t(reasonKeys[failure.kind])
}

export type CommitBlock =
  | { reason: 'staging' | 'conflicts' | 'staged' | 'message' | 'dirty' }
  | { reason: 'operation'; operation: PausedOperationType }

interface CommitFacts {
  staging: StagingModel
  isStaging: boolean
  operation: PausedOperationType | undefined
  /** Something that the person typed into a file isn't saved. */
  hasUnsavedEdits: boolean
  message: string
  /** A commit is amended, which needs no further changes. */
  amends: boolean
}

/** Why nothing can be committed now: first what the person has to wait for or settle, then what is still missing. */
export function findCommitBlock(facts: CommitFacts): CommitBlock | null {
  const { staging, isStaging, operation, hasUnsavedEdits, message, amends } = facts
  if (isStaging) return { reason: 'staging' }
  if (staging.conflicted.size > 0) return { reason: 'conflicts' }
  if (operation) return { reason: 'operation', operation }
  if (hasUnsavedEdits) return { reason: 'dirty' }
  // With nothing staged, an amended commit still goes on to the check of its message. So a count
  // of 0 with `amends` and the message 'Earlier' gives null, and without `amends` it gives
  // 'staged'.
  if (staging.stagedCount === 0 && !amends) return { reason: 'staged' }
  return message.trim() === '' ? { reason: 'message' } : null
}

const blockKeys = {
  staging: 'changesOverlay.commitNeedsStagingDone',
  conflicts: 'changesOverlay.conflictsNeedResolving',
  staged: 'changesOverlay.commitNeedsStaged',
  message: 'changesOverlay.commitNeedsMessage',
  dirty: 'changesOverlay.commitNeedsSave',
} as const

export const commitBlockText = (t: Translator, block: CommitBlock): string =>
  block.reason === 'operation'
    ? t('changesOverlay.commitNeedsOperationDone', { operation: t(operationNameKeys[block.operation]) })
    : t(blockKeys[block.reason])
