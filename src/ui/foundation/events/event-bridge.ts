import type { Query, QueryClient } from '@tanstack/react-query'
import { isRecord } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { eventNames, type BackendEventPayloads, type EventName } from '#contract/events.ts'
import type { CacheKey } from '../cache/key-family.ts'
import { pageVisibility, type PageVisibility } from '../cache/page-visibility.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeyMatchers, queryKeys, recoveryFamilies } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'
import { hearEvent } from '../client/event-hub.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import { getHostBridge } from '../host-bridge.ts'
import { forgetProviderWarnings, observeProviderWarnings } from '../providers/warnings.ts'
import { applyAuthState, refreshAccountQueries } from './account-queries.ts'
import {
  collectDroppedEventRecovery,
  recoverFamily,
  recoveryOf,
  type FamilyRecovery,
  type LostEvents,
} from './lost-events.ts'
import { refetchWhenVisible, type VisibleRefetch } from './refetch-when-visible.ts'
import { wireSessionStreamEvents, type SessionStreams } from './session-streams.ts'
import { followTranscriptSearch } from './transcript-search.ts'

type Handlers = { [Name in EventName]?: (payload: BackendEventPayloads[Name]) => void }

export interface BridgeParts extends VisibleRefetch {
  client: BackendClient
  queryClient: QueryClient
  /** Does what a lost event would need. */
  readAgain: (steps: readonly FamilyRecovery[], isMeant?: (query: Query) => boolean) => void
}

/** `NAME.events.ts`: what a folder's events do to the cache. Each event has one handler in the whole page. */
export type EventSlot = (parts: BridgeParts) => Handlers

function joinHandlers(slots: readonly EventSlot[], parts: BridgeParts): Handlers {
  const joined: Handlers = {}
  for (const handlers of slots.map((slot) => slot(parts))) {
    const doubled = Object.keys(handlers).find((name) => name in joined)
    if (doubled) throw new Error(`The event ${doubled} has two handlers.`)
    Object.assign(joined, handlers)
  }
  return joined
}

/** The events that bring a new value along, or concern less than what the catalogue names for them. */
function createHandlers({ queryClient, invalidateOrDefer }: BridgeParts): Handlers {
  const invalidate = (queryKey: CacheKey, exact = false) => void queryClient.invalidateQueries({ queryKey, exact })
  /** A read that is under way would bring an older value than the one that was just written. */
  const write = (queryKey: CacheKey) => (data: unknown) => {
    queryClient.setQueryData(queryKey, data)
    void cancelRead(queryClient, queryKey)
  }
  const updateSession = (session: SessionRecord) => (sessions: SessionRecord[] | undefined) =>
    sessions?.some(({ id }) => id === session.id)
      ? sessions.map((each) => (each.id === session.id ? session : each))
      : sessions

  return {
    'settings-changed'() {
      invalidate(queryKeys.settings())
      invalidate(queryKeys.modelStatus())
      // They are stored among the settings.
      invalidate(queryKeys.hostOnboardingSettings())
      invalidate(queryKeys.repoCommands('').slice(0, 1))
      invalidate(queryKeys.defaultRoot('repositories').slice(0, 1))
    },
    'sessions-changed'(sessions) {
      write(queryKeys.agentSessions())(sessions)
      invalidateOrDefer(queryKeys.taskSessions('').slice(0, 1))
      clearTaskLaunchFailures(queryClient, sessions)
    },
    'state-changed'(session) {
      queryClient.setQueryData(queryKeys.agentSessions(), updateSession(session))
      if (session.taskId) queryClient.setQueryData(queryKeys.taskSessions(session.taskId), updateSession(session))
    },
    'transcript-search-changed': followTranscriptSearch(queryClient, invalidateOrDefer),
    'tunnel-state-changed': write(queryKeys.tunnelState()),
    'tunnel-devices-changed': () => invalidate(queryKeys.tunnelDevices()),
    'insights-changed'() {
      invalidate(queryKeys.insightsMetrics())
      invalidate(queryKeys.insightsStatus(), true)
    },
    'sleep-blocking-status-changed': write(queryKeys.sleepBlockingStatus()),
    'user-themes-changed': () =>
      getHostBridge()?.themes ? invalidate(queryKeys.boundHostThemesAll()) : invalidate(queryKeys.userThemes(), true),
    'provider-warnings-observed': (announced) => observeProviderWarnings(queryClient, announced),
    'auth-changed'(state) {
      forgetProviderWarnings(queryClient)
      applyAuthState(queryClient, state)
    },
    'auth-credential-rejected': write(queryKeys.authState()),
    'account-changed': () => logFailure('event-bridge.accountChanged', refreshAccountQueries(queryClient)),
    'experiment-arms-changed': () => invalidate(queryKeys.experimentArms(), true),
    'ai-credits-changed': () => invalidate(queryKeys.aiCreditsRoot()),
    'ai-triggers-changed'({ triggers }) {
      write(queryKeys.aiTriggers())(triggers)
      invalidateOrDefer(queryKeys.automationRuns())
    },
    'ai-trigger-launches-changed'({ launches }) {
      write(queryKeys.aiTriggerLaunchedTasks())(launches)
      invalidateOrDefer(queryKeys.automationRuns())
    },
    'automation-runs-changed': () => invalidateOrDefer(queryKeys.automationRuns()),
  }
}

export interface EventBridgeOptions {
  client: BackendClient
  queryClient: QueryClient
  slots: readonly EventSlot[]
  /** Absent in pages that show no transcripts. */
  streams?: SessionStreams
  visibility?: PageVisibility
}

/**
 * Keeps the page's cached reads true while the back end changes, as long as the page lives. An event without a handler of
 * its own makes the page read again what the catalogue names for it.
 */
export function startEventBridge(options: EventBridgeOptions): void {
  const { client, queryClient, slots, streams, visibility = pageVisibility } = options
  const { events } = client
  const visibleRefetch = refetchWhenVisible(queryClient, visibility)

  const readAgain: BridgeParts['readAgain'] = (steps, isMeant = () => true) => {
    for (const step of steps) {
      if (step.operation !== 'refetch-active') {
        recoverFamily(queryClient, step, isMeant)
        continue
      }
      const { match } = recoveryFamilies[step.family]
      const predicate = (query: Query) => match(query.queryKey) && isMeant(query)
      queryClient.getQueryCache().findAll({ predicate }).forEach(visibleRefetch.refresh)
    }
  }

  const handlers = joinHandlers([createHandlers, ...slots], { client, queryClient, ...visibleRefetch, readAgain })
  for (const name of eventNames) hearEvent(events, name, handlers[name] ?? (() => readAgain(recoveryOf(name))))
  if (streams) {
    wireSessionStreamEvents(client, queryClient, streams)
    streams.start(queryClient, client.sessionStreams)
  }

  const applyLost = (lost: LostEvents) => {
    for (const step of collectDroppedEventRecovery(lost)) recoverFamily(queryClient, step)
    // Some lost events need more, or other things, than their families.
    void queryClient.invalidateQueries({ queryKey: queryKeys.settings() })
  }
  const recoverAll = () =>
    applyEventBridgeRecovery({ client, queryClient, streams, applyLost, lost: 'all', resumeStreams: true })
  events.onReconnect?.(recoverAll)
  events.onDeliveryGap?.((gap) => (gap.all ? recoverAll() : applyLost(gap.events)))
}

export interface EventBridgeRecovery extends Pick<EventBridgeOptions, 'client' | 'queryClient' | 'streams'> {
  /** Reads again what the lost events name. */
  applyLost: (lost: LostEvents) => void
  lost: LostEvents
  /** Transcripts are read on from where they stand, which takes one small answer in place of a whole one. */
  resumeStreams: boolean
  /** The list of all visible issues was brought up to date in another way. */
  allVisibleCovered?: boolean
}

/** Makes good whatever the page may have missed: nothing it shows from before may pass for the present state. */
export function applyEventBridgeRecovery(recovery: EventBridgeRecovery): void {
  const { client, queryClient, streams, applyLost, lost, resumeStreams, allVisibleCovered = false } = recovery
  const cache = queryClient.getQueryCache()
  const covered = allVisibleCovered ? cache.find({ queryKey: queryKeys.allVisibleIssues() }) : undefined
  const isStream = ({ queryKey }: Query) =>
    queryKeyMatchers.sessionStream.match(queryKey) || queryKeyMatchers.subagentPanel.match(queryKey)
  const keptStreams =
    resumeStreams && streams
      ? cache.findAll({
          type: 'active',
          predicate: ({ queryKey, state }) =>
            queryKeyMatchers.sessionStream.match(queryKey) &&
            state.status === 'success' &&
            streams.canResume(state.data),
        })
      : []

  void queryClient.invalidateQueries({ refetchType: 'none', predicate: (query) => query !== covered })
  applyLost(lost)

  const readSessions = async () => {
    await queryClient.invalidateQueries({ queryKey: queryKeys.agentSessions() })
    const state = queryClient.getQueryState<SessionRecord[]>(queryKeys.agentSessions())
    if (state?.status === 'success' && state.data) clearTaskLaunchFailures(queryClient, state.data)
  }
  logFailure('event-bridge.readSessions', readSessions())

  if (resumeStreams) {
    void queryClient.invalidateQueries({
      predicate: (query) =>
        isStream(query) &&
        !keptStreams.includes(query) &&
        (queryKeyMatchers.sessionStream.match(query.queryKey) || query.state.data !== undefined),
    })
    for (const { queryKey } of keptStreams) {
      const { sessionId } = queryKeyMatchers.sessionStream.parse(queryKey)!
      const read = streams!.readAfterResume(queryClient, client, String(sessionId))
      logFailure('event-bridge.readAfterKeptStreamRead', read)
    }
  }
  // Everything else that is on screen.
  void queryClient.refetchQueries(
    { type: 'active', stale: true, predicate: (query) => !isStream(query) },
    { cancelRefetch: false },
  )
}

/** A task whose session runs has nothing left of the launch to show. */
export function clearTaskLaunchFailures(queryClient: QueryClient, sessions: readonly SessionRecord[]): void {
  for (const { taskId, worktreeId, adapterId, accountId } of sessions) {
    if (taskId === undefined) continue
    const failureKey = queryKeys.taskSessionSpawnFailure(taskId)
    const failure = queryClient.getQueryData(failureKey)
    const isAboutSession =
      isRecord(failure) &&
      failure.worktreeId === worktreeId &&
      failure.adapterId === adapterId &&
      (failure.accountId ?? null) === (accountId ?? null)
    if (isAboutSession) queryClient.setQueryData(failureKey, null)
    const phaseKey = queryKeys.taskLaunchPhase(taskId)
    if (queryClient.getQueryData(phaseKey) != null) queryClient.setQueryData(phaseKey, null)
  }
}
