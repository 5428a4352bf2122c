import type { SeenFiles } from '#common/git/seen-files.ts'
import type { CommitOptions } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { asShown } from '#ui/work/git/seen-files.ts'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import type { StagingModel } from '../staging/staging-model.ts'
import { workingTreeStateOf } from '../staging/working-tree-state.ts'
import { commitFailureText, isDismissedPrompt, readCommitFailure, type CommitFailure } from './commit-failure.ts'
import { changeCommitDraft } from './commit-drafts.ts'
import {
  amendedCommits,
  commitMessages,
  dropAmendedMessage,
  writeAmendedCommit,
  writeCommitMessage,
} from './commit-messages.ts'

export interface CommitPorts {
  git: Pick<BackendClient['git'], 'commit'>
  t: Translator
  worktree: { resourceId: string; path: string }
  message: string
  /** Undefined before the first commit. */
  lastSha: string | undefined
  /** The staged files as they are on screen. */
  staging: StagingModel
  readSeen: () => SeenFiles | undefined
  /** Undefined when git doesn't say. */
  isHeadPushed: () => Promise<boolean | undefined>
  confirmAmendPushed: () => Promise<boolean>
  setCommitInFlight: (inFlight: boolean) => void
  say: (text: string) => void
  onCommitted: (fileCount: number) => void
  /** Told of each failure that is shown. */
  onFailed: (failure: CommitFailure) => void
}

/** Commits what the person saw, or says why not. The message stays until it is committed. */
export async function commitChanges(ports: CommitPorts): Promise<void> {
  const { git, t, worktree, message, staging, say, setCommitInFlight } = ports
  const { resourceId, path } = worktree
  const amend = amendedCommits.read()[resourceId]
  const { stagedCount, byPath, staged } = staging
  const options: CommitOptions = {
    expected: {
      stagedPaths: [...byPath].flatMap(([file, state]) => (state === false ? [] : [file])),
      ...(amend && { headSha: amend.sha }),
      files: asShown(staged, (file) => byPath.get(file) !== true, ports.readSeen()),
    },
    ...(amend && { amend: true }),
  }
  if (amend && (await ports.isHeadPushed()) !== false && !(await ports.confirmAmendPushed())) return
  // Somebody pressed the button again while that was looked up.
  if (workingTreeStateOf(path).read().isCommitting) return

  const finish = () => {
    // Another window may have begun the next one meanwhile, or the person, if they were told that this one failed.
    const isNextBegun = commitMessages.read()[resourceId] !== message
    if (!isNextBegun) writeCommitMessage(resourceId, '')
    if (amend && amendedCommits.read()[resourceId]?.sha === amend.sha) writeAmendedCommit(resourceId, null)
    changeCommitDraft(resourceId, { failure: null, unanswered: null })
    if (!isNextBegun) ports.onCommitted(stagedCount)
    say(amend ? t('changesOverlay.amended') : t('changesOverlay.committed', { count: stagedCount }))
  }

  setCommitInFlight(true)
  changeCommitDraft(resourceId, { failure: null })
  try {
    await git.commit(path, message.trim(), options)
    finish()
  } catch (error) {
    if (isDismissedPrompt(error)) return
    const failure = readCommitFailure(t, error)
    if (failure.kind === 'cancelled') return say(t('changesOverlay.commitCancelled'))
    // Chosen again, another commit would get the message of the one before.
    if (failure.kind === 'head-changed' && amend) {
      dropAmendedMessage(resourceId, amend)
      writeAmendedCommit(resourceId, null)
    }
    changeCommitDraft(resourceId, {
      failure,
      ...(!isDefiniteRefusal(error) && { unanswered: { message, after: ports.lastSha, finish } }),
    })
    const reason = commitFailureText(t, failure)
    say(failure.kind === 'hook-failed' ? reason : t('changesOverlay.commitFailed', { reason }))
    ports.onFailed(failure)
  } finally {
    setCommitInFlight(false)
  }
}
