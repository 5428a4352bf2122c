import { LruMap } from '#common/collections/lru-map.ts'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { convertHookEvent } from '#backend/agents/adapters/hooks/convert-hook-event.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { factsOfHookInput, parseNativeHookEvent } from '#backend/agents/adapters/hooks/native-hook-event.ts'
import type { OwnedHookEvents } from '#backend/agents/sessions/chat/hooks/owned-hook-events.ts'
import { conversationKey } from '#backend/agents/sessions/manager/ports/observed-conversations.ts'
import type { ExternalSessions } from './external/external-sessions.ts'
import type { NativeHookRunStore } from './native-runs/run-store.ts'
import type { HookEventOptions, HookRoute, TerminalHookReceiver } from './terminal-hooks.ts'

/**
 * Reads a posted event as the agent's adapter does. Whatever the adapter keeps of it, the event still says where it
 * came from.
 */
export function parsePostedEvent(adapter: AgentAdapter, posted: JsonRecord): TerminalHookSignal | undefined {
  const native = parseNativeHookEvent({ ...factsOfHookInput(recordOf(posted.hookInput) ?? {}), ...posted })!
  const signal = (adapter.hooks?.parseNativeHookPayload ?? convertHookEvent)(native)
  const { origin, delivery } = native
  return signal?.sessionId ? { ...signal, ...(origin && { origin }), ...(delivery && { delivery }) } : undefined
}

export function findHookedAdapter(getAdapterMap: GetAdapterMap, providerId: unknown): AgentAdapter | undefined {
  const adapters = getAdapterMap().values()
  return adapters.find(({ id, hooks }) => hooks && (id === providerId || (hooks.qmClientId ?? id) === providerId))
}

export interface HookAdmissionOptions {
  runs: Pick<NativeHookRunStore, 'receiptRun' | 'liveReceiptRun'>
  external: Pick<ExternalSessions, 'takeHookEvent' | 'getExternalSession'>
  terminals: () => TerminalHookReceiver | undefined
  chats: () => OwnedHookEvents
}

export interface AdmitOptions extends Omit<HookEventOptions, 'alive' | 'unprovenNative'> {
  /** The event came through Orvane's own relay, which only programs started by Orvane have. */
  relayed: boolean
}

const rememberedConversations = 1000

/** Decides whose a hook event is: a terminal session's, a chat's, a child's of either, or nobody's and so an outside one. */
export function createHookAdmission({ runs, external, terminals, chats }: HookAdmissionOptions) {
  const hookEventCounts = new Map<string, number>()
  const relayedConversations = new LruMap<string, true>(rememberedConversations)
  /** The parent session of each conversation that a chat's agent started. */
  const subagentParents = new LruMap<string, string>(rememberedConversations)
  const count = (adapterId: string) => hookEventCounts.set(adapterId, (hookEventCounts.get(adapterId) ?? 0) + 1)

  function routeToChats(adapterId: string, event: TerminalHookSignal, seeded: boolean): boolean {
    const key = conversationKey(adapterId, event.sessionId)
    if (external.getExternalSession(adapterId, event.sessionId)) return false
    const parentId = subagentParents.get(key) ?? event.origin?.originId
    if (chats().claimsHookEvent(event, adapterId, { subagentOf: parentId })) return true
    if (!parentId) return false
    if (chats().routeSubagentHook(parentId, event, adapterId, { seeded }).followed) {
      subagentParents.set(key, parentId)
      return true
    }
    return chats().claimsHookEvent(event, adapterId) !== undefined
  }

  /** Finds the session of an event; undefined when it is none of Orvane's. */
  function admitHookEvent(
    adapter: AgentAdapter,
    event: TerminalHookSignal,
    options: AdmitOptions,
  ): HookRoute | undefined {
    const { id: adapterId, hooks } = adapter
    const { seeded, holdable, relayed } = options
    const run = runs.receiptRun(event)
    if (run) {
      if (seeded || run.adapterId !== adapterId || !runs.liveReceiptRun(event)) return undefined
      count(adapterId)
      return terminals()?.routeHookEvent(event, adapterId, { seeded: false, alive: true, holdable: false })
    }
    const unprovenNative = hooks?.resolveProcessIdentity && true
    if (!seeded && !unprovenNative) count(adapterId)
    const key = conversationKey(adapterId, event.sessionId)
    // Where `qm` has installed its hooks too, a program of ours reports everything twice.
    if (!relayed && event.origin && relayedConversations.get(key)) return { kind: 'handled' }
    const route = terminals()?.routeHookEvent(event, adapterId, { seeded, alive: true, holdable, unprovenNative })
    if (relayed) relayedConversations.set(key, true)
    if (route || relayed) return route
    if (routeToChats(adapterId, event, seeded)) return { kind: 'handled' }
    external.takeHookEvent(adapter, event)
    return undefined
  }

  return {
    admitHookEvent,
    hookEventCounts,
    forgetSubagentConversation: (adapterId: string, conversationId: string): void => {
      subagentParents.delete(conversationKey(adapterId, conversationId))
    },
  }
}
