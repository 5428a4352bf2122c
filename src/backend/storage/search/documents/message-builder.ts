import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { MessageRole } from '#common/transcript-search/records.ts'
import type { ConversationRecord } from '#backend/storage/conversations/conversation-reader.ts'

/** What an update means for the messages of a conversation: more text, nothing, or the end of the open message. */
export type ConversationPart = { kind: 'text'; role: MessageRole; text: string } | { kind: 'skip' } | { kind: 'end' }

export function classifyConversationUpdate(entry: SessionUpdate): ConversationPart {
  if (entry.type !== 'session_update') return { kind: 'end' }
  const { update } = entry
  switch (update.sessionUpdate) {
    case 'user_message_chunk':
      return textPart('user', update.content)
    case 'agent_message_chunk':
      // A subagent talks to the agent, not to the user.
      if (parentToolCallOf(update._meta)) return { kind: 'skip' }
      return textPart('assistant', update.content)
    default:
      return { kind: 'end' }
  }
}

function textPart(role: MessageRole, content: { type: string; text?: unknown } | undefined): ConversationPart {
  if (content?.type !== 'text' || typeof content.text !== 'string') return { kind: 'skip' }
  return { kind: 'text', role, text: content.text }
}

export interface MessageEntry {
  role: MessageRole
  /** The place where the message begins. */
  offset: number
  at: number | null
  body: string
}

/** Joins the pieces of a conversation into messages. */
export interface MessageBuilder {
  push(record: ConversationRecord): void
  add(part: ConversationPart, place: { start: number; at: number | null }): void
  /** Answers the finished messages and forgets them. */
  take(): MessageEntry[]
  /** Ends the open message; false when there was none. */
  finish(): boolean
  /** The place where the latest message of the person begins. */
  readonly lastUserStart: number | null
}

export function createMessageBuilder(hostBlockTags: readonly string[] = []): MessageBuilder {
  let open: (Omit<MessageEntry, 'body'> & { texts: string[] }) | null = null
  let finished: MessageEntry[] = []
  let lastUserStart: number | null = null

  function finish() {
    if (!open) return false
    const { texts, ...message } = open
    open = null
    const text = texts.join('')
    const body = message.role === 'user' ? withoutBlocks(stripInjectedContext(text), hostBlockTags) : text
    if (body.trim() !== '') finished.push({ ...message, body })
    return true
  }

  function add(part: ConversationPart, { start, at }: { start: number; at: number | null }) {
    if (part.kind === 'skip') return
    if (part.kind === 'end' || part.role !== open?.role) finish()
    if (part.kind === 'end') return
    if (!open) {
      open = { role: part.role, offset: start, at, texts: [] }
      if (part.role === 'user') lastUserStart = start
    }
    open.texts.push(part.text)
  }

  return {
    push({ start, at, updates }) {
      const place = { start, at: at === null ? null : Date.parse(at) || null }
      for (const update of updates) {
        add(classifyConversationUpdate(update), place)
        // A whole prompt ends the message before it, and is one of its own.
        if (update.type === 'user_prompt') add({ kind: 'text', role: 'user', text: update.text }, place)
      }
    },
    add,
    take() {
      const taken = finished
      finished = []
      return taken
    },
    finish,
    get lastUserStart() {
      return lastUserStart
    },
  }
}

/** Removes blocks `<tag …>…</tag>` from a text. A block that isn't closed is the person's own text. */
function withoutBlocks(text: string, tags: readonly string[]): string {
  if (tags.length === 0) return text
  const opening = new RegExp(`<(${tags.map((tag) => RegExp.escape(tag)).join('|')})(?:\\s[^<>]*)?>`, 'g')
  const unclosed = new Set<string>()
  let kept = ''
  let from = 0
  for (let block = opening.exec(text); block; block = opening.exec(text)) {
    const closing = `</${block[1]}>`
    const end = unclosed.has(closing) ? -1 : text.indexOf(closing, opening.lastIndex)
    if (end === -1) {
      unclosed.add(closing)
      continue
    }
    kept += text.slice(from, block.index)
    from = opening.lastIndex = end + closing.length
  }
  return kept + text.slice(from)
}
