/*
 * Turns a session's tool calls into graph nodes: a card for a single call, a card for a cluster of
 * calls of one kind, and a card for each file of a call. `clusterToolCalls` splits the calls, and
 * its two lists have the shapes that `addToolCallNode` and `addToolClusterNode` take. Nodes leave
 * through the context's `push`, a parent before its children. File nodes copy paths, pulse and
 * time from the finished tool node, so that node has to be built first.
 */
import type { ToolKind } from '#common/session/acp.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { headlineOf } from '#ui/session/transcript/requests/tools/call-headline.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { AgentGraphNode, AgentGraphNodeKind, PushNode } from './graph.ts'
import { combinePulses, isInFlight, pulseOfCall, pulses } from './pulse.ts'
import { lastSeenAt, measuredDuration, type ToolCallObservations } from './tool-call-times.ts'

/** Fewer calls of one kind are drawn one by one. */
const smallestCluster = 3

/**
 * A call without a kind counts as 'other', so that it can be grouped too.
 */
export type ClusteredKind = ToolKind | 'other'

interface ClusteredCalls {
  /** The calls that are drawn one by one. */
  drawn: ToolCallEntry[]
  /**
   * Each pair has at least `smallestCluster` calls. The pairs stand in the order in which their
   * kinds first occur.
   */
  clusters: [ClusteredKind, ToolCallEntry[]][]
  /** How many calls are in clusters. */
  clustered: number
}

/** Groups finished tool calls by their kind. A running call never disappears in a cluster. */
export function clusterToolCalls(
  calls: readonly ToolCallEntry[],
  groupTools: boolean,
  keepApart: (call: ToolCallEntry) => boolean = () => false,
): ClusteredCalls {
  // A copy, because `drawn` may be changed by its receiver while `calls` is read-only.
  if (!groupTools) return { drawn: [...calls], clusters: [], clustered: 0 }
  const staysApart = (call: ToolCallEntry) => isInFlight(call) || keepApart(call)
  // Calls that stay apart are taken out before the groups are counted. Two finished reads and a
  // running one make a group of two, so all three are drawn one by one.
  const settled = calls.filter((call) => !staysApart(call))
  const byKind = Map.groupBy(settled, ({ kind }): ClusteredKind => kind ?? 'other')
  // The `!` holds only for settled calls, since just those were grouped. The key has to be built
  // as in `groupBy` above.
  const isClustered = ({ kind }: ToolCallEntry) => byKind.get(kind ?? 'other')!.length >= smallestCluster
  // Each call ends up in `drawn` or in one cluster, so `drawn.length + clustered` equals
  // `calls.length`. Three finished reads and one finished edit give one drawn call, one cluster
  // and `clustered` 3. Calls that stay apart come first in `drawn`, so the order of `calls` isn't
  // kept.
  return {
    drawn: [...calls.filter(staysApart), ...settled.filter((call) => !isClustered(call))],
    clusters: [...byKind].filter(([, members]) => members.length >= smallestCluster),
    clustered: settled.filter(isClustered).length,
  }
}

/**
 * Spread into the node as it is, so these names have to match the node's own fields.
 */
export interface NodePlace {
  parentId: string
  depth: number
  sessionId: string
  taskId: string
}

export interface ToolNodeContext {
  push: PushNode
  observations: ToolCallObservations
  t: Translator
}

export function addToolCallNode(
  { push, observations, t }: ToolNodeContext,
  call: ToolCallEntry,
  place: NodePlace,
  kind: AgentGraphNodeKind,
): AgentGraphNode {
  const { toolCallId, rawInput } = call
  const { sessionId } = place
  const pulse = pulseOfCall(call)
  const durationMs = measuredDuration(observations, sessionId, toolCallId)
  const lastActivityAt = activityOf(call, observations, sessionId)
  const { detail: sublabel } = headlineOf(call)
  // Optional fields are spread in only when they have a value, so a missing one leaves no key
  // behind. The checks against undefined keep a duration of 0, and a `rawInput` of null is shown
  // as JSON.
  const node: AgentGraphNode = {
    ...place,
    id: `c:${sessionId}:${toolCallId}`,
    kind,
    label: call.title,
    ...(sublabel && { sublabel }),
    pulse,
    ...(lastActivityAt !== undefined && { lastActivityAt }),
    toolKind: call.kind ?? 'other',
    onLivePath: false,
    detail: {
      rows: [{ label: t('agentGraph.detail.status'), value: t(pulses[pulse].label) }],
      ...(rawInput !== undefined && {
        body: typeof rawInput === 'string' ? rawInput : JSON.stringify(rawInput, null, 2),
        bodyKind: typeof rawInput === 'string' ? 'text' : 'json',
      }),
      paths: pathsOf(call),
      ...(durationMs !== undefined && { durationMs }),
    },
  }
  push(node)
  return node
}

function activityOf(
  { completedAt, timestamp, toolCallId }: ToolCallEntry,
  observations: ToolCallObservations,
  sessionId: string,
): number | undefined {
  const seen = lastSeenAt(observations, sessionId, toolCallId)
  const told = Date.parse(completedAt ?? timestamp ?? '')
  // The later of the two times wins: 5000 told and 7000 seen give 7000. A told time that can't be
  // parsed is NaN and would spoil `Math.max`, so then only `seen` counts, which may be undefined.
  return Number.isNaN(told) ? seen : Math.max(told, seen ?? 0)
}

/**
 * `flatMap` also narrows the type, so that `path`, `oldText` and `newText` can be read from the
 * result.
 */
const diffsOf = ({ content = [] }: ToolCallEntry) => content.flatMap((part) => (part.type === 'diff' ? [part] : []))

/** The files that a call names or changes. */
export const pathsOf = (call: ToolCallEntry): string[] => [
  ...new Set([...(call.locations ?? []), ...diffsOf(call)].flatMap(({ path }) => (path ? [path] : []))),
]

interface ClusterOptions {
  expanded: boolean
  /**
   * Matters only when the cluster is expanded, because a closed one draws no calls.
   */
  drawsFiles: boolean
}

/** `hidden` is the number of calls in the cluster. */
export function addToolClusterNode(
  context: ToolNodeContext,
  calls: readonly ToolCallEntry[],
  toolKind: ClusteredKind,
  place: NodePlace,
  { expanded, drawsFiles }: ClusterOptions,
): { node: AgentGraphNode; hidden: number } {
  const { push, observations, t } = context
  const { parentId, depth, sessionId, taskId } = place
  const members = calls.map((call) => {
    const pulse = pulseOfCall(call)
    const durationMs = measuredDuration(observations, sessionId, call.toolCallId)
    const { detail: sublabel } = headlineOf(call)
    return {
      id: call.toolCallId,
      label: call.title,
      pulse,
      status: t(pulses[pulse].label),
      ...(sublabel && { sublabel }),
      ...(durationMs !== undefined && { durationMs }),
    }
  })
  // A file counts once however many calls touch it: two calls on one file and a third on another
  // give 2.
  const paths = [...new Set(calls.flatMap(pathsOf))]
  const failures = members.filter(({ pulse }) => pulse === 'failed').length
  // A plain sum, so calls that ran side by side each count in full. Unmeasured calls add 0, and a
  // sum of 0 is left out of the detail.
  const durationMs = members.reduce((sum, member) => sum + (member.durationMs ?? 0), 0)
  // `?? []` drops calls without a time. If none is left, the length check below keeps `Math.max`
  // from returning -Infinity.
  const times = calls.flatMap((call) => activityOf(call, observations, sessionId) ?? [])
  const count = calls.length
  // The id is made of the parent and the kind, not of the calls, so it stays the same when the
  // cluster grows, and a stored set of expanded ids still matches. A parent can therefore have
  // only one cluster of each kind.
  const node: AgentGraphNode = {
    ...place,
    id: `k:${parentId}:${toolKind}`,
    kind: 'cluster',
    label: t(`agentGraph.toolKind.${toolKind}`),
    badge: t('agentGraph.badge.group'),
    sublabel:
      paths.length > 0
        ? t('agentGraph.node.toolClusterFiles', { count, files: paths.length })
        : t('agentGraph.node.toolCluster', { count }),
    pulse: combinePulses(members.map(({ pulse }) => pulse)) ?? 'done',
    ...(times.length > 0 && { lastActivityAt: Math.max(...times) }),
    count,
    ...(failures > 0 && { failures }),
    toolKind,
    onLivePath: false,
    expandable: true,
    expanded,
    detail: { rows: [], members, paths, ...(durationMs > 0 && { durationMs }) },
  }
  push(node)
  if (!expanded) return { node, hidden: count }
  for (const call of calls) {
    // Members hang from the cluster instead of its parent. With the cluster at depth 3, they are
    // at 4 and their files at 5.
    const inside = { parentId: node.id, depth: depth + 1, sessionId, taskId }
    const member = addToolCallNode(context, call, inside, 'tool')
    if (drawsFiles) addFileNodes(context, member, call)
  }
  return { node, hidden: 0 }
}

/** Adds a node for each file of a call. */
export function addFileNodes(
  { push, t }: Pick<ToolNodeContext, 'push' | 't'>,
  tool: AgentGraphNode,
  call: ToolCallEntry,
): void {
  const lineOf = (path: string) => call.locations?.find((location) => location.path === path)?.line ?? undefined
  for (const path of new Set(tool.detail.paths)) {
    // Diffs with equal old and new text are left out. Missing old text counts as null, which
    // differs from every string, so a diff that only adds text is kept.
    const diffs = diffsOf(call)
      .filter((diff) => diff.path === path && (diff.oldText ?? null) !== diff.newText)
      .map(({ oldText, newText }) => {
        const startLine = lineOf(path)
        return { oldText: oldText ?? null, newText, ...(startLine !== undefined && { startLine }) }
      })
    // The id contains the tool's id, so a file that two calls touch gets a node under each. The
    // pulse is only 'live' or 'done': the files of a failed call are shown as 'done'.
    push({
      id: `f:${tool.id}:${path}`,
      kind: 'file',
      depth: tool.depth + 1,
      parentId: tool.id,
      label: baseName(path),
      sublabel: path,
      pulse: tool.pulse === 'live' ? 'live' : 'done',
      ...(tool.lastActivityAt !== undefined && { lastActivityAt: tool.lastActivityAt }),
      sessionId: tool.sessionId,
      taskId: tool.taskId,
      onLivePath: false,
      detail: {
        rows: [{ label: t('agentGraph.detail.path'), value: path }],
        paths: [path],
        ...(diffs.length > 0 && { diffs }),
      },
    })
  }
}
