import { finiteNumberOf, isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { toolIdentityOf } from '#common/agents/tool-identity.ts'
import { commandShape, type CommandShape } from '../commands/command-shape.ts'
import { commandSteps, commandSubject, type CommandStep } from '../commands/command-steps.ts'
import { relativizeCommandPath, type PathContext } from '../commands/display-path.ts'
import type { CommandVocabulary } from '../store/vocabulary.ts'
import type { EventBase, ToolCallEvent } from './events.ts'

/** What is needed to tell what a tool call did. */
export interface CallContext {
  vocabulary: CommandVocabulary
  /** The folder in which the agent works. */
  root: string | null
}

const skillTools: readonly unknown[] = ['Skill', 'skill', 'use_skill']

/**
 * The name under which a tool call is counted: `mcp:server/tool`, `execute:git commit | git push`, `skill:name` or
 * `tool:name`. Undefined when the agent says nothing about it.
 */
export function toolCallSubject(call: unknown, vocabulary: CommandVocabulary): string | undefined {
  if (!isRecord(call)) return undefined
  const mcp = mcpTarget(call)
  if (mcp) return `mcp:${mcp}`
  const input = recordOf(call.rawInput)
  const ofCommand = commandSubject(stepsOf(call), vocabulary)
  if (ofCommand) return ofCommand
  const meta = recordOf(call._meta)
  const name = textOf(call.name) ?? textOf(recordOf(meta?.claudeCode)?.toolName) ?? textOf(meta?.toolName)
  if (!name) return undefined
  const skill = skillTools.includes(name) && textOf(input?.skill)?.trim().replace(/^\//, '')
  return skill ? `skill:${skill}` : `tool:${name}`
}

function mcpTarget(call: JsonRecord): string | undefined {
  const found = toolIdentityOf(call)
  if (found.kind === 'match') return `${found.identity.server}/${found.identity.tool}`
  return recordOf(call._meta)?.is_mcp_tool_call === true ? textOf(recordOf(call.rawInput)?.server) : undefined
}

function commandOf(call: JsonRecord): string | undefined {
  return call.kind === 'execute' ? textOf(recordOf(call.rawInput)?.command) : undefined
}

function stepsOf(call: JsonRecord): CommandStep[] | undefined {
  const command = commandOf(call)
  return (command && commandSteps(command)) || undefined
}

/** Everything that the updates of a tool call have said so far. */
export interface ToolCallRecord {
  kind?: string
  claudeToolName?: string
  toolName?: string
  mcp?: boolean
  shape?: CommandShape
  steps?: CommandStep[]
  subject?: string
}

/**
 * Adds an update to what is known of a tool call. Agents report a call piece by piece, and later updates leave out what
 * earlier ones said.
 */
export function mergeToolCallUpdate(record: ToolCallRecord, update: JsonRecord, context: CallContext): void {
  const meta = recordOf(update._meta)
  record.kind = textOf(update.kind) ?? record.kind
  record.claudeToolName ??= textOf(recordOf(meta?.claudeCode)?.toolName)
  record.toolName ??= textOf(meta?.toolName)
  if (meta?.is_mcp_tool_call === true) record.mcp = true

  const seen = {
    ...update,
    kind: record.kind,
    _meta: {
      ...meta,
      toolName: record.toolName,
      claudeCode: { ...recordOf(meta?.claudeCode), toolName: record.claudeToolName },
      is_mcp_tool_call: record.mcp,
    },
  }
  const command = commandOf(seen)
  if (command) {
    record.shape ??= commandShape(command, context.root) ?? undefined
    record.steps ??= commandSteps(command) ?? undefined
  }
  const candidate = toolCallSubject(seen, context.vocabulary)
  const isBetter = record.subject?.startsWith('tool:') && candidate && !candidate.startsWith('tool:')
  if (record.subject === undefined || isBetter) record.subject = candidate
}

/** Makes the event of a tool call that has ended, out of the only update that reports it. */
export function toolCallEventFromUpdate(
  base: EventBase,
  at: number | null,
  update: JsonRecord,
  worktree: string | null,
  paths: PathContext,
): ToolCallEvent {
  const pathKey = pathKeyOf(update, worktree, paths)
  return {
    ...base,
    type: 'tool_call',
    at,
    callKey: textOf(update.toolCallId) ?? '',
    kind: textOf(update.kind) ?? 'other',
    status: 'completed',
    asked: false,
    inSubagent: textOf(recordOf(recordOf(update._meta)?.claudeCode)?.parentToolUseId) !== undefined,
    ...(pathKey && { pathKey }),
  }
}

function pathKeyOf(update: JsonRecord, worktree: string | null, paths: PathContext): string | undefined {
  const [first] = Array.isArray(update.locations) ? update.locations : []
  const path = textOf(recordOf(first)?.path)
  return (path && relativizeCommandPath(path, worktree, paths)) || undefined
}

/** A count that can be stored, which is whole and not below 0; undefined for any other value. */
export function countOf(value: unknown): number | undefined {
  const number = finiteNumberOf(value)
  return number === undefined || number < 0 ? undefined : Math.round(number)
}
