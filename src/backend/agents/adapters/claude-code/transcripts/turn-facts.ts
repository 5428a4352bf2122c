/*
 * Reads single transcript records into facts about a turn: its mode, model, token use, tool calls,
 * compaction and the text that was loaded into the context. `turnFactsOf` picks a reader by record
 * type, and a user record goes through two of them whose findings are merged. `observationOf` is a
 * separate way in, which reports only the answering model or the time at which agents were killed.
 * No state is kept between records, and null means that a record has nothing to tell.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, listOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { FeedObservation } from '#backend/agents/adapters/members/transcripts.ts'
import { textsOf } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { inputTokensOf, requestIdOf, tokensOf } from './prompt-cache.ts'
import { blocksOf, interruptionMarker, promptTextOf, slashCommandOf } from './records.ts'

type ContextLoad = NonNullable<TurnFacts['contextLoads']>[number]

const skillBodyMarker = 'Base directory for this skill:'

/**
 * Counts keys and not values, so a key that holds undefined would still pass as a fact. Optional
 * facts are therefore set or spread in only when they exist.
 */
const orNull = <Facts extends object>(facts: Facts) => (Object.keys(facts).length > 0 ? facts : null)
/**
 * Lengths are UTF-16 code units, not tokens or bytes. Entries that are not text are skipped, so
 * callers may pass unread JSON values.
 */
const sizeOf = (texts: unknown[]) => texts.filter(isText).reduce((sum, text) => sum + text.length, 0)

/** The model that answered. The program's own messages, such as errors, name no model but `<synthetic>`. */
function modelOf(record: JsonRecord): string | undefined {
  const model = textOf(recordOf(record.message)?.model)
  return model === '<synthetic>' ? undefined : model
}

export function turnFactsOf(record: unknown): TurnFacts | null {
  if (!isRecord(record)) return null
  switch (record.type) {
    case 'system': {
      if (record.subtype !== 'compact_boundary') return null
      const { trigger, preTokens } = recordOf(record.compactMetadata) ?? {}
      const mode = trigger === 'manual' || trigger === 'auto' ? trigger : undefined
      // A boundary without readable metadata still yields a compaction, only without its details.
      return { compaction: withoutUndefined({ mode, contextBefore: finiteNumberOf(preTokens) }) }
    }
    case 'permission-mode': {
      const id = textOf(record.permissionMode)
      return id ? { mode: { id, declared: 'change' } } : null
    }
    case 'user':
      // Spreading null adds no keys, so two empty findings merge to an empty object, which
      // `orNull` turns into null.
      return orNull({ ...promptFactsOf(record), ...contextLoadsOf(record) })
    case 'attachment':
      return attachmentContextLoads(record)
    case 'assistant':
      return answerFactsOf(record)
    default:
      return null
  }
}

function answerFactsOf(record: JsonRecord): TurnFacts | null {
  const facts: TurnFacts = {}
  const model = modelOf(record)
  if (model) facts.model = { id: model, declared: 'response' }
  const usage = recordOf(recordOf(record.message)?.usage)
  const id = requestIdOf(record)
  // Token counts without a request ID are dropped, while the model and tool calls of the same
  // record are still reported.
  if (usage && id) {
    const tokens = { ...inputTokensOf(usage), output: tokensOf(usage.output_tokens) }
    const thought = recordOf(usage.output_tokens_details)?.thinking_tokens
    // Usage made up of zeros is no request: input 0 with output 12 is kept, all zeros are not.
    // Thinking tokens have no say in this, since they are read apart from `tokens`.
    if (Object.values(tokens).some((count) => count > 0)) {
      facts.request = { id, ...tokens, ...(thought !== undefined && { thought: tokensOf(thought) }) }
    }
  }
  const toolCalls = blocksOf(record, 'tool_use').flatMap((use) => textOf(use.id) ?? [])
  if (toolCalls.length > 0) facts.toolCalls = toolCalls
  return orNull(facts)
}

export function promptFactsOf(record: JsonRecord): TurnFacts | null {
  // The order of these checks matters. Summaries, interruptions and task notifications also arrive
  // as user records, and each returns before a mode or a command could be read from it as if a
  // person had prompted.
  if (record.isCompactSummary) return { notPrompt: true }
  const text = promptTextOf(record)
  if (text.startsWith(interruptionMarker)) return { interrupted: true, notPrompt: true }
  if (text.startsWith('<task-notification>')) return { wakesAgent: true }
  const modeId = textOf(record.permissionMode)
  const facts: TurnFacts = modeId ? { mode: { id: modeId, declared: 'prompt' } } : {}
  const command = slashCommandOf(text)
  // The mode stays with the command. `commandAfter` holds the parent record's ID and is left out
  // when there is no parent.
  if (command) return { ...facts, command, ...(isText(record.parentUuid) && { commandAfter: record.parentUuid }) }
  if (text.startsWith('<local-command-caveat>') && isText(record.uuid)) facts.localCaveatId = record.uuid
  return orNull(facts)
}

export function contextLoadsOf(record: JsonRecord): TurnFacts | null {
  // Only meta records are searched for a skill body, so a typed prompt that opens with the same
  // words is not counted as one. A match returns at once, without a look at tool results.
  const text = record.isMeta ? promptTextOf(record) : ''
  if (text.startsWith(skillBodyMarker)) {
    const callId = textOf(record.sourceToolUseID)
    return { contextLoads: [{ category: 'skill_body', chars: text.length, ...(callId && { callId }) }] }
  }
  // A result without text is kept with 0 chars, unlike an attachment load, which must have a size
  // above zero. One without a call ID is dropped, as it could not be matched to its call.
  const toolResults = blocksOf(record, 'tool_result').flatMap(({ tool_use_id: callId, content }) =>
    isText(callId) && (isText(content) || Array.isArray(content)) ? { callId, chars: sizeOf(textsOf(content)) } : [],
  )
  return toolResults.length > 0 ? { toolResults } : null
}

export function attachmentContextLoads(record: JsonRecord): TurnFacts | null {
  // Loads without text are removed here, so the cases in `loadsOf` need not check for missing
  // content: an absent field simply adds up to 0.
  const contextLoads = loadsOf(recordOf(record.attachment) ?? {}).filter(({ chars }) => chars > 0)
  return contextLoads.length > 0 ? { contextLoads } : null
}

function loadsOf(attachment: JsonRecord): ContextLoad[] {
  const one = (category: string, texts: unknown[]) => [{ category, chars: sizeOf(texts) }]
  switch (attachment.type) {
    case 'instructions':
      return one(
        'instructions',
        recordsOf(attachment.files).map((file) => file.content),
      )
    case 'skill_listing':
      return one('skill_listing', [attachment.content])
    case 'agent_listing_delta':
      return one('agent_listing', listOf(attachment.addedLines))
    case 'mcp_instructions_delta':
      return one('mcp_instructions', listOf(attachment.addedBlocks))
    case 'nested_memory':
      return one('nested_instructions', [recordOf(attachment.content)?.content])
    case 'invoked_skills':
      // Each skill becomes a load of its own, under its name, whereas the other cases add their
      // texts up into one load.
      return recordsOf(attachment.skills).flatMap(({ name, content }) =>
        isText(name) && isText(content) ? { category: 'skill_body', chars: content.length, skill: name } : [],
      )
    default:
      return []
  }
}

export function observationOf(record: unknown): FeedObservation | null {
  // Side chains are left out, so a sub-agent's model is not reported as that of the conversation.
  if (!isRecord(record) || record.isSidechain) return null
  if (record.type === 'system' && record.subtype === 'agents_killed') {
    // A missing or unreadable timestamp parses to NaN, and the observation is then dropped rather
    // than given a false time.
    const agentsKilledAt = Date.parse(textOf(record.timestamp) ?? '')
    return Number.isNaN(agentsKilledAt) ? null : { agentsKilledAt }
  }
  const modelId = record.type === 'assistant' && modelOf(record)
  return modelId ? { modelId } : null
}
