import type { SyncOperation, SyncRunAnswer, SyncStatus } from '#common/git/branch-sync.ts'
import type { UpdateAction, UpdateView } from './action-plan.ts'
import type { UndoPush } from './leases.ts'

/** One step at a time works on a branch. */
export interface BusyStep {
  action: UpdateAction | 'run' | 'discard'
  phase: 'preparing' | 'applying' | 'pushing' | 'rollingBack' | 'discarding'
}

export interface UpdateState {
  view: UpdateView
  busy: BusyStep | null
  operation: SyncOperation
  /** The person's choice; null for the branch's own target. */
  base: string | null
  /** The view keeps it, whatever an earlier update went by. */
  baseFixed: boolean
  /** An applied update from another branch than the target isn't what the person came for. */
  passesOthers: boolean
  pushAfterUpdate: boolean
  /** A model decides conflicts, where one is set up. */
  ai: boolean
  /** Until its result is what the back end says too. */
  lastRun: SyncRunAnswer | null
  adopted: SyncStatus | null
  undoPush: UndoPush | null
}

export type UpdateEvent =
  | { type: 'status'; status: SyncStatus; defaultBase: string | null }
  | { type: 'busy'; busy: BusyStep | null }
  | { type: 'run-ended'; answer: SyncRunAnswer | null }
  | { type: 'view'; view: UpdateView }
  | { type: 'base'; base: string | null }
  | { type: 'operation'; operation: SyncOperation }
  | { type: 'push-after-update'; pushAfterUpdate: boolean }
  | { type: 'ai'; ai: boolean }
  | { type: 'undo-push'; undoPush: UndoPush | null }

export const initialUpdateState = (operation: SyncOperation, { passesOthers = false } = {}): UpdateState => ({
  view: 'idle',
  busy: null,
  operation,
  base: null,
  baseFixed: false,
  passesOthers,
  pushAfterUpdate: false,
  ai: true,
  lastRun: null,
  adopted: null,
  undoPush: null,
})

/** How many commits the target has got since the update that the branch holds. */
export const missedSinceUpdate = (status: Pick<SyncStatus, 'state' | 'targetAhead'> | undefined): number =>
  status?.state === 'resolved' ? (status.targetAhead ?? 0) : 0

/** Not once the branch has gone on: its new commits were not. */
export const isUpdatePushed = (status: Pick<SyncStatus, 'state' | 'pushOutcome'> | undefined): boolean =>
  status?.state === 'resolved' && status.pushOutcome === 'pushed'

/** What a stored update makes of the view; nothing where it stays as it is. */
function viewOf({ state, applied, hasResolved, locked }: SyncStatus, current: UpdateView): UpdateView {
  if (locked) return 'running'
  if (state === 'resolved') return 'applied'
  // Where the branch is back already, and that was never noted, another undo notes it.
  if (state === 'backup' && hasResolved) return applied ? 'applied' : 'prepared'
  // The branch went on after its update, while somebody looked at that.
  return state === 'modified' && current === 'applied' ? 'applied' : 'idle'
}

const viewOfRun = (answer: SyncRunAnswer | null): UpdateView => {
  switch (answer?.status) {
    case 'prepared':
      return 'prepared'
    case 'synced':
      return 'applied'
    case 'up-to-date':
      return 'empty'
    case 'failed':
      return 'failed'
    default:
      return 'idle'
  }
}

const noOutcome = { view: 'idle', lastRun: null } as const

export function updateReducer(state: UpdateState, event: UpdateEvent): UpdateState {
  switch (event.type) {
    case 'status':
      return adopt(state, event.status, event.defaultBase)
    case 'busy':
      return { ...state, busy: event.busy }
    case 'run-ended':
      return { ...state, lastRun: event.answer, view: viewOfRun(event.answer), undoPush: null }
    case 'view':
      return { ...state, view: event.view }
    case 'base':
      // An applied update says nothing of another branch.
      return {
        ...state,
        base: event.base,
        baseFixed: true,
        ...(state.view === 'applied' ? noOutcome : resetOutcome(state)),
      }
    case 'operation':
      return { ...state, operation: event.operation, ...resetOutcome(state) }
    case 'push-after-update':
      return { ...state, pushAfterUpdate: event.pushAfterUpdate }
    case 'ai':
      return { ...state, ai: event.ai }
    case 'undo-push':
      return { ...state, undoPush: event.undoPush }
  }
}

/** What the last try said holds only for what it tried. */
const resetOutcome = ({ view }: UpdateState): Partial<UpdateState> =>
  view === 'failed' || view === 'empty' ? noOutcome : {}

/** An older answer never takes the place of a result that the view has just prepared. */
function adopt(state: UpdateState, status: SyncStatus, defaultBase: string | null): UpdateState {
  const { busy, adopted, lastRun, view } = state
  if (busy || status === adopted) return state
  const next = viewOf(status, view)
  const isNews = status.resultSha !== adopted?.resultSha || status.state !== adopted?.state
  if (lastRun?.status === 'prepared' && status.resultSha !== lastRun.resultSha && !isNews) return state
  // Why the last try came to nothing stays in sight.
  if ((view === 'failed' || view === 'empty') && (!isNews || next === 'idle')) return { ...state, adopted: status }
  const isPassed = isNews ? !adopted && state.passesOthers && status.target !== defaultBase : state.baseFixed
  if (view === 'idle' && next === 'applied' && isPassed) return { ...state, adopted: status, baseFixed: true }
  const taken = { ...state, view: next, adopted: status, lastRun: null }
  if (next === 'idle' || next === 'running') return taken

  const { target, operation = state.operation } = status
  const isSameResult = adopted?.resultSha === status.resultSha && adopted?.target === target
  const keepsBase = state.baseFixed || target === null || isSameResult
  return {
    ...taken,
    operation,
    base: keepsBase ? state.base : target === defaultBase ? null : target,
    pushAfterUpdate: status.pushAfterUpdate ?? state.pushAfterUpdate,
    ai: status.ai ?? state.ai,
  }
}
