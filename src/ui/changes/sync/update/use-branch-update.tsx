/*
 * Carries out the steps of a branch update and joins three sources into one picture of it: the
 * back end's sync status, the last failed run, and the reducer's own state. Every step that
 * changes the branch here goes through one gate, except a plain push, so two of them never
 * overlap; the gate marks the view busy, reports a failure and then lets the newest status in. An
 * update is prepared first, then applied and perhaps pushed under a lease, and a pushed one leaves
 * a record by which it can be taken back. The returned object carries that state together with the
 * callbacks and the plan of actions.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useReducer, useRef, useState } from 'react'
import type {
  FailedSyncRun,
  SyncOperation,
  SyncProgressEvent,
  SyncResolution,
  SyncRunAnswer,
  SyncRunSummary,
  SyncStatus,
} from '#common/git/branch-sync.ts'
import type { PushLease } from '#common/git/network.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useGitPublishTarget } from '#ui/work/git/git-reads.ts'
import { useSyncRun } from '#ui/work/git/git-writes.ts'
import { useKeyedPageValue } from '#ui/changes/data/keyed-page-value.ts'
import {
  useModelStatus,
  useSyncDetect,
  useSyncReview,
  useSyncStatus,
  type BranchComparison,
} from '#ui/work/git/sync-reads.ts'
import { useUndoPushRetry } from '#ui/changes/data/undo-push.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import type { WorktreePush } from '../push/use-worktree-push.tsx'
import { publishedUpstreamOf } from '#ui/work/git/branch-summary.ts'
import { planUpdateActions, type ActionPlan, type UpdateAction } from './action-plan.ts'
import { undoPushOf, type UndoPushRetry } from './leases.ts'
import {
  isLeaseRefusal,
  prepareUpdate,
  pushApplied,
  readLeaseTarget,
  remoteChanged,
  retryUndoPush,
  undoPush,
  type StepParts,
  updateFailureText,
} from './update-steps.ts'
import { initialUpdateState, updateReducer, type BusyStep, type UpdateState } from './update-state.ts'

/** A push of an applied update that failed, though nobody pushed in between. The next try goes by the same lease. */
interface FailedPush {
  worktreePath: string
  /**
   * The record is stored by worktree path alone, so the branch and the result tell whether it
   * still belongs to what is being pushed.
   */
  branch: string
  /**
   * The lease as it was before the failed push. One read afresh would accept whatever has reached
   * the remote in the meantime.
   */
  lease: PushLease
  resultSha: string
}

interface BranchUpdateOptions {
  path: string
  branch: string
  detection: BranchComparison | undefined
  preferredOperation: SyncOperation
  /** In place of what the branch's target has. */
  showsLast: boolean
  /** Where there is no lease to push by. */
  plainPush: WorktreePush
}

export interface BranchUpdate extends UpdateState {
  /** What the branch is updated from, as far as that is known. */
  shownBase: string | null
  status: SyncStatus | undefined
  plan: ActionPlan | undefined
  published: boolean
  /**
   * Also true for a branch that isn't published yet but has a place to be published to.
   */
  canPush: boolean
  /** A model can decide conflicts. */
  hasModel: boolean
  /** Git expects conflicts with the chosen base. */
  willConflict: boolean
  /** How the conflicts of the prepared result were decided. */
  resolutions: readonly SyncResolution[]
  summary: SyncRunSummary | undefined
  /** What the run under way, or the last one, met. */
  progress: readonly SyncProgressEvent[]
  /** Somebody else works on the branch, such as another window. */
  isLocked: boolean
  run: () => void
  /**
   * Only asks for the end; the step under way ends by its own answer or error.
   */
  stop: () => void
  discard: () => void
  perform: (action: UpdateAction) => void
  pickBase: (ref: string) => void
  chooseOperation: (operation: SyncOperation) => void
  choosePushAfterUpdate: (push: boolean) => void
  chooseAi: (ai: boolean) => void
}

/** Brings a branch up to date, and takes that back: everything that a person does with it, one thing at a time. */
export function useBranchUpdate(options: BranchUpdateOptions): BranchUpdate {
  const { path, branch, detection, preferredOperation, showsLast, plainPush } = options
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: status } = useSyncStatus(path, branch)
  const hasModel = useModelStatus().data?.configured === true
  const workingTree = useWorktreeStatus(path)
  const { data: publishTarget } = useGitPublishTarget(path)
  const { mutateAsync: runSync } = useSyncRun(path)
  // Kept outside the reducer, by path and branch, so the rest of a half-done undo doesn't hang on
  // this view's state.
  const { retry, setRetry } = useUndoPushRetry<UndoPushRetry>(path, branch)
  const [failedPush, setFailedPush] = useKeyedPageValue<FailedPush>(path, 'failed-push')
  /** Null since this page began another, or let go of it. */
  const [ownRun, keepRun] = useKeyedPageValue<FailedSyncRun | null>(`${path}\0${branch}`, 'sync-run')
  // Built once, on the first render: later values of preferredOperation and showsLast don't reach
  // the state.
  const [state, dispatch] = useReducer(updateReducer, null, () =>
    initialUpdateState(preferredOperation, { passesOthers: !showsLast }),
  )
  const [progress, setProgress] = useState<readonly SyncProgressEvent[]>([])
  // A ref, because two clicks before the next render would both still see the busy state as null.
  const isBusy = useRef(false)
  /** The person has stopped the run under way, which may still wait for a remote. */
  const isStopped = useRef(false)

  const defaultBase = detection?.target ?? null
  const shownBase = state.base ?? defaultBase
  // Null as well until the working tree has been read, so the branch counts as unpublished until
  // then.
  const publishedTo = workingTree ? publishedUpstreamOf(workingTree, defaultBase) : null
  const published = publishedTo !== null
  const canPush = published || Boolean(publishTarget)
  // A published branch is measured by its working tree status, an unpublished one by its distance
  // from its own target.
  const hasCommits = published ? (workingTree?.ahead ?? 0) > 0 : (detection?.ahead ?? 0) > 0

  const isFree = state.busy === null
  // A status that arrives during a step waits: when the step ends, isFree changes and the effect
  // runs again with the latest one.
  useEffect(() => {
    if (status && isFree) dispatch({ type: 'status', status, defaultBase })
  }, [status, isFree, defaultBase])
  // Why a run failed holds for the branch as it was then, also in a view, or a page, that didn't see the run.
  const head = workingTree?.head
  // Undefined means that this page knows of no run, so the back end's record counts. Null hides
  // that record, which may still tell of a failure that a newer run or a discard has done away
  // with.
  const failedRun = ownRun === undefined ? status?.failedRun : ownRun
  // With a failure noted at head a1, a new commit that moves the head to b2 makes it void.
  const failedAnswer = failedRun?.head === head ? failedRun?.answer : undefined
  // The head must be known first, or a failure would vanish just because the working tree is still
  // being read. Ending the failure sets the view to idle, which makes this false again.
  const isFailureOver = state.view === 'failed' && isFree && head !== undefined && !failedAnswer
  useEffect(() => {
    if (failedAnswer || isFailureOver) dispatch({ type: 'run-ended', answer: failedAnswer ?? null })
  }, [failedAnswer, isFailureOver])
  useEffect(
    () =>
      client.events.onSyncProgress(({ repoPath, branch: name, ...event }) => {
        // Events come for other worktrees and branches too. The updater form keeps events that
        // arrive before the next render.
        if (repoPath === path && name === branch) setProgress((before) => [...before, event])
      }),
    [client, path, branch],
  )

  const parts: StepParts = {
    client,
    queryClient,
    t,
    path,
    branch,
    remoteMoved() {
      for (const queryKey of [queryKeys.gitBranches(path), queryKeys.gitStatus(path), queryKeys.syncStatusRoot(path)])
        void queryClient.invalidateQueries({ queryKey })
    },
  }

  const reportFailure = (action: BusyStep['action'] | 'stop', cause: unknown) =>
    void toast.error({
      title: t(`sync.update.failed.${action}`),
      message: updateFailureText(t, cause),
      cause,
      context: { branch },
    })

  /** One action at a time; a failure is told, and the view stays usable. */
  async function during(busy: BusyStep, work: () => Promise<void>) {
    // A second step is dropped, not queued.
    if (isBusy.current) return
    isBusy.current = true
    // Reset for each step, or an earlier stop would silence the failures of this one.
    isStopped.current = false
    dispatch({ type: 'busy', busy })
    try {
      await work()
    } catch (err) {
      // After a stop an error is what was asked for, so nobody is told.
      if (!isStopped.current) reportFailure(busy.action, err)
    } finally {
      isBusy.current = false
      // A run has had it read anew itself.
      if (busy.action !== 'run')
        await queryClient.invalidateQueries({ queryKey: queryKeys.syncStatusRoot(path) }).catch(() => {})
      // Comes after the status has been read anew, since it sets off the adoption of the status;
      // earlier, that could take the answer from before the step.
      dispatch({ type: 'busy', busy: null })
    }
  }
  // Changes only what is shown; the gate stays closed and the action stays the same.
  const changePhase = (action: BusyStep['action'], phase: BusyStep['phase']) =>
    dispatch({ type: 'busy', busy: { action, phase } })

  async function run() {
    const base = shownBase
    if (base === null) return
    const push = state.pushAfterUpdate && published
    await during({ action: 'run', phase: 'preparing' }, async () => {
      setProgress([])
      // Null rather than undefined, so that the back end's record of an earlier failure is hidden
      // as well.
      keepRun(null)
      // Where the base is the branch's own place on the remote, as when origin/topic updates
      // topic, no lease is asked for: that place is then the source of the update.
      const { localSha } = await prepareUpdate(parts, base, {
        push,
        publishedTo: base === publishedTo ? null : publishedTo,
      })
      // The stop may have come while the remote was being fetched. The run hasn't begun yet, so it
      // must not begin now.
      if (isStopped.current) return
      const ai = state.ai && hasModel
      const answer = await runSync({ type: state.operation, target: base, ...(ai && { ai }), ...(push && { push }) })
      // Noted with the head from before the run, so the failure lapses as soon as the branch has
      // another one.
      if (answer.status === 'failed') keepRun({ answer, head: localSha })
      dispatch({ type: 'run-ended', answer })
      announceText(t(`sync.update.announce.${outcomeOf(answer)}`, { base }))
    })
  }

  async function pushResult(resultSha: string, previousSha: string | undefined, action: BusyStep['action']) {
    const isRetry = failedPush?.branch === branch && failedPush.resultSha === resultSha
    // A retry goes by the old lease even though a newer one could be read. Without a published
    // branch there is none, and the plain push takes over.
    const lease = isRetry ? failedPush.lease : published ? await readLeaseTarget(parts) : undefined
    if (!lease) return plainPush.pushClick()
    changePhase(action, 'pushing')
    try {
      await pushApplied(parts, resultSha, lease)
      setFailedPush(undefined)
      if (previousSha) dispatch({ type: 'undo-push', undoPush: undoPushOf(lease, resultSha, previousSha) })
    } catch (err) {
      // A refused lease is of no more use, so the next try reads a new one. After any other
      // failure it is kept for that try.
      setFailedPush(isLeaseRefusal(err) ? undefined : { worktreePath: path, branch, lease, resultSha })
      throw err
    }
  }

  async function apply(action: 'apply' | 'applyPush', { resultSha, previousSha, pushAfterUpdate = false }: SyncStatus) {
    await client.sync.apply(path, branch, resultSha, pushAfterUpdate)
    // Set before any push, so that a push that fails doesn't hide that the branch itself has been
    // updated.
    dispatch({ type: 'view', view: 'applied' })
    if (!resultSha || action === 'apply') return
    // Goes by what was stored with the prepared result, not by the present checkbox. Only if the
    // back end was not told to push does this side do it.
    if (!pushAfterUpdate) return pushResult(resultSha, previousSha, action)
    // The back end has pushed, by the lease that it took when the result was prepared.
    const after = await client.sync.status(path, branch)
    if (after.pushOutcome !== 'pushed') {
      throw after.pushOutcome === 'remote-changed' ? remoteChanged(t) : new Error(after.pushError)
    }
    // Read after the push, as the undo needs to know the place on the remote that now holds the
    // result.
    const lease = await readLeaseTarget(parts)
    if (lease && previousSha) {
      dispatch({ type: 'undo-push', undoPush: undoPushOf(lease, resultSha, previousSha) })
    }
  }

  function perform(action: UpdateAction): void {
    // Before anything is applied there is no result to hold a lease for, so this is a plain push,
    // outside the gate.
    if (action === 'push' && state.view !== 'applied') return void plainPush.pushClick()
    if (action === 'retryUndoPush') {
      // A pending or rejected retry is not tried again; only a status of retry is.
      if (retry?.status !== 'retry' || !canPush) return
      return void during({ action, phase: 'pushing' }, () => retryUndoPush(parts, retry, setRetry))
    }
    if (action === 'undoPush') {
      const { undoPush: record } = state
      if (!record) return
      return void during({ action, phase: 'rollingBack' }, async () => {
        try {
          await undoPush(parts, record, {
            keepRetry: setRetry,
            onUndone() {
              // The branch is back, but the prepared result still exists and can be applied again.
              // What follows concerns the remote alone.
              dispatch({ type: 'view', view: 'prepared' })
              changePhase(action, 'pushing')
            },
          })
        } finally {
          // Dropped however it ends. If the branch was already back, the retry holds what is still
          // to be done on the remote.
          dispatch({ type: 'undo-push', undoPush: null })
        }
      })
    }
    const phase = action === 'undoApply' ? 'rollingBack' : action === 'push' ? 'pushing' : 'applying'
    void during({ action, phase }, async () => {
      const { resultSha, previousSha } = status ?? {}
      // Thrown inside the gate, so that it is told like any other failure.
      if (!status || !resultSha) throw new Error(t('sync.update.localBranchChanged'))
      if (action === 'push') return pushResult(resultSha, previousSha, action)
      if (action !== 'undoApply') return apply(action, status)
      await client.sync.undoApply(path, branch, resultSha)
      dispatch({ type: 'view', view: 'prepared' })
      dispatch({ type: 'undo-push', undoPush: null })
    })
  }

  // Predicts conflicts only before a run; afterwards the run's own answer counts.
  const { data: outlook } = useSyncDetect(path, state.base, {
    enabled: state.view === 'idle',
    operation: state.operation,
  })
  // Only a prepared result that a model worked on has decisions to look through.
  const isPrepared = state.view === 'prepared' && status?.ai === true
  const { data: review } = useSyncReview(path, branch, isPrepared ? status.resultSha : undefined)
  return {
    ...state,
    shownBase,
    status,
    hasModel,
    willConflict: outlook?.conflicts === true,
    published,
    canPush,
    resolutions: review?.resolutions ?? [],
    summary: review?.summary,
    progress,
    isLocked: isFree && status?.locked === true,
    plan: planUpdateActions(state.view, {
      canPush,
      pushAfterUpdate: state.pushAfterUpdate,
      published,
      pushAvailable: hasCommits,
      status,
      undoPushAvailable: state.undoPush !== null,
      undoPushRetry: retry?.status === 'retry',
    }),
    run: () => void run(),
    stop() {
      // Set before the requests go out, so an error that they cause in the running step is already
      // expected. Stopping bypasses the gate, which is closed at that moment.
      isStopped.current = true
      // Both are asked, as the run may be waiting for a remote or already be at work on the
      // branch.
      Promise.all([client.git.stopRemoteWork(path), client.sync.stop(path)]).catch((err: unknown) =>
        reportFailure('stop', err),
      )
    },
    discard: () =>
      void during({ action: 'discard', phase: 'discarding' }, async () => {
        // Comes first: if it fails, the result stays in view and nothing is forgotten.
        await client.sync.abort(path, branch)
        keepRun(null)
        dispatch({ type: 'run-ended', answer: null })
      }),
    perform,
    // The branch's own target is stored as null, so the choice follows that target should it
    // change.
    pickBase: (ref) => dispatch({ type: 'base', base: ref === defaultBase ? null : ref }),
    chooseOperation: (operation) => dispatch({ type: 'operation', operation }),
    chooseAi: (ai) => dispatch({ type: 'ai', ai }),
    choosePushAfterUpdate: (pushAfterUpdate) => dispatch({ type: 'push-after-update', pushAfterUpdate }),
  }
}

const outcomeOf = ({ status }: SyncRunAnswer) =>
  status === 'prepared' || status === 'up-to-date' || status === 'stopped' ? status : 'failed'
