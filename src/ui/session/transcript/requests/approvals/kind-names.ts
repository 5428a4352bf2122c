import type { ApprovalKind } from '#common/approvals/approval.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The names of the kinds that can be approved in advance. */
const names: Partial<Record<ApprovalKind, PlainMessageKey>> = {
  'task-update': 'settings.approvals.kind.task-update',
  'session-send-prompt': 'settings.approvals.kind.session-send-prompt',
  'session-send-inbox': 'settings.approvals.kind.session-send-inbox',
  'session-rename': 'settings.approvals.kind.session-rename',
  'session-archive': 'settings.approvals.kind.session-archive',
  'task-resource-archive': 'settings.approvals.kind.task-resource-archive',
  'terminal-command': 'settings.approvals.kind.terminal-command',
  'sync-operation': 'settings.approvals.kind.sync-operation',
  compose: 'settings.approvals.kind.compose',
}

/** The name of a kind. A rule of an older version may be for a kind that can't be approved in advance any more. */
export const approvalKindName = (t: Translator, kind: ApprovalKind): string =>
  names[kind] ? t(names[kind]) : kind.replaceAll('-', ' ')
