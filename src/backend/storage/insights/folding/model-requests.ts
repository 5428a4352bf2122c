import type { EventBase, ModelRequestEvent } from './events.ts'
import type { TurnFacts } from './turn-facts.ts'

/** Gathers the requests to the model, each with the tool calls that it issued. */
export interface ModelRequestCollector {
  add(record: TurnFacts, at: number | null, turnKey?: number): void
  /** Ends the turn, and forgets what was announced for a request that never came. */
  endTurn(): void
  events(): ModelRequestEvent[]
}

export function createModelRequestCollector({
  callKeyPrefix = '',
  base,
}: {
  callKeyPrefix?: string
  base: EventBase
}): ModelRequestCollector {
  const events = new Map<string, ModelRequestEvent>()
  let pendingCalls: string[] = []
  let pendingResponseId: string | undefined

  function endTurn() {
    pendingCalls = []
    pendingResponseId = undefined
  }

  return {
    add({ request, responseId, toolCalls = [], toolItems = [] }, at, turnKey) {
      if (responseId !== undefined) pendingResponseId = responseId
      const callKeys = [...toolCalls, ...toolItems].map((id) => `${callKeyPrefix}${id}`)
      if (!request) {
        pendingCalls.push(...callKeys)
        return
      }
      const { id, input, output, cacheRead, cacheWrite, thought } = request
      const usage = { input, output, cacheRead, cacheWrite, ...(thought !== undefined && { thought }) }
      const known = events.get(id)
      if (known) {
        known.usage = usage
        known.callKeys = [...new Set([...known.callKeys, ...callKeys])]
        return
      }
      const requestKey = pendingResponseId ?? id
      events.set(id, {
        ...base,
        type: 'request',
        at,
        requestKey: base.runKey === undefined ? requestKey : `${base.runKey}:${requestKey}`,
        ...(turnKey !== undefined && { turnKey }),
        usage,
        callKeys: [...new Set([...pendingCalls, ...callKeys])],
      })
      endTurn()
    },
    endTurn,
    events: () => [...events.values()],
  }
}
