import type { ToolCallEntry, TranscriptEntry } from './entries.ts'

/**
 * Where the tool calls of a transcript stand, so that an update of one among thousands finds it at once. The table is
 * shared by the states that follow each other: each looks only at rows that it has itself.
 */
export class ToolCallIndex {
  readonly #places: Map<string, number>
  readonly #messages: readonly TranscriptEntry[]
  readonly #deferred: readonly ToolCallEntry[]

  private constructor(
    places: Map<string, number>,
    messages: readonly TranscriptEntry[],
    deferred: readonly ToolCallEntry[],
  ) {
    this.#places = places
    this.#messages = messages
    this.#deferred = deferred
  }

  static rebuild(messages: readonly TranscriptEntry[], deferred: readonly ToolCallEntry[]): ToolCallIndex {
    const places = new Map<string, number>()
    for (const [place, entry] of messages.entries()) {
      if (entry.type === 'tool_call') places.set(entry.toolCallId, place)
    }
    return new ToolCallIndex(places, messages, deferred)
  }
}
