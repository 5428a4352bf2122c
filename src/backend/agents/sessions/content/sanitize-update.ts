import { toolDisplayTitle } from '#common/agents/tool-title.ts'
import { isContentBlock, isToolCallContent, messageChunks } from '#common/session/content-forms.ts'
import { isRecord, recordOf, recordsOf, type JsonRecord } from '#common/json/read.ts'
import { withoutPasteMarks } from '#common/prompts/paste-marks.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/**
 * The methods of updates that an agent sends as such, but that are served as notifications of their own; by the kind of
 * update.
 */
export type UpdateReroutes = ReadonlyMap<unknown, string>

/**
 * Cleans a `session/update` of what agents get wrong, so that whoever applies it can trust its form. The update itself
 * is changed. Every other message passes as it is.
 */
export function sanitizeSessionUpdate<Message extends { method?: string; params?: unknown }>(
  message: Message,
  logger: ScopedLogger,
  reroutes: UpdateReroutes = new Map(),
): Message {
  if (message.method !== 'session/update' || !isRecord(message.params)) return message
  const { update } = message.params
  if (!isRecord(update)) return message
  const method = reroutes.get(update.sessionUpdate)
  if (method !== undefined) return { ...message, method }

  const { sessionUpdate: kind } = update
  if (kind === 'tool_call' || kind === 'tool_call_update') sanitizeToolCall(update, logger)
  if (messageChunks.has(kind)) cleanChunk(update, logger)
  if (kind === 'user_message_chunk') cleanPrompt(update)
  if (kind === 'tool_call') cleanTitle(update, logger)
  if (kind === 'plan') cleanPlan(update, logger)
  if (kind === 'plan_update') cleanPlan(recordOf(update.plan) ?? {}, logger)
  if (kind === 'available_commands_update') cleanCommands(update, logger)
  return message
}

/** Cleans a tool call, which comes in updates and with requests for permission. */
export function sanitizeToolCall(call: JsonRecord, logger: ScopedLogger): void {
  for (const member of ['content', 'locations']) {
    if (call[member] == null || Array.isArray(call[member])) continue
    logger.warn('acp-sanitize-dropped-list', { member })
    delete call[member]
  }
  // The text of this tool tells the agent how to plan, and is no plan to show or approve.
  if (call.kind === 'switch_mode' && call.name === 'EnterPlanMode') call.kind = 'other'
  cleanLocations(call, logger)
  if (!Array.isArray(call.content) || call.content.every(isToolCallContent)) return
  logger.warn('acp-sanitize-dropped-content', { toolCallId: call.toolCallId })
  call.content = call.content.filter(isToolCallContent)
}

function cleanChunk(update: JsonRecord, logger: ScopedLogger) {
  if (isContentBlock(update.content)) return
  logger.warn('acp-sanitize-chunk-content', { kind: update.sessionUpdate })
  update.content = { type: 'text', text: typeof update.content === 'string' ? update.content : '' }
}

/**
 * Takes the marks of a terminal's paste out of a prompt: a conversation that is told anew may have been held in a
 * terminal.
 */
function cleanPrompt({ content }: JsonRecord) {
  if (isRecord(content) && typeof content.text === 'string') content.text = withoutPasteMarks(content.text)
}

function cleanLocations(update: JsonRecord, logger: ScopedLogger) {
  if (!Array.isArray(update.locations)) return
  const given: unknown[] = update.locations
  const kept = given.flatMap((location, index) => {
    if (!isRecord(location)) {
      logger.warn('acp-sanitize-dropped-location', { index, value: location })
      return []
    }
    if (typeof location.path !== 'string') {
      logger.warn('acp-sanitize-dropped-location', { index, reason: 'non-string path', path: location.path })
      return []
    }
    const line = location.line ?? null
    const cleanLine = line === null ? null : lineNumberOf(line)
    if (cleanLine === line) return [location]
    logger.warn('acp-sanitize-line', { index, from: line, to: cleanLine })
    return [{ ...location, line: cleanLine }]
  })
  if (kept.length < given.length || kept.some((location, index) => location !== given[index])) update.locations = kept
}

/** The number of a line; null when the value is none. */
function lineNumberOf(line: unknown): number | null {
  const number = typeof line === 'string' && line.trim() !== '' ? Number(line) : line
  return typeof number === 'number' && Number.isFinite(number) && number >= 0 ? Math.floor(number) : null
}

function cleanTitle(update: JsonRecord, logger: ScopedLogger) {
  const { title, kind } = update
  const cleanTitle = toolDisplayTitle(title, kind)
  if (cleanTitle === title) return
  logger.warn('acp-sanitize-tool-title', { from: title, to: cleanTitle, kind })
  update.title = cleanTitle
}

const planStatuses = new Map([
  ['pending', 'pending'],
  ['in_progress', 'in_progress'],
  ['active', 'in_progress'],
  ['running', 'in_progress'],
  ['completed', 'completed'],
  ['complete', 'completed'],
  ['done', 'completed'],
  // The protocol has no word for it, and nothing of the entry is left to do.
  ['cancelled', 'completed'],
])
const planPriorities = new Map(['high', 'medium', 'low'].map((priority) => [priority, priority]))

const cleanedWords = [
  { member: 'status', words: planStatuses, fallback: 'pending', message: 'acp-sanitize-plan-status' },
  { member: 'priority', words: planPriorities, fallback: 'medium', message: 'acp-sanitize-plan-priority' },
]

function cleanPlan({ entries }: JsonRecord, logger: ScopedLogger) {
  if (!Array.isArray(entries)) return
  for (const [index, entry] of (entries as unknown[]).entries()) {
    if (!isRecord(entry)) continue
    for (const { member, words, fallback, message } of cleanedWords) {
      const given = entry[member]
      const word = words.get(snakeCase(given)) ?? fallback
      if (word === given) continue
      logger.warn(message, { index, from: given, to: word })
      entry[member] = word
    }
    const { content } = entry
    if (typeof content === 'string') continue
    logger.warn('acp-sanitize-plan-content', { index, content })
    entry.content = content === null || content === undefined ? '' : JSON.stringify(content)
  }
}

function cleanCommands(update: JsonRecord, logger: ScopedLogger) {
  const { availableCommands: given } = update
  const commands = recordsOf(given).filter(({ name }) => typeof name === 'string')
  if (Array.isArray(given) && commands.length === given.length) return
  logger.warn('acp-sanitize-dropped-commands', { kept: commands.length })
  update.availableCommands = commands
}

function snakeCase(value: unknown): string {
  if (typeof value !== 'string') return ''
  return value
    .trim()
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .replace(/[\s-]+/g, '_')
    .toLowerCase()
}
