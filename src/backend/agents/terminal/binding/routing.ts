import { parseJson } from '#common/json/read.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { HookEventOptions } from '../hooks/terminal-hooks.ts'
import type { TerminalServices, TerminalSession } from '../terminal-session.ts'
import { bindConversation, continueInNewConversation, listHolders } from './conversations.ts'
import { readFileTail } from './file-tail.ts'

/**
 * The session of a hook event. `own`: the event moves that session. `child`: it comes from a program that the session's
 * agent started. `handled`: it moves nobody.
 */
export type EventOwner = { kind: 'own' | 'child'; session: TerminalSession } | { kind: 'handled' }

interface Arrival {
  event: TerminalHookSignal
  adapterId: string
  options: HookEventOptions
}

const handled = { kind: 'handled' } as const
const continuationTailBytes = 65_536

/** Whether the event says nothing of which conversation the program is in now. */
const neverBinds = ({ type, agentId }: TerminalHookSignal) =>
  agentId !== undefined ||
  ['heartbeat', 'session_end', 'subagent_start', 'subagent_stop', 'teammate_idle'].includes(type)

/** Finds the terminal session of a hook event, and binds its conversation where the event is the first to tell it. */
export function findEventOwner(services: TerminalServices, arrival: Arrival): EventOwner | undefined {
  const { event, adapterId } = arrival
  const running = [...services.sessions.values()].filter(({ isRunning }) => isRunning)
  const ofAdapter = running.filter((session) => session.adapterId === adapterId)
  const holders = listHolders(services, adapterId, event.sessionId)
  return (
    routeByConversation(holders, arrival) ??
    routeContinuedConversation(ofAdapter, arrival) ??
    routeByNativeRun(ofAdapter, arrival) ??
    routeByOriginRun(services, arrival) ??
    // Another process has the conversation too. It must neither move the session nor become a second one.
    (holders.some(({ adapter }) => !adapter.conversationStore) ? handled : undefined) ??
    routeByFolder(services, ofAdapter, arrival)
  )
}

export function hookEventFromOwnProcess({ id, adapter, run }: TerminalSession, event: TerminalHookSignal): boolean {
  const { pid, origin, nativeRunId } = event
  const isTerminalPid = pid !== undefined && pid === run.process?.pid
  if (run.nativeHookRunId) return isTerminalPid && nativeRunId === run.nativeHookRunId
  if (adapter.hooks?.resolveProcessIdentity) return false
  const pidPerSession = adapter.hooks?.pidPerSession ?? true
  if (adapter.conversationStore) return pidPerSession && isTerminalPid
  const isOwnRun = origin?.originId === id && origin.clientRunId === run.originRunId
  if (pid === undefined || !pidPerSession) return isOwnRun
  // The program is often the child of a launcher, so its first event is what tells its process.
  return isTerminalPid || (run.knownPid === undefined ? isOwnRun : pid === run.knownPid)
}

function own(session: TerminalSession, { pid, type }: TerminalHookSignal): EventOwner {
  if (pid !== undefined && type !== 'session_end') session.run.knownPid = pid
  return { kind: 'own', session }
}

function routeByConversation(holders: readonly TerminalSession[], { event }: Arrival): EventOwner | undefined {
  // Hooks that others have installed tell no origin; they count where the launch has none of its own.
  const isUnproven = ({ statusFromOutput, adapter }: TerminalSession) =>
    !event.origin && statusFromOutput && !adapter.conversationStore
  const [session, ...others] = holders.filter((each) => hookEventFromOwnProcess(each, event) || isUnproven(each))
  if (!session || others.length > 0) return undefined
  if (!session.isRunning || (event.pid !== undefined && session.retiredPids.has(event.pid))) return handled
  if (!neverBinds(event)) bindConversation(session, event.sessionId)
  return own(session, event)
}

function routeContinuedConversation(sessions: readonly TerminalSession[], { event, options }: Arrival) {
  const { sessionId: to, origin, nativeRunId, type } = event
  const session = sessions.find((each) => {
    const { adapter, platformSessionId: from, pendingContinuation: pending } = each
    if (!from || (origin && origin.originId !== each.id)) return false
    if (adapter.conversationStore) {
      const isSkipped = options.seeded || neverBinds(event) || type === 'idle' || !nativeRunId
      if (isSkipped || !hookEventFromOwnProcess(each, event)) return false
    }
    return (pending?.from === from && pending.to === to) || (!options.seeded && transcriptContinuesIn(each, from, to))
  })
  return session && continueInNewConversation(session, to, event.pid) ? own(session, event) : undefined
}

function transcriptContinuesIn(session: TerminalSession, from: string, to: string): boolean {
  const { id, adapter, checkedContinuations, services } = session
  const continuationOf = adapter.externalTranscripts?.continuation
  if (!continuationOf || checkedContinuations.has(to)) return false
  checkedContinuations.add(to)
  const source = services.feeds.continuationSource(id, from)
  const tail = source && readFileTail(source.path, continuationTailBytes, source.startOffset)
  return tail?.split('\n').some((line) => line.includes(to) && continuationOf(parseJson(line)) === to) ?? false
}

function routeByNativeRun(sessions: readonly TerminalSession[], { event }: Arrival): EventOwner | undefined {
  const session = event.nativeRunId && sessions.find(({ run }) => run.nativeHookRunId === event.nativeRunId)
  if (!session) return undefined
  const isOld = session.priorPlatformIds.includes(event.sessionId) && event.type !== 'session_start'
  if (isOld || neverBinds(event) || !hookEventFromOwnProcess(session, event)) return handled
  return bindConversation(session, event.sessionId) ? own(session, event) : handled
}

function routeByOriginRun(services: TerminalServices, { event, adapterId, options }: Arrival): EventOwner | undefined {
  const { origin, pid, sessionId: conversationId } = event
  const starter = origin && services.sessions.get(origin.originId)
  if (!starter) return undefined
  const { run, adapter, platformSessionId, priorPlatformIds } = starter
  const child = { kind: 'child', session: starter } as const
  if (!starter.isRunning || origin.clientRunId !== run.originRunId) return handled
  if (adapterId !== adapter.id || services.hooks.hasExternalSession(adapterId, conversationId)) return child
  if (options.unprovenNative) return handled
  const bind = () => (bindConversation(starter, conversationId) ? own(starter, event) : handled)

  const isOwn = hookEventFromOwnProcess(starter, event)
  if (!platformSessionId || run.awaitsFirstIdOfRun) return neverBinds(event) ? handled : bind()
  const source = event.type === 'session_start' && !options.seeded ? (event.source ?? 'startup') : undefined
  // The person may go back to a conversation; all else that comes of an old one is late.
  if (priorPlatformIds.includes(conversationId) && source !== 'resume') return handled
  if (!isOwn) return child
  if (pid !== undefined && adapter.hooks?.pidPerSession !== false) return neverBinds(event) ? handled : bind()
  // Programs that the agent starts inherit its origin, but only in a turn.
  const isSwitch = source === 'clear' || source === 'resume' || (source && adapter.hooks?.firstHookWithFirstPrompt)
  if (isSwitch && !run.turnHooked) return bind()
  return pid === undefined ? child : handled
}

/**
 * Finds the session by its folder: the last resort, for hooks that tell no origin. A session whose launch has hooks of
 * its own waits for those.
 */
function routeByFolder({ logger }: TerminalServices, sessions: readonly TerminalSession[], arrival: Arrival) {
  const { event, adapterId, options } = arrival
  if (event.origin || options.seeded || options.unprovenNative || neverBinds(event) || !event.cwd) return undefined
  const folder = locationKey(event.cwd)
  const [session, ...others] = sessions.filter(
    ({ statusFromOutput, platformSessionId, run, worktreePath }) =>
      statusFromOutput && !platformSessionId && run.knownPid === undefined && locationKey(worktreePath) === folder,
  )
  if (!session || session.services.hooks.hasExternalSession(adapterId, event.sessionId)) return undefined
  if (others.length === 0) return bindConversation(session, event.sessionId) ? own(session, event) : undefined
  const sessionIds = [session, ...others].map(({ id }) => id)
  const fields = { adapterId, folder: event.cwd, sessionIds }
  logger.warn('refusing to bind a conversation id: several never-bound sessions share this folder', fields)
  return undefined
}
