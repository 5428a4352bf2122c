import type { ToolKind } from '#common/session/acp.ts'
import type { Pulse } from './pulse.ts'

/** One build of a live tree that shows what agents do: tasks, their sessions, turns, tool calls and files. */
export interface AgentGraph {
  /** Parents come before their children. Nodes without a parent are the roots. */
  nodes: readonly AgentGraphNode[]
  edges: readonly AgentGraphEdge[]
  byId: ReadonlyMap<string, AgentGraphNode>
  /** The ids of each node's children; leaves have no entry. */
  childrenOf: ReadonlyMap<string, readonly string[]>
  /** The time of the build in milliseconds, from which every "ago" is counted. */
  sampledAt: number
}

export interface AgentGraphEdge {
  fromId: string
  toId: string
}

/** `tool` is a call inside an opened cluster, and `call` one directly below its turn. */
export type AgentGraphNodeKind = 'task' | 'session' | 'turn' | 'attention' | 'call' | 'cluster' | 'tool' | 'file'

export interface AgentGraphNode {
  /** The id stays the same in every build. */
  id: string
  kind: AgentGraphNodeKind
  depth: number
  parentId?: string
  label: string
  sublabel?: string
  badge?: string
  pulse: Pulse
  /** In milliseconds. */
  lastActivityAt?: number
  toolKind?: ToolKind
  sessionId: string
  taskId: string
  /** Something below this node is going on now. */
  onLivePath: boolean
  /** The node is on the path that follows the longest node of each level. */
  onSlowPath?: boolean
  /** How the node's duration compares with its siblings'. */
  speed?: 'slowest' | 'fastest'
  /** For clusters: how many calls they hold, and how many of those failed. */
  count?: number
  failures?: number
  expandable?: boolean
  expanded?: boolean
  /** How many hidden nodes this folded one stands for. */
  collapsed?: boolean
  hiddenCount?: number
  /** The id of the request that waits for the person. */
  requestId?: string
  /** How long it has waited for the person. */
  waitingMs?: number
  /** For sessions: how full the model's context is, from 0 to 1. */
  fill?: number
  detail: AgentGraphNodeDetail
}

export interface AgentGraphNodeDetail {
  rows: readonly { label: string; value: string; mono?: boolean }[]
  /** The input of a tool call. */
  body?: string
  bodyKind?: 'text' | 'json'
  paths: readonly string[]
  durationMs?: number
  members?: readonly ClusterMember[]
  diffs?: readonly FileDiffFacts[]
}

export interface ClusterMember {
  id: string
  label: string
  pulse: Pulse
  status: string
  sublabel?: string
  durationMs?: number
}

export interface FileDiffFacts {
  /** Null for a new file. */
  oldText: string | null
  newText: string
  startLine?: number
}

export type PushNode = (node: AgentGraphNode) => void

/** The tasks and sessions that a graph shows. Without either, it shows all. */
export interface AgentGraphScope {
  taskIds?: readonly string[]
  sessionIds?: readonly string[]
}

/** A key for the scope that depends only on the ids in it. */
export const scopeKey = ({ taskIds, sessionIds }: AgentGraphScope = {}): string => JSON.stringify([taskIds, sessionIds])
