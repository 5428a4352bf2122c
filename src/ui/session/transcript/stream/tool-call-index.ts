import type { ToolCallEntry, TranscriptEntry } from './entries.ts'

type Rows = readonly TranscriptEntry[]

/**
 * Where the tool calls of a transcript stand, by their ids, so that news of one among thousands finds its row at once. The
 * table grows with the transcript and is shared by the states that follow each other: what an older one finds there is a
 * hint, and counts only when the row is really its own.
 */
export class ToolCallIndex {
  readonly #places: Map<string, number>
  readonly #messages: Rows
  readonly #deferred: readonly ToolCallEntry[]

  private constructor(places: Map<string, number>, messages: Rows, deferred: readonly ToolCallEntry[]) {
    this.#places = places
    this.#messages = messages
    this.#deferred = deferred
  }

  static rebuild(messages: Rows, deferred: readonly ToolCallEntry[]): ToolCallIndex {
    return new ToolCallIndex(toolCallPlaces(messages), messages, deferred)
  }

  /** The table, if it was made for these very lists. */
  publishedFor(state: { messages: Rows; deferredToolCalls: readonly ToolCallEntry[] }): Map<string, number> | null {
    return state.messages === this.#messages && state.deferredToolCalls === this.#deferred ? this.#places : null
  }

  /** For lists that came out of the ones before, after the table was brought up to date with them. */
  static over(places: Map<string, number>, messages: Rows, deferred: readonly ToolCallEntry[]): ToolCallIndex {
    return new ToolCallIndex(places, messages, deferred)
  }
}

export function toolCallPlaces(messages: Rows): Map<string, number> {
  const places = new Map<string, number>()
  for (const [place, entry] of messages.entries()) {
    if (entry.type === 'tool_call') places.set(entry.toolCallId, place)
  }
  return places
}

/** -1 for a call that is not among the rows. */
export function findToolCallRow(places: ReadonlyMap<string, number>, messages: Rows, toolCallId: string): number {
  const isCall = (entry: TranscriptEntry | undefined) => entry?.type === 'tool_call' && entry.toolCallId === toolCallId
  const place = places.get(toolCallId)
  if (place === undefined || isCall(messages[place])) return place ?? -1
  return messages.findLastIndex(isCall)
}
