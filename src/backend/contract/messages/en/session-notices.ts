import type { MessageCatalog } from '../catalog.ts'

/** What happened to a session beside its conversation, told between its messages. */
export const sessionNotices = {
  'approvals.mode.auto': 'automatic',
  'approvals.mode.edit': 'edit',
  'chat.accountMovedOther': 'The session goes on with another account.',
  'chat.inboxWake': {
    one: '{count} new inbox item woke the session.',
    other: '{count} new inbox items woke the session.',
  },
  'chat.limitContinue': 'The session goes on where a usage limit had stopped it.',
  'chat.mcpReapplyDeclinedByOrg':
    '{org} allows up to {level}. MCP changes apply after you switch to {allowed} or lower and restart the session.',
  'chat.modeLoweringFailedByOrg':
    "{org} allows up to {level}, but {agent} was unable to switch from {from}. It's still running in {from}.",
  'chat.turnKeepsMode': '{agent} stays in {mode} until this turn ends. Stop the turn to restrict it at once.',
  'chat.turnModelChanged': 'The model changed from {from} to {to}.',
} as const satisfies MessageCatalog
