import type { SessionUpdate } from '#common/session/updates.ts'
import { membersOf } from './members.ts'

/**
 * Reduces a log to what was said. Thoughts keep their place and lose their text, and each run of tool events or of
 * other events shrinks to one placeholder, so that messages begin and end where they did.
 */
export function createUpdateOutlineFilter(): (entry: SessionUpdate) => SessionUpdate | undefined {
  let lastPlaceholder: 'tool' | 'other' | undefined

  function keep(entry: SessionUpdate): SessionUpdate {
    lastPlaceholder = undefined
    return entry
  }

  function stand(kind: 'tool' | 'other', placeholder: SessionUpdate): SessionUpdate | undefined {
    if (lastPlaceholder === kind) return undefined
    lastPlaceholder = kind
    return placeholder
  }

  return (entry) => {
    if (entry.type === 'user_prompt' || entry.type === 'turn_complete' || entry.type === 'turn_closed')
      return keep(entry)
    const { sessionUpdate, messageId } = membersOf(entry.type === 'session_update' ? entry.update : undefined)
    switch (sessionUpdate) {
      case 'user_message_chunk':
      case 'agent_message_chunk':
        return keep(entry)
      case 'agent_thought_chunk': {
        const named = typeof messageId === 'string' && { messageId }
        return keep({
          type: 'session_update',
          update: { sessionUpdate, content: { type: 'text', text: '' }, ...named },
        })
      }
      case 'tool_call':
      case 'tool_call_update':
        return stand('tool', { type: 'session_update', update: { sessionUpdate: 'tool_call_update', toolCallId: '' } })
      default:
        return stand('other', { type: 'status', state: 'idle' })
    }
  }
}
