/*
 * English texts for what a session waits for; the tool, plan or question is named through a
 * placeholder.
 */
import type { MessageCatalog } from '../catalog.ts'

export const session = {
  'session.wait.blocked': 'Waiting for you',
  'session.wait.permission': 'Approval needed for {tool}',
  'session.wait.plan': 'Plan ready for review: {plan}',
  'session.wait.question': 'Asking: {question}',
  'session.wait.terminal': 'Terminal waiting for you',
  'session.wait.unread': 'New reply',
} as const satisfies MessageCatalog
