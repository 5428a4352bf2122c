/*
 * Turns tasks, sessions, turns, requests and tool calls into one flat list of graph nodes, then
 * links it. `buildAgentGraph` goes down level by level: a task adds its sessions, a session its
 * turns, and a turn its requests and calls. These steps share a `Builder`, which collects the
 * nodes and counts the calls hidden in clusters. Nodes have to be pushed parent first, as
 * `linkNodes` depends on that order. Speed is marked last, on the linked graph.
 */
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { approvalFactsText } from '#ui/session/transcript/requests/approvals/facts-text.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { AgentGraph, AgentGraphNode } from './graph.ts'
import { combinePulses, pulseOfSession, type Pulse } from './pulse.ts'
import type { AgentGraphTurn, AskedRequest } from './session-turns.ts'
import { markSpeedAndSlowPath } from './speed.ts'
import type { ToolCallObservations } from './tool-call-times.ts'
import {
  addFileNodes,
  addToolCallNode,
  addToolClusterNode,
  clusterToolCalls,
  type NodePlace,
  type ToolNodeContext,
} from './tool-nodes.ts'
import type { TurnCostEntry } from './turn-costs.ts'

export interface GraphInput {
  /** The tasks in display order; empty for the graph of one session. */
  tasks: readonly { id: string; name: string }[]
  sessions: readonly SessionRecord[]
  /** The turns of the sessions whose transcripts are read, by session id. */
  turns: ReadonlyMap<string, readonly AgentGraphTurn[]>
  /** Approvals that wait for the person's answer. */
  approvals: readonly PendingApproval[]
  observations: ToolCallObservations
  costs: ReadonlyMap<string, TurnCostEntry>
  groupTools: boolean
  /** The ids of opened clusters. */
  expanded: ReadonlySet<string>
  /**
   * One moment for the whole graph: waiting times are measured against it and it becomes
   * `sampledAt`.
   */
  now: number
  t: Translator
}

export interface BuiltGraph {
  graph: AgentGraph
  /** How many tool calls are inside closed clusters. */
  clusteredTools: number
}

/**
 * The prefixes keep nodes of different kinds apart in the one map of ids, even where a task and a
 * session share an id.
 */
export const taskNodeId = (taskId: string) => `t:${taskId}`
export const sessionNodeId = (sessionId: string) => `s:${sessionId}`
/**
 * Turn 3 of session abc is `u:abc:3`. `costs` is looked up by the same string, so its keys have to
 * keep this form.
 */
export const turnNodeId = (sessionId: string, ordinal: number) => `u:${sessionId}:${ordinal}`

export function buildAgentGraph(input: GraphInput): BuiltGraph {
  const { tasks, sessions, now } = input
  const nodes: AgentGraphNode[] = []
  const byTask = Map.groupBy(sessions, ({ taskId = '' }) => taskId)
  const builder: Builder = { input, push: (node) => void nodes.push(node), clusteredTools: 0 }
  for (const task of tasks) {
    const own = byTask.get(task.id) ?? []
    // A task without sessions gets no node. Without this check, `Math.max` of no values would give
    // -Infinity as its last activity.
    if (own.length === 0) continue
    const id = taskNodeId(task.id)
    builder.push({
      id,
      kind: 'task',
      depth: 0,
      label: task.name,
      pulse: combinePulses(own.map(pulseOfSession)) ?? 'idle',
      lastActivityAt: Math.max(...own.map(lastActivityAt)),
      sessionId: '',
      taskId: task.id,
      onLivePath: false,
      detail: { rows: [], paths: [] },
    })
    for (const session of own) addSession(builder, session, { parentId: id, depth: 1 })
  }
  // Sessions with no task, or with one that isn't in `tasks`, become roots at depth 0. When
  // `tasks` is empty, as for the graph of one session, this loop adds them.
  const listed = new Set(tasks.map(({ id }) => id))
  for (const session of sessions) {
    if (!listed.has(session.taskId ?? '')) addSession(builder, session, { depth: 0 })
  }

  const graph = linkNodes(nodes, now)
  markSpeedAndSlowPath(graph)
  return { graph, clusteredTools: builder.clusteredTools }
}

interface Builder {
  input: GraphInput
  push: (node: AgentGraphNode) => void
  clusteredTools: number
}

function linkNodes(nodes: AgentGraphNode[], sampledAt: number): AgentGraph {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const childrenOf = new Map<string, string[]>()
  const edges = []
  for (const { id, parentId } of nodes) {
    if (parentId === undefined) continue
    const siblings = childrenOf.get(parentId) ?? []
    siblings.push(id)
    childrenOf.set(parentId, siblings)
    edges.push({ fromId: parentId, toId: id })
  }
  // Parents stand before their children, so a walk from the end reaches every ancestor.
  for (const node of nodes.toReversed()) {
    if (node.pulse === 'live' || node.pulse === 'waiting') node.onLivePath = true
    const parent = node.parentId === undefined ? undefined : byId.get(node.parentId)
    // A waiting request thus marks its turn, then the session and then the task, one parent per
    // step.
    if (parent && node.onLivePath) parent.onLivePath = true
  }
  return { nodes, edges, byId, childrenOf, sampledAt }
}

function addSession(builder: Builder, session: SessionRecord, place: Pick<AgentGraphNode, 'parentId' | 'depth'>): void {
  const { input, push } = builder
  const { id: sessionId, taskId = '', usage, label, adapterName } = session
  const { used, size } = usageOf(usage)
  const id = sessionNodeId(sessionId)
  const pulse = pulseOfSession(session)
  // Undefined means that the turns haven't been read, which makes the node expandable. An empty
  // list means that there are none, and the node isn't expandable.
  const turns = input.turns.get(sessionId)
  push({
    ...place,
    id,
    kind: 'session',
    label,
    sublabel: adapterName,
    pulse,
    lastActivityAt: lastActivityAt(session),
    sessionId,
    taskId,
    onLivePath: false,
    ...(size > 0 && { fill: used / size }),
    ...waitingFor(session, input.now),
    // The turns are read only when the person opens the node.
    ...(!turns && { expandable: true, expanded: false }),
    detail: { rows: [{ label: input.t('agentGraph.detail.agent'), value: adapterName }], paths: [] },
  })
  const inside = { parentId: id, depth: place.depth + 1 }
  // Pending approvals of this session go under its last turn, or directly under the session's node
  // when there are no turns to hold them.
  const approvals = input.approvals
    .filter(({ requesterSessionId }) => requesterSessionId === sessionId)
    .map((approval): AskedRequest => {
      const label = approvalFactsText(input.t, approval.facts).summary
      return { kind: 'approval', label, requestId: approval.id }
    })
  const last = turns?.at(-1)
  for (const turn of turns ?? []) {
    // An earlier turn is passed as done whatever the session is doing; the last one gets the
    // session's pulse.
    if (turn !== last) addTurn(builder, session, turn, inside, 'done')
    else addTurn(builder, session, { ...turn, attention: [...turn.attention, ...approvals] }, inside, pulse)
  }
  if (!last) for (const asked of approvals) addRequest(builder, session, asked, { ...inside, sessionId, taskId })
}

function addRequest(
  { input, push }: Builder,
  session: SessionRecord,
  { kind, label, requestId }: AskedRequest,
  place: NodePlace,
): void {
  push({
    ...place,
    id: `a:${place.parentId}:${requestId}`,
    kind: 'attention',
    requestId,
    label,
    sublabel: input.t(`agentGraph.node.${kind}`),
    pulse: 'waiting',
    onLivePath: true,
    ...waitingFor(session, input.now),
    // What can be answered here is shown with its answers.
    detail: { rows: [], paths: [], ...(kind === 'question' && { body: label, bodyKind: 'text' }) },
  })
}

function addTurn(
  builder: Builder,
  session: SessionRecord,
  turn: AgentGraphTurn,
  place: { parentId: string; depth: number },
  sessionPulse: Pulse,
): void {
  const { input, push } = builder
  const { t, costs } = input
  const { id: sessionId, taskId = '' } = session
  const id = turnNodeId(sessionId, turn.ordinal)
  const cost = costs.get(id)
  const name = t('agentGraph.node.turn', { count: turn.ordinal })
  // Trimming comes first, so leading blank lines don't count. With a missing or blank prompt, the
  // turn's name becomes the label and there is no sublabel.
  const prompt = turn.promptText?.trim().split('\n')[0]
  // The last turn of an idle session is over, so it is drawn as done, not as idle.
  const ended = sessionPulse === 'idle' ? 'done' : sessionPulse
  push({
    ...place,
    id,
    kind: 'turn',
    label: prompt || name,
    ...(prompt && { sublabel: name }),
    pulse: turn.attention.length > 0 ? 'waiting' : ended,
    ...(turn.startedAt !== null && { lastActivityAt: turn.startedAt }),
    sessionId,
    taskId,
    onLivePath: false,
    detail: {
      rows: cost
        ? [{ label: t('agentGraph.detail.tokens'), value: new Intl.NumberFormat(t.locale).format(cost.tokens) }]
        : [],
      ...(turn.promptText && { body: turn.promptText, bodyKind: 'text' }),
      paths: [],
    },
  })
  const inside = { parentId: id, depth: place.depth + 1, sessionId, taskId }
  for (const asked of turn.attention) addRequest(builder, session, asked, inside)
  addCalls(builder, turn.toolCalls, inside)
}

/** Adds tool calls to the graph. Those of a subagent go below the call that started it. */
function addCalls(builder: Builder, calls: readonly ToolCallEntry[], place: NodePlace): void {
  const { input, push } = builder
  const context: ToolNodeContext = { push, observations: input.observations, t: input.t }
  // A parent id that isn't among these calls is ignored. With calls A, B below A, and C below an
  // unlisted X, A and C are placed at the top level and B below A; without the check C would be
  // lost.
  const ids = new Set(calls.map(({ toolCallId }) => toolCallId))
  const inner = Map.groupBy(
    calls.filter(({ parentToolCallId }) => parentToolCallId !== undefined && ids.has(parentToolCallId)),
    ({ parentToolCallId }) => parentToolCallId!,
  )
  // Draws one level and calls itself for the calls inside a drawn one. `clusterToolCalls` is told
  // which calls have inner calls. A drawn call with inner calls gets those as children; one
  // without gets its files.
  const addLevel = (level: readonly ToolCallEntry[], at: NodePlace) => {
    const { drawn, clusters } = clusterToolCalls(level, input.groupTools, ({ toolCallId }) => inner.has(toolCallId))
    for (const call of drawn) {
      const node = addToolCallNode(context, call, at, 'call')
      const own = inner.get(call.toolCallId)
      if (own) addLevel(own, { ...at, parentId: node.id, depth: at.depth + 1 })
      else addFileNodes(context, node, call)
    }
    for (const [kind, members] of clusters) {
      // The key holds the parent as well as the kind, so opening a cluster leaves one of the same
      // kind elsewhere closed.
      const expanded = input.expanded.has(`k:${at.parentId}:${kind}`)
      const { hidden } = addToolClusterNode(context, members, kind, at, { expanded, drawsFiles: true })
      builder.clusteredTools += hidden
    }
  }
  addLevel(
    calls.filter(({ parentToolCallId }) => parentToolCallId === undefined || !ids.has(parentToolCallId)),
    place,
  )
}

/**
 * Other or missing usage gives zeros. `addSession` sets `fill` only for a size above 0, which
 * avoids a division by zero; 50 used of 200 gives 0.25.
 */
export function usageOf(usage: SessionRecord['usage']) {
  const isUsage = usage?.sessionUpdate === 'usage_update'
  return isUsage ? usage : { used: 0, size: 0 }
}

/**
 * Gives an empty object unless the session waits and the time of its last change is known, so
 * spreading it adds no `waitingMs`. A change at 2000 with `now` at 5000 gives 3000.
 */
const waitingFor = (session: SessionRecord, now: number): { waitingMs?: number } =>
  pulseOfSession(session) === 'waiting' && session.lastStateChangeAt !== undefined
    ? { waitingMs: now - session.lastStateChangeAt }
    : {}
