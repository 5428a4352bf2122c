import type { ContentBlock } from '#common/session/acp.ts'
import type { AgentUpdate, SessionUpdate } from '#common/session/updates.ts'

/** An update as a log holds it. */
export interface LogEntry {
  update: SessionUpdate
  /** When it was stored, as an ISO time. */
  at: string
}

/** A piece of streamed text that may be joined with its neighbours. */
export interface CoalescibleChunk {
  kind: 'agent_message_chunk' | 'agent_thought_chunk'
  messageId: string | null
  text: string
  update: AgentUpdate
}

/**
 * The chunk's text, when that may be joined with others. Only plain streamed text may: annotations and metadata belong
 * to their own chunk.
 */
export function coalescibleChunk(entry: SessionUpdate): CoalescibleChunk | null {
  if (entry.type !== 'session_update') return null
  const { update } = entry
  if (update.sessionUpdate !== 'agent_message_chunk' && update.sessionUpdate !== 'agent_thought_chunk') return null
  const content: ContentBlock | undefined = update.content
  if (update._meta || content?.type !== 'text' || typeof content.text !== 'string') return null
  if (content.annotations || content._meta) return null
  return { kind: update.sessionUpdate, messageId: update.messageId ?? null, text: content.text, update: entry }
}

/** A chunk's update with another text. */
export function withChunkText({ update }: CoalescibleChunk, text: string): AgentUpdate {
  return { ...update, update: { ...update.update, content: { type: 'text', text } } as AgentUpdate['update'] }
}

export interface MessageChunkCoalescer {
  push(entry: LogEntry): void
  /** Hands over the text that is still gathered. To be called after the last entry. */
  flush(): void
}

export interface CoalescerOptions {
  /** A run is ended once its text has this length. */
  maxTextLength?: number
  /** Joins chunks whatever their times, and cuts texts that are too long, so that no entry exceeds the limit. */
  split?: boolean
}

const defaultMaxTextLength = 64 * 1024

/** Joins runs of streamed text; `sink` gets each resulting entry with the number of entries that it stands for. */
export function createMessageChunkCoalescer(
  sink: (entry: LogEntry, covered: number) => void,
  { maxTextLength = defaultMaxTextLength, split = false }: CoalescerOptions = {},
): MessageChunkCoalescer {
  let run: { first: LogEntry; chunk: CoalescibleChunk; texts: string[]; length: number } | null = null

  function flush() {
    if (!run) return
    const { first, chunk, texts } = run
    run = null
    if (texts.length === 1) sink(first, 1)
    else sink({ update: withChunkText(chunk, texts.join('')), at: first.at }, texts.length)
  }

  function joinsRun(chunk: CoalescibleChunk, at: string): boolean {
    if (run?.chunk.kind !== chunk.kind || run.chunk.messageId !== chunk.messageId) return false
    return split || chunk.kind === 'agent_thought_chunk' || run.first.at === at
  }

  return {
    push(entry) {
      const chunk = coalescibleChunk(entry.update)
      if (!chunk) {
        flush()
        sink(entry, 1)
        return
      }
      const { length } = chunk.text
      if (split && length > maxTextLength) {
        flush()
        for (const text of slicesOf(chunk.text, maxTextLength)) {
          sink({ update: withChunkText(chunk, text), at: entry.at }, 1)
        }
        return
      }
      if (split && run && run.length + length > maxTextLength) flush()
      if (run && joinsRun(chunk, entry.at)) {
        run.texts.push(chunk.text)
        run.length += length
      } else {
        flush()
        run = { first: entry, chunk, texts: [chunk.text], length }
      }
      if (run.length >= maxTextLength) flush()
    },
    flush,
  }
}

/**
 * Cuts a text into slices. A cut never goes through the two halves of a character, unless a slice has room for one half
 * only.
 */
function* slicesOf(text: string, maxLength: number): Generator<string> {
  for (let start = 0; start < text.length;) {
    let end = Math.min(start + maxLength, text.length)
    const splitsCharacter =
      end < text.length && /[\uD800-\uDBFF]/.test(text[end - 1] ?? '') && /[\uDC00-\uDFFF]/.test(text[end] ?? '')
    if (splitsCharacter && end - start > 1) end -= 1
    yield text.slice(start, end)
    start = end
  }
}
