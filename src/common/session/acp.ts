/**
 * The Agent Client Protocol's records, as sessions keep them. Agents also send kinds and members that the protocol's
 * library doesn't know; they are stored and forwarded untouched, so readers must pass over what they don't recognise.
 */
import type {
  AvailableCommand,
  ContentBlock,
  PermissionOption,
  PlanEntry,
  SessionConfigOption,
  SessionUpdate as ProtocolSessionUpdate,
  StopReason,
  ToolCall,
  ToolCallContent,
  ToolCallLocation,
  ToolCallStatus,
  ToolCallUpdate,
  ToolKind,
} from '@agentclientprotocol/sdk/unstable'

export type {
  AvailableCommand,
  ContentBlock,
  PermissionOption,
  PlanEntry,
  SessionConfigOption,
  StopReason,
  ToolCall,
  ToolCallContent,
  ToolCallLocation,
  ToolCallStatus,
  ToolCallUpdate,
  ToolKind,
}

/** A sub-agent that the agent started beside its own conversation. */
export interface SubagentSpawned {
  sessionUpdate: 'subagent_spawned'
  toolCallId: string
  [member: string]: unknown
}

export type AcpSessionUpdate = ProtocolSessionUpdate | SubagentSpawned

export type ToolUpdate = Extract<AcpSessionUpdate, { sessionUpdate: 'tool_call' | 'tool_call_update' }>

export const isToolUpdate = (update: AcpSessionUpdate): update is ToolUpdate =>
  update.sessionUpdate === 'tool_call' || update.sessionUpdate === 'tool_call_update'
