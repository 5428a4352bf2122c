/*
 * Assembles the data of the agent graph for one choice of scope, filters and folding. It first
 * decides which sessions are covered, then watches the transcripts of some of them, builds the
 * whole graph and finally folds it. Each step is memoised on its own, so a change of depth folds
 * again without a rebuild. The builder lives as long as the component and gathers times and costs
 * from build to build, even while a past time is shown.
 */
import { useMemo, useState } from 'react'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useApprovals } from '#ui/session/transcript/requests/approvals/use-session-approvals.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { buildAgentGraph, turnNodeId, usageOf, type BuiltGraph } from '../model/build-graph.ts'
import { collectGraphFacets, isLiveSession, sessionMatchesFilters, type AgentGraphFilters } from '../model/filters.ts'
import { foldGraph } from '../model/fold.ts'
import { createFoldRule, type FoldChoice } from '../model/fold-rule.ts'
import { scopeKey, type AgentGraph, type AgentGraphScope } from '../model/graph.ts'
import { turnsAsOf } from '../model/replay.ts'
import { buildSessionTurns, type AgentGraphTurn } from '../model/session-turns.ts'
import { observeToolCallTimes, type ToolCallObservations } from '../model/tool-call-times.ts'
import { accumulateTurnCosts, type TurnCostEntry, type UsageSample } from '../model/turn-costs.ts'
import { useObservedStreams, type StreamsBySession } from './stream-reads.ts'

export interface GraphChoice extends FoldChoice {
  scope: AgentGraphScope | undefined
  filters: AgentGraphFilters
  /** The ids of opened clusters, and of ended sessions whose turns are read. */
  expanded: ReadonlySet<string>
  /** The past time to show, in milliseconds; null for the present. */
  asOf: number | null
}

/**
 * What the graph leaves out, as counts for a notice.
 */
export interface FoldSummary {
  clusteredTools: number
  filteredSessions: number
  idleTasks: number
  untracked: number
}

/** Tasks that have been idle for longer are left out of the graph of all tasks. */
const idleTaskMs = 24 * 3_600_000

/**
 * Shared empty lists for data that hasn't arrived. A literal `[]` as the default would be new on
 * each render and make the memos run again.
 */
const noSessions: readonly SessionRecord[] = []
const noApprovals: readonly PendingApproval[] = []

export function useAgentGraph(choice: GraphChoice) {
  const t = useTranslation()
  const { data: tasks, error } = useTasks()
  const { data: sessions = noSessions, isPending } = useAgentSessions()
  const { data: repos } = useRepositoryList()
  const { scope, filters, expanded, depth, collapsePastTurns, toggled, asOf } = choice
  // The scope as a string, so that an equal scope in a new object doesn't count as a change. It is
  // parsed back inside the memo.
  const scopedBy = scopeKey(scope)
  const { pending: approvals = noApprovals } = useApprovals()
  const now = useNow()

  const covered = useMemo(() => {
    const [taskIds, sessionIds] = JSON.parse(scopedBy) as [string[] | null, string[] | null]
    // A null list sets no limit; where both lists are given, a session has to be in both.
    const inScope = sessions.filter(
      ({ id, taskId = '' }) => (taskIds?.includes(taskId) ?? true) && (sessionIds?.includes(id) ?? true),
    )
    const repoOf = (id: string) => repos?.find((repo) => repo.id === id)
    const nameOf = (id: string) => {
      const repo = repoOf(id)
      return repo && { name: repo.customName ?? repo.name }
    }
    const matching = inScope.filter((session) => sessionMatchesFilters(session, nameOf(session.repoId), filters))
    const since = now - idleTaskMs
    const isRecent = (session: SessionRecord) => isLiveSession(session) || lastActivityAt(session) > since
    // Tasks with at least one matching session that is live or was active within the last 24
    // hours.
    const active = new Set(matching.filter(isRecent).map(({ taskId }) => taskId))
    // Someone who picked a scope, ended sessions or a search wants to see old work too, so idle
    // tasks stay in these cases.
    const isWhole = taskIds !== null || sessionIds !== null || filters.endedOnly || filters.query.trim() !== ''
    // Works by task, not by session: an old session stays as long as another one of its task is
    // recent.
    const shown = isWhole ? matching : matching.filter(({ taskId }) => active.has(taskId))
    // Taken from the sessions before filtering; otherwise unchecking an agent would remove its own
    // checkbox.
    const { adapters, repoIds } = collectGraphFacets(inScope)
    // With 10 sessions in scope and 7 that match, `filteredSessions` is 3. If those 7 belong to 4
    // tasks and 3 of these are shown, `idleTasks` is 1. A repository whose record isn't loaded is
    // left out of `repos`.
    return {
      tasks: sessionIds ? [] : (tasks ?? []),
      sessions: shown,
      adapters,
      repos: repoIds.flatMap((id) => (nameOf(id) ? [{ id, name: nameOf(id)!.name }] : [])),
      filteredSessions: inScope.length - matching.length,
      idleTasks: new Set(matching.map(({ taskId }) => taskId)).size - new Set(shown.map(({ taskId }) => taskId)).size,
    }
  }, [scopedBy, sessions, tasks, repos, filters, now])

  // Reading transcripts is limited to live sessions, sessions scoped by id and ended ones that
  // were opened.
  const observed = covered.sessions.filter(
    (session) => isLiveSession(session) || scope?.sessionIds !== undefined || expanded.has(`s:${session.id}`),
  )
  const streams = useObservedStreams(observed.map(({ id }) => id))
  // Kept in state so that one builder serves all renders; a new one would have lost its earlier
  // observations.
  const [builder] = useState(createGraphBuilder)
  const built = useMemo(
    () => builder.build({ ...covered, approvals, streams, groupTools: filters.groupTools, expanded, asOf, t }),
    [builder, covered, approvals, streams, filters.groupTools, expanded, asOf, t],
  )
  const graph = useMemo((): AgentGraph => {
    const isFolded = createFoldRule({ depth, collapsePastTurns, toggled })
    return foldGraph(built.graph, (node) => isFolded(node, built.graph.childrenOf.has(node.id)))
  }, [built, depth, collapsePastTurns, toggled])

  const { adapters, repos: facetRepos, filteredSessions, idleTasks } = covered
  // `untracked` counts observed sessions whose transcript has no data yet: 5 observed with 3
  // streams gives 2.
  const folded: FoldSummary = {
    clusteredTools: built.clusteredTools,
    filteredSessions,
    idleTasks,
    untracked: observed.length - streams.size,
  }
  return { graph, full: built.graph, turns: built.turns, folded, adapters, repos: facetRepos, isPending, error }
}

interface BuildInput {
  tasks: readonly { id: string; name: string }[]
  sessions: readonly SessionRecord[]
  approvals: readonly PendingApproval[]
  streams: StreamsBySession
  groupTools: boolean
  expanded: ReadonlySet<string>
  asOf: number | null
  t: Translator
}

/** Creates a builder that remembers what it has seen, because durations and costs need earlier builds. */
function createGraphBuilder() {
  const observations: ToolCallObservations = new Map()
  const samples = new Map<string, UsageSample>()
  const costs = new Map<string, TurnCostEntry>()
  // Turns by stream object. `useObservedStreams` keeps the object while the turns are the same, so
  // they are parsed once, and entries of replaced streams can be collected.
  let turnsOfStreams = new WeakMap<SessionStreamState, AgentGraphTurn[]>()
  let translatedBy: Translator | undefined

  return {
    build({ streams, sessions, approvals, asOf, t, ...input }: BuildInput): BuiltGraph & {
      turns: ReadonlyMap<string, readonly AgentGraphTurn[]>
    } {
      const now = Date.now()
      // The turns are built with the translator, so they can't be reused after a change of
      // language.
      if (t !== translatedBy) turnsOfStreams = new WeakMap()
      translatedBy = t
      const turns = new Map(
        [...streams].map(([sessionId, stream]): [string, AgentGraphTurn[]] => {
          const known = turnsOfStreams.get(stream) ?? buildSessionTurns(stream, t)
          turnsOfStreams.set(stream, known)
          return [sessionId, known]
        }),
      )
      // Times and costs are updated before the graph is built, because `buildAgentGraph` is given
      // both. They use the full turns and not the replayed ones, so looking at the past doesn't
      // disturb the record. Each session's usage is paired with its latest turn; a session without
      // turns has no entry in that map.
      observeToolCallTimes(streams, observations, now)
      accumulateTurnCosts(
        sessions.map(({ id, usage }) => ({ id, usage: readUsage(usage) })),
        new Map([...turns].flatMap(([id, own]) => (own.length > 0 ? [[id, turnNodeId(id, own.at(-1)!.ordinal)]] : []))),
        samples,
        costs,
      )
      const shownTurns = asOf === null ? turns : turnsAsOf(turns, asOf)
      // Approvals that are pending now say nothing about a past time, so a replay shows none.
      const waiting = asOf === null ? approvals.filter(({ status }) => status === 'pending') : []
      const drawn = { ...input, sessions, turns: shownTurns, approvals: waiting, observations, costs, now, t }
      // Returns the full turns, even when the graph shows an earlier time, so later turns remain
      // available during a replay.
      return { ...buildAgentGraph(drawn), turns }
    },
  }
}

/**
 * Narrows the usage to what the cost record is given. `cost` is left out altogether when missing
 * or empty, rather than set to undefined.
 */
function readUsage(usage: SessionRecord['usage']) {
  const { size, used, ...rest } = usageOf(usage)
  const cost = 'cost' in rest && rest.cost ? { cost: rest.cost } : {}
  return { size, used, ...cost }
}
