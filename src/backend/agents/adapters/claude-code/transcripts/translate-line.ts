import { isRecord, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { sessionOriginFromPromptHead } from '#common/prompts/prompt-origin.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ConversationFormat } from '#backend/agents/adapters/members/conversation-format.ts'
import { fromAgent, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { planOf, tasksAfter, type PlannedTask } from './plans.ts'
import { blocksOf, contentOf, interruptionMarker, isUserPrompt, promptTextOf, slashCommandOf } from './records.ts'
import { ClaudeToolCallTranslator, type ToolUse } from './tools/translator.ts'
import { promptCacheEventOf } from './prompt-cache.ts'
import { titlePart } from './titles.ts'
import { observationOf, turnFactsOf } from './turn-facts.ts'

/** Plain JSON, so that it can be stored between two reads of one file. */
interface LineState {
  /** The tool calls that have no result yet. */
  open?: ToolUse[]
  tasks?: PlannedTask[]
  /**
   * The file holds nothing but a side chain, which is then the conversation. In any other file, a side chain is what
   * sub-agents said, and is left out.
   */
  isSubagentFile?: boolean
}

// What a chat announces to the bridge, so that a conversation looks the same from either side.
const translator = new ClaudeToolCallTranslator(
  { terminalOutput: true, terminalOutputDelta: false },
  { keepsMeta: true },
)

export function translateLine(record: unknown, state: LineState): SessionUpdate[] {
  if (!isRecord(record)) return []
  if (record.type === 'permission-mode') {
    const currentModeId = textOf(record.permissionMode)
    return currentModeId ? [fromAgent({ sessionUpdate: 'current_mode_update', currentModeId })] : []
  }
  if (record.type !== 'user' && record.type !== 'assistant' && record.type !== 'attachment') return []
  if (record.isSidechain && !state.isSubagentFile) return []
  if (record.type === 'attachment') return translateAttachment(record)
  return record.type === 'user' ? translateUser(record, state) : translateAnswer(record, state).map(fromAgent)
}

function translateAnswer(record: JsonRecord, state: LineState): AcpSessionUpdate[] {
  const messageId = textOf(recordOf(record.message)?.id)
  const content = contentOf(record)
  const blocks: JsonRecord[] = typeof content === 'string' ? [{ type: 'text', text: content }] : recordsOf(content)
  return blocks.flatMap((block): AcpSessionUpdate[] => {
    if (block.type === 'tool_use') {
      const id = textOf(block.id)
      if (!id) return []
      const use = { id, name: textOf(block.name) ?? '', input: recordOf(block.input) ?? {} }
      state.open = [...(state.open ?? []), use]
      return [translator.toolCall(use, { cwd: textOf(record.cwd) })]
    }
    const isThought = block.type === 'thinking'
    const text = textOf(isThought ? block.thinking : block.text)
    const sessionUpdate = isThought ? 'agent_thought_chunk' : 'agent_message_chunk'
    return text ? [{ sessionUpdate, content: { type: 'text', text }, ...(messageId && { messageId }) }] : []
  })
}

function translateUser(record: JsonRecord, state: LineState): SessionUpdate[] {
  const updates = blocksOf(record, 'tool_result').flatMap((result) => translateResult(result, record, state))
  const text = promptTextOf(record)
  const cancelled = text.startsWith(interruptionMarker)
  if (!cancelled && !isUserPrompt({ ...record, isSidechain: false })) return updates.map(fromAgent)
  for (const { id } of state.open ?? []) updates.push(translator.unfinished({ toolCallId: id, ran: true, cancelled }))
  state.open = []
  const last: SessionUpdate[] = cancelled ? [{ type: 'turn_complete', stopReason: 'cancelled' }] : promptOf(text)
  return [...updates.map(fromAgent), ...last]
}

function promptOf(text: string, marks: { steered?: true } = {}): SessionUpdate[] {
  const own = stripInjectedContext(text)
  // Orvane has only told the agent of something, and pages show nobody's words.
  if (own.trim() === '' && text !== '') return userChunk(text)
  const origin = sessionOriginFromPromptHead(text, own)
  return [{ type: 'user_prompt', text: asTyped(own) || '[Image]', ...(origin && { origin }), ...marks }]
}

/**
 * A prompt that was sent while the program worked. It went into the running turn, and is written down as an attachment
 * of that.
 */
function translateAttachment({ attachment }: JsonRecord): SessionUpdate[] {
  const { type, isMeta, prompt: content } = recordOf(attachment) ?? {}
  const sent = { type: 'user', isMeta, message: { content } }
  return type === 'queued_command' && isUserPrompt(sent) ? promptOf(promptTextOf(sent), { steered: true }) : []
}

function asTyped(text: string): string {
  const command = slashCommandOf(text)
  if (!command) return text
  return `${command} ${/<command-args>([^]*?)<\/command-args>/.exec(text)?.[1] ?? ''}`.trim()
}

function translateResult(result: JsonRecord, record: JsonRecord, state: LineState): AcpSessionUpdate[] {
  const use = state.open?.find(({ id }) => id === result.tool_use_id)
  // The result's call lies before the part of the file that is read.
  if (!use) return []
  state.open = state.open!.filter((other) => other !== use)
  const structured = record.toolUseResult
  const updates = translator.result(use, result, { structured })
  if (result.is_error) return updates
  const added = translator.hookResult(use, structured)
  const tasks = tasksAfter(state.tasks ?? [], use, result, structured)
  if (tasks) state.tasks = tasks
  return [...(added ? [added] : []), ...updates, ...(tasks ? [planOf(tasks)] : [])]
}

export const claudeConversations: ConversationFormat = {
  translateLine,
  ofSubagents: {
    translateLine: (record, state) => translateLine(record, Object.assign(state, { isSubagentFile: true })),
    observeTurnFacts: (record) => turnFactsOf({ ...recordOf(record), isSidechain: false }),
  },
  titlePart,
  observe: observationOf,
  observeTurnFacts: turnFactsOf,
  observePromptCache: promptCacheEventOf,
  hostBlockTags: ['system-reminder', 'ide_opened_file', 'ide_selection'],
  unreadable: 'external transcript replay unreadable',
}
