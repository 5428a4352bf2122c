import type { ToolKind } from '#common/session/acp.ts'
import type { Pulse } from './pulse.ts'

/** A live tree of what agents do: tasks, their sessions, turns, tool calls and files. One build of it. */
export interface AgentGraph {
  /** Parents before their children. Those without a parent are the roots. */
  nodes: readonly AgentGraphNode[]
  edges: readonly AgentGraphEdge[]
  byId: ReadonlyMap<string, AgentGraphNode>
  /** A node without an entry is a leaf. */
  childrenOf: ReadonlyMap<string, readonly string[]>
  /** Milliseconds: what every "ago" of the build is measured against. */
  sampledAt: number
}

export interface AgentGraphEdge {
  fromId: string
  toId: string
}

/** `tool` is a call inside an opened cluster; `call` one that hangs under its turn. */
export type AgentGraphNodeKind = 'task' | 'session' | 'turn' | 'attention' | 'call' | 'cluster' | 'tool' | 'file'

export interface AgentGraphNode {
  /** The same in every build. */
  id: string
  kind: AgentGraphNodeKind
  depth: number
  parentId?: string
  label: string
  sublabel?: string
  badge?: string
  pulse: Pulse
  /** Milliseconds. */
  lastActivityAt?: number
  toolKind?: ToolKind
  sessionId: string
  taskId: string
  /** Leads to something that goes on now. */
  onLivePath: boolean
  /** Lies on the way along the longest of each level. */
  onSlowPath?: boolean
  /** Among its siblings. */
  speed?: 'slowest' | 'fastest'
  /** Of a cluster: its calls, and those that failed. */
  count?: number
  failures?: number
  expandable?: boolean
  expanded?: boolean
  /** Stands for so many hidden descendants. */
  collapsed?: boolean
  hiddenCount?: number
  /** Of what waits for the person. */
  requestId?: string
  /** How long it has waited for the person. */
  waitingMs?: number
  /** Of a session: how full its context is, from 0 to 1. */
  fill?: number
  detail: AgentGraphNodeDetail
}

export interface AgentGraphNodeDetail {
  rows: readonly { label: string; value: string; mono?: boolean }[]
  /** What a call was given. */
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

/** All of the person's tasks and sessions, where neither is given. */
export interface AgentGraphScope {
  taskIds?: readonly string[]
  sessionIds?: readonly string[]
}

/** Depends on the ids alone, not on the lists that hold them. */
export const scopeKey = ({ taskIds, sessionIds }: AgentGraphScope = {}): string => JSON.stringify([taskIds, sessionIds])
