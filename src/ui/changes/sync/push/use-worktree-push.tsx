import { useMutation } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import type { PushForceRequiredData } from '#common/git/error-codes.ts'
import type { PublishTarget, PushOptions } from '#common/git/network.ts'
import { finiteNumberOf, textOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf, errorDataOf, gitOutputOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { gitWriteOptions } from '#ui/work/git/git-writes.ts'
import { ForcePushDialog } from './force-push-dialog.tsx'
import { PublishDialog } from './publish-dialog.tsx'

/** Under which name a branch is to be published, and whether that takes the place of the upstream that it has. */
export interface PublishChoice {
  branch: string
  replaceUpstream: boolean
}

interface WorktreePushOptions {
  /** Asks at once where the branch is to go. */
  publish?: PublishChoice
  onError: (cause: unknown) => void
}

export interface WorktreePush {
  /** Pushes the branch, and asks for what it needs. Settles once git has answered, or the person is asked. */
  pushClick: () => Promise<void>
  /** Asks first, and then replaces the remote branch. */
  forcePush: (request: ForcePushRequest) => void
  publishTo: (choice: PublishChoice) => void
  isPushing: boolean
  dialog: ReactNode
}

export type ForcePushRequest = PushForceRequiredData & { rebased?: boolean }

type Question = ({ kind: 'force' } & ForcePushRequest) | ({ kind: 'publish' } & PublishChoice)

const readForceData = (err: unknown): PushForceRequiredData => {
  const { branch, ahead, behind } = errorDataOf(err)
  return { branch: textOf(branch) ?? '', ahead: finiteNumberOf(ahead) ?? 0, behind: finiteNumberOf(behind) ?? 0 }
}

/** The remote has a branch of that name, with other commits. */
const isTaken = (err: unknown): boolean => errorCodeOf(err) === 'PUSH_LEASE_REJECTED'

/** Pushes a worktree's branch: git's refusals turn into the questions that lead on. */
export function useWorktreePush(path: string, { publish, onError }: WorktreePushOptions): WorktreePush {
  const t = useTranslation()
  const { git } = useBackendClient()
  const [question, ask] = useState<Question | null>(publish ? { kind: 'publish', ...publish } : null)
  const [publishFailure, setPublishFailure] = useState<string>()
  const { mutateAsync, isPending } = useMutation({
    ...gitWriteOptions(path, (options: PushOptions | undefined) => git.push(path, ...(options ? [options] : []))),
    // Nothing but the button that goes shows it.
    onSuccess: () => announceText(t('sync.announce.push')),
  })

  async function publishAnew() {
    const [status, target] = await Promise.all([git.status(path), git.getPublishTarget(path)])
    // A branch whose upstream is gone was somewhere: the person says where it goes now.
    if (status.upstreamMissing || !target) {
      ask({ kind: 'publish', branch: status.branch, replaceUpstream: status.upstream !== null })
      return
    }
    try {
      await mutateAsync({ publish: true })
    } catch (err) {
      if (!isTaken(err)) throw err
      setPublishFailure(t('sync.publishTaken', { remote: target.remote, branch: target.branch }))
      ask({ kind: 'publish', branch: target.branch, replaceUpstream: false })
    }
  }
  async function pushClick() {
    try {
      await mutateAsync(undefined)
    } catch (err) {
      const code = errorCodeOf(err)
      if (code === 'PUSH_FORCE_REQUIRED') return ask({ kind: 'force', ...readForceData(err) })
      if (code !== 'PUSH_NO_UPSTREAM') return onError(err)
      await publishAnew().catch(onError)
    }
  }
  /** The branch that the person was asked about: an agent may have checked out another one meanwhile. */
  async function replaceRemote(branch: string) {
    try {
      await mutateAsync({ branch, force: true })
    } catch (err) {
      onError(err)
    }
    ask(null)
  }
  async function publishAs(target: PublishTarget) {
    setPublishFailure(undefined)
    try {
      await mutateAsync({ publish: target })
      ask(null)
    } catch (err) {
      const reasons = [errorMessage(err), gitOutputOf(err)].filter(Boolean).join(': ')
      setPublishFailure(isTaken(err) ? t('sync.publishTaken', { ...target }) : reasons)
    }
  }

  return {
    pushClick,
    forcePush: (request) => ask({ kind: 'force', ...request }),
    publishTo(choice) {
      setPublishFailure(undefined)
      ask({ kind: 'publish', ...choice })
    },
    isPushing: isPending,
    dialog:
      question?.kind === 'force' ? (
        <ForcePushDialog
          {...question}
          open
          pending={isPending}
          onClose={() => ask(null)}
          onConfirm={() => void replaceRemote(question.branch)}
        />
      ) : (
        question && (
          <PublishDialog
            path={path}
            branch={question.branch}
            replaceUpstream={question.replaceUpstream}
            pending={isPending}
            failure={publishFailure}
            onPublish={(target) => void publishAs(target)}
            onClose={() => ask(null)}
          />
        )
      ),
  }
}
