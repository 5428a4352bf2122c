import type {
  ApprovalAnswer,
  ApprovalChange,
  ApprovalGrantScope,
  PendingApproval,
  SettledApprovalStatus,
} from '#common/approvals/approval.ts'

export type ApprovalDecision = 'approve' | 'deny'

/**
 * What the page knows of decisions before the list of approvals shows it. An approval is either running or settled
 * here.
 */
export interface ApprovalDecisionState {
  /** This page's unanswered decisions, by approval id. */
  readonly inFlight: ReadonlyMap<string, SentDecision>
  /** Approved actions that the back end is carrying out, by approval id. */
  readonly running: ReadonlyMap<string, RunningApproval>
  readonly settled: readonly SettledApproval[]
}

interface SentDecision {
  decision: ApprovalDecision
  approval: PendingApproval
  /** Set when similar requests are approved in advance from now on. */
  grant?: ApprovalGrantScope
}

interface Decided {
  approval: PendingApproval
  where: 'here' | 'elsewhere'
  /** This page has decided too, and it isn't known yet whose decision came first. */
  provisional?: true
}

export interface RunningApproval extends Decided {
  grant?: ApprovalGrantScope
  /** The approval was granted by an earlier rule. */
  byRule?: true
}

export interface SettledApproval extends Decided {
  /** `unknown`: it was decided elsewhere, and the outcome wasn't reported. */
  outcome: SettledApprovalStatus | 'unknown'
  /** Set when an earlier rule decided. */
  grant?: ApprovalGrantScope
  /** Set when the person made a rule with this approval. */
  clickGrant?: ApprovalGrantScope
  reason?: string
  dismissed?: boolean
}

export const noDecisions: ApprovalDecisionState = { inFlight: new Map(), running: new Map(), settled: [] }

/** Records a decision that is being sent. Null when the approval was decided, or is being decided. */
export function startDecision(
  state: ApprovalDecisionState,
  approval: PendingApproval,
  decision: ApprovalDecision,
  grant?: ApprovalGrantScope,
): ApprovalDecisionState | null {
  const { id } = approval
  if (state.inFlight.has(id) || state.running.has(id) || findSettled(state, id)) return null
  const sent = { decision, approval, ...(grant && { grant }) }
  return { ...state, inFlight: new Map(state.inFlight).set(id, sent) }
}

export function cancelDecision(state: ApprovalDecisionState, approvalId: string): ApprovalDecisionState {
  return { ...state, inFlight: without(state.inFlight, approvalId) }
}

function without<Value>(entries: ReadonlyMap<string, Value>, id: string): ReadonlyMap<string, Value> {
  const others = new Map(entries)
  others.delete(id)
  return others
}

const findSettled = ({ settled }: ApprovalDecisionState, approvalId: string) =>
  settled.find(({ approval }) => approval.id === approvalId)

const run = (state: ApprovalDecisionState, entry: RunningApproval): ApprovalDecisionState => ({
  ...state,
  running: new Map(state.running).set(entry.approval.id, entry),
  settled: state.settled.filter(({ approval }) => approval.id !== entry.approval.id),
})

const settle = (state: ApprovalDecisionState, entry: SettledApproval): ApprovalDecisionState => ({
  ...state,
  running: without(state.running, entry.approval.id),
  settled: [...state.settled.filter(({ approval }) => approval.id !== entry.approval.id), entry],
})

/** Applies the back end's answer to this page's decision. */
export function applyAnswer(
  before: ApprovalDecisionState,
  approval: PendingApproval,
  answer: ApprovalAnswer,
): ApprovalDecisionState {
  const { id } = approval
  const grant = before.inFlight.get(id)?.grant
  const state = cancelDecision(before, id)
  // Pages may hear of the end before the answer comes.
  const { provisional: _settled, ...settled } = findSettled(state, id) ?? {}
  const { provisional: _running, ...running } = state.running.get(id) ?? {}
  const isSettled = 'outcome' in settled
  if (answer.status === 'already-decided') {
    if (isSettled) return settle(state, { ...settled, where: 'elsewhere' })
    if ('approval' in running) return run(state, { ...running, where: 'elsewhere' })
    return settle(state, { approval, outcome: 'unknown', where: 'elsewhere' })
  }
  if (answer.status === 'running') {
    if (isSettled) return settle(state, { ...settled, where: 'here', ...(grant && { clickGrant: grant }) })
    return run(state, { approval, ...running, where: 'here', ...(grant && { grant }) })
  }
  const { status: outcome } = answer
  return settle(state, {
    approval,
    outcome,
    where: 'here',
    ...(outcome === 'approved' && grant && { clickGrant: grant }),
    ...('reason' in answer && { reason: answer.reason }),
  })
}

/** Applies reported changes, whoever decided. `pending` are the requests that the page knows. */
export function applyChanges(
  before: ApprovalDecisionState,
  changes: readonly ApprovalChange[],
  pending: readonly PendingApproval[] = [],
): ApprovalDecisionState {
  return changes.reduce((state, change) => {
    const known = state.inFlight.get(change.approvalId) ?? findSettled(state, change.approvalId)
    const approval = known?.approval ?? pending.find(({ id }) => id === change.approvalId)
    return applyStatus(state, approval ?? state.running.get(change.approvalId)?.approval, change)
  }, before)
}

function applyStatus(
  state: ApprovalDecisionState,
  given: PendingApproval | undefined,
  { approvalId, status, reason, grant }: ApprovalChange,
): ApprovalDecisionState {
  const known = findSettled(state, approvalId)
  if (!given || status === 'pending' || (known && known.outcome !== 'unknown')) return state
  const own = state.inFlight.get(approvalId)
  const running = state.running.get(approvalId)
  const provisional = own && { provisional: true as const }
  if (status === 'running') {
    if (running) return state
    const granted = grant ? { grant, byRule: true as const } : own?.grant && { grant: own.grant }
    return run(state, { approval: given, where: own ? 'here' : 'elsewhere', ...provisional, ...granted })
  }
  const ruleGrant = grant ?? (running?.byRule ? running.grant : undefined)
  const where = own ? 'here' : (running?.where ?? 'elsewhere')
  const clickGrant = ruleGrant ? undefined : (running?.grant ?? own?.grant)
  return settle(state, {
    approval: running?.approval ?? given,
    outcome: status,
    where,
    ...(reason && { reason }),
    ...(ruleGrant && { grant: ruleGrant }),
    ...(clickGrant && status === 'approved' && where === 'here' && { clickGrant }),
    ...provisional,
  })
}

export function dismissFailure(state: ApprovalDecisionState, approvalId: string): ApprovalDecisionState {
  const settled = state.settled.map((each) => (each.approval.id === approvalId ? { ...each, dismissed: true } : each))
  return { ...state, settled }
}

export interface SessionApprovals {
  /** The requests that wait for the person. */
  requests: readonly PendingApproval[]
  running: readonly PendingApproval[]
  /** Approved actions that have failed. */
  failures: readonly SettledApproval[]
}

/** Sorts a session's approvals by state, the oldest first. `pending` is missing until the list was read. */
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
