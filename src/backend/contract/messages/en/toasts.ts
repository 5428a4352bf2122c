/*
 * Texts for notices: suggested dictation words, a repository that may have moved, refused trust,
 * and the buttons and counts of the notices themselves. The trust refusals come in variants for
 * several names, one name, a path, or nothing that can be named.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * In maybeMoved.body {formerPath} stands twice, so filling in must replace both places. The text
 * fork.body ends in a colon because a list of what starts by itself follows it; with an empty
 * list, bodyNothing is the one that reads as a whole sentence. The singular of dismissAll leaves
 * out "all": 1 gives "Dismiss 1 notification", 4 gives "Dismiss all 4 notifications".
 */
export const toasts = {
  'chat.voice.suggestedOpen': 'Review words',
  'chat.voice.suggestedReview': 'Add them to your vocabulary, and dictation will spell them right.',
  'chat.voice.suggestedTitle': 'New words for dictation',
  'notification.dismissAll': { one: 'Dismiss {count} notification', other: 'Dismiss all {count} notifications' },
  'repo.maybeMoved.body':
    '{path} has the same history, and {formerPath} is missing. If it was moved, its tasks and worktrees go along. If {formerPath} is only on a drive that is unplugged, this is a copy.',
  'repo.maybeMoved.copy': 'It’s a copy',
  'repo.maybeMoved.moved': 'It was moved',
  'repo.maybeMoved.title': 'Is this {name}, or a copy of it?',
  'repo.trust.action': 'Trust',
  'repo.trust.actionRetry': 'Trust and try again',
  'repo.trust.failed': 'Unable to trust the repository',
  'repo.trust.failedFolder': 'Unable to trust the folder',
  'repo.trust.refusedMany': 'You haven’t said yet that you trust {names}. Orvane runs their code only when you do.',
  'repo.trust.refusedOne': 'You haven’t said yet that you trust {name}. Orvane runs its code only when you do.',
  'repo.trust.refusedPath':
    'You haven’t said yet that you trust {path}. Orvane runs code from there only when you do, and then also what comes there later.',
  'repo.trust.refusedUnnamed': 'You haven’t said yet that you trust this place. Orvane runs its code only when you do.',
  'repo.trust.fork.body':
    'This code comes from {fork}, not from this repository. Agents and Orvane start what is listed here by themselves, without asking:',
  'repo.trust.fork.bodyNothing':
    'This code comes from {fork}, not from this repository. Agents and Orvane may run its code.',
  'repo.trust.runs.agentSettings': 'Settings and hooks of agents',
  'repo.trust.runs.gitHooks': 'Git hook',
  'repo.trust.runs.mcpServers': 'MCP servers',
  'repo.trust.runs.plugins': 'Plugin of an agent',
  'repo.trust.runs.setup': 'Your setup commands',
  'toast.copied': 'Copied',
  'toast.copy': 'Copy details',
  'toast.dismiss': 'Dismiss',
  'toast.list': 'Notifications',
  'toast.moreItems': { one: 'and {count} more', other: 'and {count} more' },
} as const satisfies MessageCatalog
