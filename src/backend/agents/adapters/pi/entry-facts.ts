/*
 * Reads facts about model, effort, cache use, turns, spend and changed files out of single entries
 * of a Pi session file. Each exported function takes one raw record and keeps no state between
 * calls. All of them first split the record into the entry and its message, because some facts lie
 * on the one and some on the other.
 */
import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { FeedObservation, PromptCacheEvent, SpendEntry } from '../members/transcripts.ts'
import { textsOf } from '../shared/transcript-updates.ts'

/** What the entries of a session file tell beside the conversation. */

function partsOf(record: unknown): { entry: JsonRecord; message: JsonRecord } {
  // The message stays an empty record unless the entry is of type `message`, so the role checks of
  // the callers fail without a test for null.
  const entry = recordOf(record) ?? {}
  return { entry, message: (entry.type === 'message' && recordOf(entry.message)) || {} }
}

export function observationOf(record: unknown): FeedObservation | null {
  const { entry, message } = partsOf(record)
  if (entry.type === 'model_change') {
    const [provider, model] = [textOf(entry.provider), textOf(entry.modelId)]
    return provider && model ? { modelId: `${provider}/${model}` } : null
  }
  // The level lies on the entry itself when it was changed, and on the message when an assistant
  // answered. Any other entry gives null.
  const source = entry.type === 'thinking_level_change' ? entry : message.role === 'assistant' ? message : {}
  const effortId = textOf(source.thinkingLevel)
  return effortId ? { effortId } : null
}

/**
 * A missing or negative count becomes 0 and a fraction is cut off: 7.9 gives 7, and -3 gives 0.
 */
const countOf = (value: unknown) => Math.max(0, Math.floor(finiteNumberOf(value) ?? 0))

export function promptCacheEventOf(record: unknown): PromptCacheEvent | undefined {
  const { entry, message } = partsOf(record)
  if (entry.type === 'compaction') return { kind: 'turn-start', compaction: true }
  if (message.role === 'user') return { kind: 'turn-start' }
  const [usage, id, at] = [recordOf(message.usage), textOf(entry.id), textOf(entry.timestamp)]
  if (message.role !== 'assistant' || !usage || !id || !at) return undefined
  const counts = {
    input: countOf(usage.input),
    cacheRead: countOf(usage.cacheRead),
    cacheWrite: countOf(usage.cacheWrite),
  }
  // A request whose counts are all 0 is no cache event, though `turnFactsOf` still reports it as a
  // request.
  return Object.values(counts).some(Boolean) ? { kind: 'request', id: `pi:${id}`, at, ...counts } : undefined
}

export function turnFactsOf(record: unknown): TurnFacts | null {
  const { entry, message } = partsOf(record)
  if (entry.type === 'compaction') {
    // A compaction is reported even if its size before is unknown; the member is then left out.
    return { compaction: withoutUndefined({ contextBefore: finiteNumberOf(entry.tokensBefore) }) }
  }
  const callId = textOf(message.toolCallId)
  if (message.role === 'toolResult' && callId) {
    return { toolResults: [{ callId, chars: textsOf(message.content).join('').length }] }
  }
  const [usage, id] = [recordOf(message.usage), textOf(entry.id)]
  if (message.role !== 'assistant' || !usage || !id) return null
  const [provider, model] = [textOf(message.provider), textOf(message.model)]
  return {
    request: {
      id,
      input: countOf(usage.input),
      output: countOf(usage.output),
      cacheRead: countOf(usage.cacheRead),
      cacheWrite: countOf(usage.cacheWrite),
    },
    toolCalls: recordsOf(message.content).flatMap((part) => (part.type === 'toolCall' && textOf(part.id)) || []),
    ...(provider && model && { model: { id: `${provider}/${model}`, declared: 'response' } }),
  }
}

const paidEntries: unknown[] = ['usage', 'compaction', 'branch_summary']
const paidRoles: unknown[] = ['assistant', 'toolResult']

export function spendOf(record: unknown): SpendEntry | null {
  const { entry, message } = partsOf(record)
  // Paid entries have their usage on themselves, paid messages one level deeper. Everything else
  // has no cost.
  const { usage } = paidEntries.includes(entry.type)
    ? entry
    : paidRoles.includes(message.role)
      ? message
      : { usage: null }
  // The -1 marks a missing cost, which keeps it apart from a real cost of 0: the latter gives an
  // entry with amount 0, the former null.
  const amount = finiteNumberOf(recordOf(recordOf(usage)?.cost)?.total) ?? -1
  const id = textOf(entry.id)
  return id && amount >= 0 ? { id: `pi:${id}`, amount, currency: 'USD' } : null
}

export function touchedPathsOf(record: unknown): string[] {
  // The paths come from the calls, not from their results, so a call that failed later is included
  // too.
  const calls = recordsOf(partsOf(record).message.content).filter(({ type }) => type === 'toolCall')
  const changes = calls.filter(({ name }) => name === 'edit' || name === 'write')
  return changes.flatMap((call) => textOf(recordOf(call.arguments)?.path) ?? [])
}
