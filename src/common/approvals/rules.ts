import type { ApprovalChoice, ApprovalGrantScope, ApprovalKind, ApprovalSeverity } from './approval.ts'
import type { ApprovalFacts, WorktreeLoss } from './facts.ts'

/**
 * Kinds of requests that differ little from one to the next, so that a person can approve them in advance. Every other
 * one is a decision of its own.
 */
const repeatable: ReadonlySet<ApprovalKind> = new Set([
  'task-update',
  'session-send-prompt',
  'session-send-inbox',
  'session-rename',
  'session-archive',
  'task-resource-archive',
  'terminal-command',
  'sync-operation',
  'compose',
])

export const grantScopesOf = (facts: ApprovalFacts): readonly ApprovalGrantScope[] =>
  repeatable.has(facts.kind) && !appliesItself(facts) ? ['session', 'always'] : []

/** Applying what was prepared is a decision of its own, and stays one when it comes with the preparation. */
const appliesItself = (facts: ApprovalFacts) => facts.kind === 'sync-operation' && facts.autoApply === true

const alwaysDestructive: ReadonlySet<ApprovalKind> = new Set([
  'worktree-delete',
  'github-issue-delete',
  'task-file-detach',
  'compose-undo',
  'sync-rollback',
])

/** `destructive`: something can be lost for good. */
export function severityOf(facts: ApprovalFacts): ApprovalSeverity {
  return alwaysDestructive.has(facts.kind) || losesWork(facts) ? 'destructive' : 'normal'
}

function losesWork(facts: ApprovalFacts): boolean {
  if (facts.kind === 'task-archive') return facts.worktrees?.some(({ loss }) => hasLoss(loss)) ?? false
  if (!('risk' in facts)) return 'force' in facts && facts.force === true
  return facts.risk?.reason === 'dropped-commits' || facts.risk?.reason === 'deletes-undo' || facts.force === true
}

/** A number that nobody could find out may be any. */
const hasLoss = (loss: WorktreeLoss) => Object.values(loss).some((count) => count === null || count > 0)

export const choicesOf = (facts: ApprovalFacts): readonly ApprovalChoice[] =>
  facts.kind === 'terminal-command' && facts.reason === 'asks' ? ['allow-command'] : []
