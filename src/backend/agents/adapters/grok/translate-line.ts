import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ToolCallContent, ToolCallStatus, ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'
import { createLineReplay } from '../shared/replay-lines.ts'
import { usageOfWholeInput } from '../shared/token-usage.ts'
import { diffItem, fromAgent, messageChunk, textItems, userChunk } from '../shared/transcript-updates.ts'
import { summaryFile } from './home.ts'

const unreadable = 'grok session replay unreadable'
const kinds: ToolKind[] = [
  'read',
  'edit',
  'delete',
  'move',
  'search',
  'execute',
  'think',
  'fetch',
  'switch_mode',
  'other',
]
const statuses: ToolCallStatus[] = ['pending', 'in_progress', 'completed', 'failed']

/** Grok stores the notifications of the protocol as it sends them, and its own beside them. */
function updateIn(record: unknown): JsonRecord | undefined {
  const { method, params } = recordOf(record) ?? {}
  const update = recordOf(recordOf(params)?.update)
  return isText(method) && method.endsWith('session/update') && isText(update?.sessionUpdate) ? update : undefined
}

export function translateLine(record: unknown): SessionUpdate[] {
  const update = updateIn(record)
  const text = textOf(recordOf(update?.content)?.text)
  switch (update?.sessionUpdate) {
    case 'user_message_chunk':
      return userChunk(text)
    case 'agent_message_chunk':
      return messageChunk(text)
    case 'agent_thought_chunk':
      return text ? [fromAgent({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text } })] : []
    case 'tool_call':
    case 'tool_call_update':
      return translateToolCall(update)
    default:
      return []
  }
}

function translateToolCall(entry: JsonRecord): SessionUpdate[] {
  const toolCallId = textOf(entry.toolCallId)
  if (!toolCallId) return []
  const [content, locations] = [recordsOf(entry.content).flatMap(contentOf), locationsOf(entry)]
  const members = withoutUndefined({
    title: textOf(entry.title),
    kind: kinds.find((kind) => kind === entry.kind),
    status: statuses.find((status) => status === entry.status),
    content: content.length > 0 ? content : undefined,
    locations: locations.length > 0 ? locations : undefined,
  })
  const [rawInput, rawOutput] = [recordOf(entry.rawInput), recordOf(entry.rawOutput)]
  if (entry.sessionUpdate === 'tool_call_update') {
    return [fromAgent({ sessionUpdate: 'tool_call_update', toolCallId, ...members, ...(rawOutput && { rawOutput }) })]
  }
  const call = Object.assign({ title: 'Tool', kind: 'other', status: 'pending' } as const, members)
  return [fromAgent({ sessionUpdate: 'tool_call', toolCallId, ...call, ...(rawInput && { rawInput }) })]
}

function contentOf({ type, content, path, oldText, newText }: JsonRecord): ToolCallContent[] {
  if (type === 'content') return textItems([recordOf(content)?.text])
  return type === 'diff' && textOf(path) ? diffItem(path as string, isText(oldText) ? oldText : null, newText) : []
}

const locationsOf = ({ locations }: JsonRecord) =>
  recordsOf(locations).flatMap((location) => {
    const [path, line] = [textOf(location.path), finiteNumberOf(location.line)]
    return path ? [{ path, ...(line !== undefined && { line }) }] : []
  })

export function stopReasonOf(record: unknown): string | undefined {
  const update = updateIn(record)
  return update?.sessionUpdate === 'turn_completed' ? textOf(update.stop_reason) : undefined
}

export function turnFactsOf(record: unknown): TurnFacts | null {
  const update = updateIn(record)
  const usage = update?.sessionUpdate === 'turn_completed' ? recordOf(update.usage) : undefined
  if (!usage) return null
  const turnUsage = usageOfWholeInput({
    input: usage.inputTokens,
    output: usage.outputTokens,
    cacheRead: usage.cachedReadTokens,
    cacheWrite: usage.cacheCreationTokens,
    thought: usage.reasoningTokens,
  })
  // Sub-agents count as well, and may have worked with other models.
  const [id, ...others] = Object.keys(recordOf(usage.modelUsage) ?? {})
  return { turnUsage, ...(id && others.length === 0 && { model: { id, declared: 'response' } }) }
}

/** Grok counts in seconds. */
export function timeOf(record: unknown): string | undefined {
  const { timestamp, params } = recordOf(record) ?? {}
  const exact = finiteNumberOf(recordOf(recordOf(params)?._meta)?.agentTimestampMs)
  return new Date(exact ?? (finiteNumberOf(timestamp) ?? NaN) * 1000).toJSON() ?? undefined
}

export const touchedPathsOf = (record: unknown) =>
  recordsOf(updateIn(record)?.content).flatMap(({ type, path }) => (type === 'diff' && textOf(path)) || [])

export const replayTranscript: NonNullable<ExternalTranscripts['replay']> = async (
  path,
  sessionId,
  logger,
  emit,
  options,
) => {
  const nothing = { count: 0, truncated: false }
  const replaySummary = async (summary: string) => {
    try {
      await stat(summary)
      return { status: 'ok', ...nothing } as const
    } catch (err) {
      if (!isMissing(err)) logger.warn(unreadable, { sessionId, code: codeOf(err) })
      return { status: isMissing(err) ? 'not-found' : 'unreadable', ...nothing } as const
    }
  }
  if (basename(path) === summaryFile) return replaySummary(path)

  const lines = { updates: 0, skipped: 0 }
  const replay = createLineReplay(unreadable, (record) => {
    lines[updateIn(record) ? 'updates' : 'skipped']++
    return translateLine(record)
  })
  const result = await replay(path, sessionId, logger, emit, options)
  // Nobody has prompted it yet.
  if (result.status === 'not-found') return replaySummary(join(dirname(path), summaryFile))
  if (result.status !== 'ok' || lines.updates > 0 || lines.skipped === 0) return result
  logger.warn('grok session replay found no session update lines', { sessionId, skipped: lines.skipped })
  return { status: 'unreadable', ...nothing }
}
