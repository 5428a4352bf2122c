import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { sessionIdentityKey, type ConversationReference } from '#ui/session/data/conversations.ts'

/** A conversation that was begun outside of Orvane: a program holds it now, or has stored it. */
export type ExternalTarget =
  | { kind: 'live'; session: SessionRecord }
  | { kind: 'discovered'; discovered: DiscoveredConversation }

export const workingDirectoryOf = (target: ExternalTarget): string =>
  target.kind === 'live' ? target.session.worktreePath : target.discovered.cwd

/** Under which its program can take the conversation up again; nothing when it can't. */
export const conversationIdOf = (target: ExternalTarget): string | undefined =>
  (target.kind === 'live'
    ? (target.session.conversationId ?? target.session.externalSessionId)
    : target.discovered.sessionId) || undefined

/** Names a conversation, alike for every sight of it. Nothing while its program has not named it. */
export function conversationKeyOf(target: ExternalTarget): string | undefined {
  const sessionId = conversationIdOf(target)
  if (sessionId === undefined) return undefined
  const { adapterId, resumeSource, ...rest } = target.kind === 'live' ? target.session : target.discovered
  const scope = 'conversationScope' in rest ? rest.conversationScope : undefined
  const reference: ConversationReference = { adapterId, sessionId }
  if (resumeSource) reference.resumeSource = resumeSource
  if (scope !== undefined) reference.conversationScope = scope
  return sessionIdentityKey(reference)
}

export type ExternalPreviewTarget = ExternalTarget | { kind: 'archived' }

/** The previews whose conversation a session of the task holds by now. */
export function pairPreviewsWithSessions(
  previews: ReadonlyMap<string, ExternalPreviewTarget>,
  sessions: readonly SessionRecord[],
): { previewId: string; sessionId: string }[] {
  return [...previews].flatMap(([previewId, target]) => {
    if (target.kind === 'archived') return []
    const key = conversationKeyOf(target)
    const isSame = (session: SessionRecord) =>
      (target.kind === 'live' && session.id === target.session.id) ||
      (key !== undefined && conversationKeyOf({ kind: 'live', session }) === key)
    const found = sessions.find(isSame)
    return found ? [{ previewId, sessionId: found.id }] : []
  })
}
