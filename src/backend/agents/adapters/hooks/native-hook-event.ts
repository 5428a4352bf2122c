/*
 * Guards the border between untyped hook data and the typed event. `parseNativeHookEvent` checks
 * each member by itself, so one bad value costs only that member and not the event.
 * `factsOfHookInput` renames what a program gives its hook command to the event's member names,
 * without checking it.
 */
import { isText } from '#common/json/checks.ts'
import { isRecord, recordOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { HookOrigin, NativeHookEvent } from './hook-event.ts'

const text = (value: unknown) => (isText(value) ? value : undefined)

export function parseNativeHookEvent(value: unknown): NativeHookEvent | undefined {
  if (!isRecord(value)) return undefined
  // Required texts fall back to an empty one, while optional members without a valid value are
  // removed. `turn` has three states: absent if not sent, null if sent without a readable id, and
  // otherwise an object with the id.
  return withoutUndefined({
    sessionId: text(value.sessionId) ?? '',
    providerId: text(value.providerId) ?? '',
    event: text(value.event) ?? '',
    cwd: text(value.cwd) ?? '',
    matchedWorkspacePath: text(value.matchedWorkspacePath) ?? '',
    toolName: text(value.toolName),
    agentId: text(value.agentId),
    agentType: text(value.agentType),
    source: text(value.source),
    model: text(value.model),
    reason: text(value.reason),
    notificationType: text(value.notificationType),
    updatedAt: text(value.updatedAt) ?? '',
    subagents: Array.isArray(value.subagents) ? value.subagents : [],
    hookInput: recordOf(value.hookInput) ?? {},
    prompt: text(value.prompt),
    pid: typeof value.pid === 'number' ? value.pid : undefined,
    turn: 'turn' in value ? (readId(value.turn) ?? null) : undefined,
    origin: readOrigin(value.origin),
    delivery: readId(value.delivery),
  }) as NativeHookEvent
}

/** The members of a native hook event that stand in what a program gives its hook command. */
export function factsOfHookInput(input: JsonRecord): JsonRecord {
  // The values are still unchecked here. Session id and tool name are taken in either spelling,
  // the one with an underscore first.
  return {
    sessionId: input.session_id ?? input.sessionId,
    cwd: input.cwd,
    toolName: input.tool_name ?? input.toolName,
    agentId: input.agent_id,
    agentType: input.agent_type,
    source: input.source,
    model: input.model,
    reason: input.reason,
    notificationType: input.notification_type,
    prompt: input.prompt,
  }
}

/**
 * An empty id counts as none.
 */
function readId(value: unknown): { id: string } | undefined {
  const id = text(recordOf(value)?.id)
  return id ? { id } : undefined
}

/**
 * Without an `originId` the whole origin is dropped, even if a `clientRunId` was sent.
 */
export function readOrigin(value: unknown): HookOrigin | undefined {
  const [originId, clientRunId] = [text(recordOf(value)?.originId), text(recordOf(value)?.clientRunId)]
  return originId ? { originId, ...(clientRunId && { clientRunId }) } : undefined
}
