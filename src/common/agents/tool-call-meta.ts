import { recordOf, textOf } from '#common/json/read.ts'

/** Orvane's own block in the `_meta` of an update or a tool call. */
export const ownMetaKey = 'orvane'

/** What Orvane's adapters note about a tool call that belongs to a sub-agent, or is one. */
export interface ToolCallMeta {
  /** The call of the sub-agent inside which this one runs. */
  parentToolCallId?: string
  subagent?: true
  interrupted?: true
  failure?: string
  /** The sub-agent's steps are shown the standard way, under its own card. */
  standard?: true
  cancellable?: boolean
  /** The sub-agent can be sent messages. */
  addressable?: true
}

export function readToolCallMeta(meta: unknown): ToolCallMeta | undefined {
  const own = recordOf(recordOf(meta)?.[ownMetaKey])
  if (!own) return undefined
  const result: ToolCallMeta = {}
  for (const member of ['parentToolCallId', 'failure'] as const) {
    const text = textOf(own[member])
    if (text) result[member] = text
  }
  for (const member of ['subagent', 'interrupted', 'standard', 'addressable'] as const) {
    if (own[member] === true) result[member] = true
  }
  if (typeof own.cancellable === 'boolean') result.cancellable = own.cancellable
  return result.parentToolCallId || result.subagent || result.interrupted ? result : undefined
}

/**
 * The call that stands for the sub-agent to which an update belongs, by our mark or by Claude Code's own. What a helper says is
 * never the word of the agent that the person talks to.
 */
export const parentToolCallOf = (meta: unknown): string | undefined =>
  readToolCallMeta(meta)?.parentToolCallId ?? textOf(recordOf(recordOf(meta)?.claudeCode)?.parentToolUseId)

/** The conversation of its own that a sub-agent of Codex holds. */
export interface SubagentThreadLink {
  threadId: string
  path: string
  ended: boolean
  interrupted?: true
}

const threadActivities: readonly unknown[] = ['started', 'interacted', 'interrupted', 'completed']

export function readSubagentThreadLink(call: { _meta?: unknown; rawInput?: unknown }): SubagentThreadLink | undefined {
  const subagent = recordOf(recordOf(recordOf(call._meta)?.codex)?.subagent)
  const fromMeta = subagent && threadLink(subagent.threadId, subagent.path, subagent.activity)
  if (fromMeta) return fromMeta
  const input = recordOf(call.rawInput)
  if (!input || !threadActivities.includes(input.activityKind)) return undefined
  return threadLink(input.agentThreadId, input.agentPath, input.activityKind)
}

function threadLink(threadId: unknown, path: unknown, activity: unknown): SubagentThreadLink | undefined {
  const [id, where] = [textOf(threadId), textOf(path)]
  if (!id || !where) return undefined
  const interrupted = activity === 'interrupted'
  return {
    threadId: id,
    path: where,
    ended: interrupted || activity === 'completed',
    ...(interrupted && { interrupted }),
  }
}
