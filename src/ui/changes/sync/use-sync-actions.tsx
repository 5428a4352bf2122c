/*
 * Runs the fetches, pulls and pushes of one worktree and tells how its branch stands to its
 * remotes. Several reads are merged into `remote`, which supplies the counts for a forced push and
 * the upstream for the tips. `run` is the one entry for all actions: it sends a forced push
 * straight to `push` and the rest through `quick`. `report` turns a failure into a toast whose
 * retry calls `run` again with the same action.
 */
import type { StatusAnswer } from '#common/git/status.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { useGitPublishTarget } from '#ui/work/git/git-reads.ts'
import { fetchAnew, noteFetched, retryFailedFetch } from '../data/remote-fetches.ts'
import { useSyncStatus, type BranchComparison } from '#ui/work/git/sync-reads.ts'
import { useRemoteNames } from '#ui/work/git/upstream-picker.tsx'
import { useWorktreePush, type WorktreePush } from './push/use-worktree-push.tsx'
import { readRemoteState, type RemoteAction, type RemoteState } from '#ui/work/git/remote-state.ts'
import { namesakeOf, syncTips, type SyncTips } from './status/sync-tips.ts'
import { usePull } from '#ui/work/git/git-update.ts'
import { missedSinceUpdate } from './update/update-state.ts'
import { useQuickActions, type QuickActionState } from './status/use-quick-action.ts'

export type SyncAction = RemoteAction | 'fetch'

export interface SyncActions {
  status: StatusAnswer
  target: string | null
  remotes: readonly string[]
  /** Known to have none. */
  hasNoRemote: boolean
  remote: RemoteState
  /** The branch's like on the remote, which it doesn't follow. */
  namesake: string | null
  /** The branch holds its last update, and there is nothing newer to update from. */
  canUndoUpdate: boolean
  /** The branch has changed since its last update, whose view no longer pushes then. */
  hasLeftUpdate: boolean
  tips: SyncTips
  push: WorktreePush
  run: (action: SyncAction) => void
  stateOf: (action: SyncAction) => QuickActionState
  busy: boolean
}

const titleKeys = {
  fetch: 'sync.failed.fetch',
  pull: 'sync.failed.pull',
  push: 'dashboard.preview.worktree.pushFailed',
  publish: 'dashboard.preview.worktree.pushFailed',
  'force-push': 'dashboard.preview.worktree.pushFailed',
} as const satisfies Record<SyncAction, string>

/** The traffic between a worktree's branch and its remotes. */
export function useSyncActions(
  { path, repoId }: Pick<ChangesWorktree, 'path' | 'repoId'>,
  status: StatusAnswer,
  detection: BranchComparison | undefined,
): SyncActions {
  const t = useTranslation()
  const { git } = useBackendClient()
  const names = useRemoteNames(path)
  // Names that aren't known yet count as no remotes here. `hasNoRemote` reads `names` itself, so
  // that an unknown list isn't taken for an empty one.
  const remotes = names ?? []
  const { data: publishTarget } = useGitPublishTarget(path)
  // A detached checkout has no branch to compare, so the read is given none and stays disabled.
  const { data: syncStatus } = useSyncStatus(path, status.detached ? undefined : status.branch, {
    enabled: !status.detached,
  })
  const target = detection?.target ?? null
  const remote = readRemoteState({ status, target, syncStatus, hasRemote: remotes.length > 0 })
  const { ahead, behind, rebased } = remote

  const report = (action: SyncAction, cause: unknown) =>
    toast.error({
      title: t(titleKeys[action]),
      cause,
      context: { branch: status.branch },
      retry: { run: () => run(action), effect: 'in-place' },
    })
  const quick = useQuickActions<SyncAction>(report)
  const pull = usePull(path)
  const push = useWorktreePush(path, {
    onError(cause) {
      report('push', cause)
      // Git refuses a push when somebody else was faster. Then the next step is a pull.
      fetchAnew(git, repoId)
    },
  })

  function run(action: SyncAction): void {
    // Returns before `quick.run`, so `quick` doesn't track a forced push. That is one reason why
    // `busy` asks `push.isPushing` too.
    if (action === 'force-push') return push.forcePush({ branch: status.branch, ahead, behind, rebased })
    void quick.run(action, async () => {
      // Leaves `push` and `publish`, which share one click handler. The failed fetch is retried
      // only once that click has resolved; a rejection skips it.
      if (action !== 'pull' && action !== 'fetch') {
        await push.pushClick()
        return retryFailedFetch(git, repoId, remotes)
      }
      // Git has to finish before the fetch is noted, or a failed one would be recorded as done. A
      // pull is noted as a fetch too, but only an explicit fetch is announced.
      await (action === 'pull' ? pull() : git.fetch(path))
      noteFetched(repoId)
      if (action === 'fetch') announceText(t('sync.announce.fetch'))
    })
  }
  return {
    status,
    target,
    remotes,
    hasNoRemote: names?.length === 0,
    remote,
    namesake: namesakeOf(publishTarget),
    canUndoUpdate: syncStatus?.state === 'resolved' && missedSinceUpdate(syncStatus) === 0,
    hasLeftUpdate: syncStatus?.state === 'modified',
    tips: syncTips(t, { ...status, upstream: remote.upstream ?? remote.goneUpstream, publishTarget, remotes }),
    push,
    run,
    stateOf: quick.stateOf,
    busy: quick.busy || push.isPushing,
  }
}
