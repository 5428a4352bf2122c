/*
 * Turns the git operations on one worktree's files into callbacks that components can call. The
 * hook builds a staging service from the backend client, the query cache and a state record that
 * is looked up by worktree path, so every panel on that path reads the same busy paths and pending
 * questions. Actions that need an answer go through that record, and the returned dialogs take
 * them from there.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useId, useMemo, type ReactNode } from 'react'
import type { StatusAnswer } from '#common/git/status.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { keptEditsOf } from '#ui/changes/edits/kept-edits.ts'
import { readSeenFiles } from '#ui/work/git/seen-files.ts'
import type { WorkingTreeActions } from '../working-tree-actions.ts'
import { ConfirmationDialogs } from './confirmation-dialogs.tsx'
import { buildStagingModel, createStageStates } from './staging-model.ts'
import { createStagingService } from './staging-service.ts'
import { dropQuestionsOf, workingTreeStateOf } from './working-tree-state.ts'

interface WorkingTree {
  actions: WorkingTreeActions
  /** What the person is asked on the way. */
  questions: ReactNode
}

/** What a panel lets a person do to the files of its worktree. */
export function useWorkingTree(
  worktreePath: string,
  status: StatusAnswer | undefined,
  edits: EditController | null,
): WorkingTree {
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const t = useTranslation()
  const owner = useId()
  const state = workingTreeStateOf(worktreePath)
  const { busy, isCommitting, pending } = usePageValue(state)
  // Runs on unmount and when the path leads to another record. It reads the record afresh, because
  // the `pending` of this render may be stale by then, and it clears the slots of this owner
  // alone, so that a second panel keeps its questions.
  useEffect(
    () => () => state.set({ ...state.read(), pending: dropQuestionsOf(state.read().pending, owner) }),
    [state, owner],
  )

  const service = useMemo(
    () =>
      createStagingService({
        git,
        repoPath: worktreePath,
        owner,
        state,
        // Read from the cache at call time, so a new status answer doesn't rebuild the service. It
        // is undefined while nothing is cached.
        readStatus: () => queryClient.getQueryData<StatusAnswer>(queryKeys.gitStatus(worktreePath)),
        refreshStatus: () => queryClient.refetchQueries({ queryKey: queryKeys.gitStatus(worktreePath), exact: true }),
        readSeen: () => readSeenFiles(queryClient, worktreePath),
        edits,
        listUnsaved: () => keptEditsOf(worktreePath).listOpen(),
        t,
        say: announceText,
        warn: (title) => toast.warning({ title }),
        fail: (title, cause) => toast.error({ title, message: null, cause }),
      }),
    [git, worktreePath, owner, state, queryClient, edits, t],
  )
  const staging = useMemo(() => buildStagingModel(status), [status])
  // Git swaps the meaning of ours and theirs during a rebase, so the question about replacing a
  // side has to carry this.
  const isRebasing = status?.operation === 'rebase'
  // Each action under way has its own list: [['a'], ['a', 'b']] gives a and b, and a stays busy
  // when the first action ends.
  const stagingBusy = useMemo(() => new Set(busy.flat()), [busy])
  const actions = useMemo<WorkingTreeActions>(
    () => ({
      staging,
      stagingBusy,
      stageStateOf: createStageStates(staging, stagingBusy),
      commitInFlight: isCommitting,
      // Spreads the latest record and not the rendered one, which would undo changes to `busy` or
      // `pending` made since.
      setCommitInFlight: (inFlight) => state.set({ ...state.read(), isCommitting: inFlight }),
      onStage: (paths) => void service.stage(paths),
      onUnstage: (paths) => void service.unstage(paths),
      onToggleStage: (paths) => void service.toggle(paths),
      onDiscard: (paths, from) => service.askToDiscard(paths, from),
      onDelete: (paths) => service.askToDelete(paths),
      onResolveSide: (paths, side) => service.askToReplace(paths, side, isRebasing),
      // The promise's own resolver goes into the question, so the caller waits until something
      // calls `answer`.
      confirmAmendPushed: () => new Promise((answer) => service.ask('amend', { answer })),
    }),
    [staging, stagingBusy, isRebasing, isCommitting, state, service],
  )
  return { actions, questions: <ConfirmationDialogs service={service} owner={owner} pending={pending} /> }
}
