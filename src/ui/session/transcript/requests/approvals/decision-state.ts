import type {
  ApprovalAnswer,
  ApprovalChange,
  ApprovalGrantScope,
  PendingApproval,
  SettledApprovalStatus,
} from '#common/approvals/approval.ts'

export type ApprovalDecision = 'approve' | 'deny'

/** What the page knows of decisions before the list of approvals tells it. */
export interface ApprovalDecisionState {
  /** By approval id: decisions that have no answer yet. */
  readonly inFlight: ReadonlyMap<string, { decision: ApprovalDecision; approval: PendingApproval }>
  /** By approval id: what the back end carries out. */
  readonly running: ReadonlyMap<string, { approval: PendingApproval }>
  readonly settled: readonly SettledApproval[]
}

export interface SettledApproval {
  approval: PendingApproval
  /** `unknown`: somebody else decided, and nobody has told how. */
  outcome: SettledApprovalStatus | 'unknown'
  where: 'here' | 'elsewhere'
  /** A standing approval decided it. */
  grant?: ApprovalGrantScope
  reason?: string
  dismissed?: boolean
}

export const noDecisions: ApprovalDecisionState = { inFlight: new Map(), running: new Map(), settled: [] }

/** Null when the approval is being decided already, or was. */
export function startDecision(
  state: ApprovalDecisionState,
  approval: PendingApproval,
  decision: ApprovalDecision,
): ApprovalDecisionState | null {
  const { id } = approval
  const isTaken = state.inFlight.has(id) || state.running.has(id) || isSettled(state, id)
  return isTaken ? null : { ...state, inFlight: new Map(state.inFlight).set(id, { decision, approval }) }
}

export function cancelDecision(state: ApprovalDecisionState, approvalId: string): ApprovalDecisionState {
  const inFlight = new Map(state.inFlight)
  inFlight.delete(approvalId)
  return { ...state, inFlight }
}

export function applyAnswer(
  before: ApprovalDecisionState,
  approval: PendingApproval,
  answer: ApprovalAnswer,
): ApprovalDecisionState {
  const state = cancelDecision(before, approval.id)
  // Pages may hear of the end before the answer comes.
  if (isSettled(state, approval.id)) return state
  if (answer.status === 'running') return { ...state, running: new Map(state.running).set(approval.id, { approval }) }
  const settled: SettledApproval =
    answer.status === 'already-decided'
      ? { approval, outcome: 'unknown', where: 'elsewhere' }
      : { approval, outcome: answer.status, where: 'here', ...('reason' in answer && { reason: answer.reason }) }
  return { ...state, settled: [...state.settled, settled] }
}

const isSettled = ({ settled }: ApprovalDecisionState, approvalId: string) =>
  settled.some(({ approval }) => approval.id === approvalId)

/** Takes up how requests have ended, whoever decided them. `pending` are those that the page knows. */
export function applyChanges(
  before: ApprovalDecisionState,
  changes: readonly ApprovalChange[],
  pending: readonly PendingApproval[] = [],
): ApprovalDecisionState {
  let state = before
  for (const { approvalId, status, reason, grant } of changes) {
    const own = state.inFlight.get(approvalId)
    const approval = (own ?? state.running.get(approvalId))?.approval ?? pending.find(({ id }) => id === approvalId)
    if (!approval || status === 'pending' || status === 'running' || isSettled(state, approvalId)) continue
    const isOwn = own ? (own.decision === 'deny') === (status === 'denied') : state.running.has(approvalId)
    const running = new Map(state.running)
    running.delete(approvalId)
    const settled: SettledApproval = {
      approval,
      outcome: status,
      where: isOwn ? 'here' : 'elsewhere',
      ...(reason && { reason }),
      ...(grant && { grant }),
    }
    state = { ...state, running, settled: [...state.settled, settled] }
  }
  return state
}

export function dismissFailure(state: ApprovalDecisionState, approvalId: string): ApprovalDecisionState {
  const settled = state.settled.map((each) => (each.approval.id === approvalId ? { ...each, dismissed: true } : each))
  return { ...state, settled }
}

export interface SessionApprovals {
  /** They wait for the person. */
  requests: readonly PendingApproval[]
  running: readonly PendingApproval[]
  /** Approved, and yet not carried out. */
  failures: readonly SettledApproval[]
}

/** The approvals of one session, the oldest first. `pending` is missing until the list was read. */
export function partitionSessionApprovals(
  pending: readonly PendingApproval[] | undefined,
  { inFlight, running, settled }: ApprovalDecisionState,
  sessionId: string,
): SessionApprovals {
  const isSettled = new Set(settled.map(({ approval }) => approval.id))
  const isOurs = ({ id, requesterSessionId }: PendingApproval) => requesterSessionId === sessionId && !isSettled.has(id)
  const listed = (pending ?? []).filter(isOurs)

  const approved = [...inFlight.values()].filter(({ decision }) => decision === 'approve')
  const shownRunning = new Map(listed.filter(({ status }) => status === 'running').map((each) => [each.id, each]))
  for (const { approval } of [...running.values(), ...approved].filter((each) => isOurs(each.approval))) {
    const record = pending ? listed.find(({ id }) => id === approval.id) : approval
    if (record) shownRunning.set(record.id, { ...record, status: 'running' })
  }
  const isDecided = ({ id }: PendingApproval) => inFlight.has(id) || running.has(id)
  return {
    requests: listed.filter((each) => each.status === 'pending' && !isDecided(each)).toSorted(byAge),
    running: [...shownRunning.values()].toSorted(byAge),
    failures: settled.filter(
      ({ approval, outcome, dismissed }) =>
        approval.requesterSessionId === sessionId && outcome === 'changed' && !dismissed,
    ),
  }
}

const byAge = (one: PendingApproval, other: PendingApproval) =>
  one.createdAt.localeCompare(other.createdAt) || one.id.localeCompare(other.id)
