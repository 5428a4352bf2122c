/*
 * Picks a session's view: `external` wins over `strategy`, and without either the session is a
 * chat.
 */
import type { SessionRecord } from '#common/session/record.ts'

export type SessionViewMode = 'terminal' | 'external' | 'chat'

export function sessionViewModeOf({
  external,
  strategy,
}: Pick<SessionRecord, 'external' | 'strategy'>): SessionViewMode {
  if (external) return 'external'
  return strategy === 'terminal' ? 'terminal' : 'chat'
}
