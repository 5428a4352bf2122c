import type { ToolCallStatus } from '#common/session/acp.ts'
import type { ToolCallEntry, TranscriptEntry } from './entries.ts'

type Rows = readonly TranscriptEntry[]

export interface PublishedToolCalls {
  /**
   * The row index of each tool call. Consecutive states share the map, so an older state may find a newer index here,
   * and has to check that the row is really the call's.
   */
  places: Map<string, number>
  /** The ids of unfinished calls. */
  open: ReadonlySet<string>
}

/** Finds tool calls by id, without searching through thousands of rows for each update. */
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

/** The index of a tool call's row, or -1. */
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
