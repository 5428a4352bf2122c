import type { ToolCallStatus } from '#common/session/acp.ts'
import type { ToolCallEntry, TranscriptEntry } from './entries.ts'

type Rows = readonly TranscriptEntry[]

export interface PublishedToolCalls {
  /**
   * Where the calls stand, by their ids. The table grows with the transcript and is shared by the states that follow each
   * other: what an older one finds there is a hint, and counts only when the row is really its own.
   */
  places: Map<string, number>
  /** The ids of those that are not done. */
  open: ReadonlySet<string>
}

/** Finds the tool calls of a transcript, so that news of one among thousands needs no search. */
export class ToolCallIndex {
  readonly #published: PublishedToolCalls
  readonly #messages: Rows
  readonly #deferred: readonly ToolCallEntry[]

  constructor(published: PublishedToolCalls, messages: Rows, deferred: readonly ToolCallEntry[]) {
    this.#published = published
    this.#messages = messages
    this.#deferred = deferred
  }

  static rebuild(messages: Rows, deferred: readonly ToolCallEntry[]): ToolCallIndex {
    return new ToolCallIndex(publishedToolCalls(messages), messages, deferred)
  }

  /** Null when the index was made for other lists. */
  publishedFor(state: { messages: Rows; deferredToolCalls: readonly ToolCallEntry[] }): PublishedToolCalls | null {
    return state.messages === this.#messages && state.deferredToolCalls === this.#deferred ? this.#published : null
  }
}

export function publishedToolCalls(messages: Rows): PublishedToolCalls {
  const places = new Map<string, number>()
  const open = new Set<string>()
  for (const [place, entry] of messages.entries()) {
    if (entry.type !== 'tool_call') continue
    places.set(entry.toolCallId, place)
    if (isRunning(entry.status)) open.add(entry.toolCallId)
  }
  return { places, open }
}

export const isRunning = (status: ToolCallStatus): boolean => status === 'pending' || status === 'in_progress'

/** -1 for a call that is not among the rows. */
export function findToolCallRow(
  { places }: Pick<PublishedToolCalls, 'places'>,
  messages: Rows,
  toolCallId: string,
): number {
  const isCall = (entry: TranscriptEntry | undefined) => entry?.type === 'tool_call' && entry.toolCallId === toolCallId
  const place = places.get(toolCallId)
  if (place === undefined || isCall(messages[place])) return place ?? -1
  return messages.findLastIndex(isCall)
}
