import { recordOf, textOf } from '#common/json/read.ts'
import type { AcpExtensions, HostBeat } from '../members/chat.ts'
import { eventMethod, readChildAgentEvent } from './event-facts.ts'

/** What an event says about the update that follows it: that update's text, and what it really is. */
interface Foretold {
  text: string
  read: (params: object, update: object) => HostBeat
}

function readInfo(kind: unknown, message: string | undefined): Foretold['read'] | undefined {
  if (!message) return undefined
  if (kind === 'model_retry') return () => ({ type: 'model-retry', retry: { message } })
  // The tool call that has made the file tells of it, so this update says nothing.
  const silent = { sessionUpdate: 'session_info_update' }
  return kind === 'file_created'
    ? (params) => ({ type: 'session-update', notification: { ...params, update: silent } })
    : undefined
}

/**
 * Recognises updates that aren't the agent's answer. An update with words doesn't say whose they are: those of child
 * agents, and notes on failed requests and new files, read like the agent's answer. Right before each comes the event
 * that it was made of, which does say.
 */
export function createChatExtensions(): AcpExtensions {
  const foretold = new Map<string, Foretold>()

  function foretell(event: unknown): Foretold | undefined {
    const { type, agentId, data } = recordOf(event) ?? {}
    const { deltaContent, infoType, message } = recordOf(data) ?? {}
    if (type === 'session.info') {
      const read = readInfo(infoType, textOf(message))
      return read && { text: `Info: ${message as string}`, read }
    }
    const [text, child] = [textOf(deltaContent), textOf(agentId)]
    if (!text || !child) return undefined
    const _meta = { 'github.com/copilot': { agentId: child } }
    return {
      text,
      read: (params, update) => ({ type: 'session-update', notification: { ...params, update: { ...update, _meta } } }),
    }
  }

  return {
    notifications: {
      [eventMethod](event) {
        const sessionId = textOf(recordOf(event)?.sessionId) ?? ''
        const next = foretell(event)
        if (next) foretold.set(sessionId, next)
        else foretold.delete(sessionId)
        return readChildAgentEvent(event)
      },
    },
    requests: {},
    readChildUpdate(message) {
      const params = recordOf(message) ?? {}
      const update = recordOf(params.update) ?? {}
      const sessionId = textOf(params.sessionId) ?? ''
      const next = foretold.get(sessionId)
      if (!next || next.text !== recordOf(update.content)?.text) return []
      foretold.delete(sessionId)
      return [next.read(params, update)]
    },
  }
}
