import type { SessionUpdate } from '#common/session/updates.ts'
import type { ToolCallEntry, TranscriptEntry } from '../entries.ts'
import type { SessionStreamState } from '../stream-state.ts'
import {
  findToolCallRow,
  isRunning,
  publishedToolCalls,
  ToolCallIndex,
  type PublishedToolCalls,
} from '../tool-call-index.ts'

/** An entry of a session's log that is applied to the stream. */
export interface UpdateRecord {
  type: 'update'
  sessionId: string
  update: SessionUpdate
  /** The ISO 8601 time; null for entries that a reader has added. */
  at: string | null
  seq: number
}

/** The fields with which every row begins. */
export interface RowStart {
  id: string
  sessionId: string
  sourceSeq: number
  timestamp?: string
}

/**
 * Builds the next state of a stream. Changed parts are copied once, however many entries are applied, and unchanged
 * ones are shared with the previous state.
 */
export class StreamEdit {
  /** The entry that is being applied. */
  record: UpdateRecord
  /** The indexes of the rows that this entry has added or changed. */
  readonly touched = new Set<number>()
  #state: SessionStreamState
  #ownsState = false
  #ownRows: TranscriptEntry[] | null = null
  #calls: PublishedToolCalls
  #ownOpen: Set<string> | null = null

  constructor(state: SessionStreamState, record: UpdateRecord) {
    this.#state = state
    this.record = record
    this.#calls = state.toolCallIndex.publishedFor(state) ?? publishedToolCalls(state.messages)
  }

  get state(): SessionStreamState {
    return this.#state
  }

  get rows(): readonly TranscriptEntry[] {
    return this.#state.messages
  }

  set(changes: Partial<SessionStreamState>): void {
    const state = this.#state
    const isChange = (member: keyof SessionStreamState) => changes[member] !== state[member]
    if (!(Object.keys(changes) as (keyof SessionStreamState)[]).some(isChange)) return
    this.#state = this.#ownsState ? Object.assign(state, changes) : { ...state, ...changes }
    this.#ownsState = true
  }

  /** Begins a row. Its id is made from the log's numbers, so that it is the same whenever the log is read. */
  startRow(prefix: string): RowStart {
    const { sessionId, at, seq } = this.record
    return { id: `${prefix}-${seq}`, sessionId, sourceSeq: seq, ...(at !== null && { timestamp: at }) }
  }

  addRow(entry: TranscriptEntry): void {
    const rows = this.#rowsToChange()
    this.touched.add(rows.length)
    if (entry.type === 'tool_call') {
      this.#calls.places.set(entry.toolCallId, rows.length)
      this.#noteStatus(entry)
    }
    rows.push(entry)
    this.set({ openReply: false })
  }

  setRow(place: number, entry: TranscriptEntry): void {
    if (this.rows[place] === entry) return
    this.#rowsToChange()[place] = entry
    this.touched.add(place)
    if (entry.type === 'tool_call') this.#noteStatus(entry)
  }

  removeRow(place: number): void {
    const rows = this.#rowsToChange()
    rows.splice(place, 1)
    this.#calls = publishedToolCalls(rows)
    this.#ownOpen = null
  }

  /** The unfinished tool calls, with their places. */
  openCalls(): { place: number; call: ToolCallEntry }[] {
    return [...this.#calls.open].flatMap((id) => {
      const place = findToolCallRow(this.#calls, this.rows, id)
      const call = this.rows[place]
      return call?.type === 'tool_call' ? [{ place, call }] : []
    })
  }

  findToolCall(toolCallId: string): ToolCallEntry | undefined {
    const row = this.rows[findToolCallRow(this.#calls, this.rows, toolCallId)]
    if (row?.type === 'tool_call') return row
    return this.state.deferredToolCalls.find((call) => call.toolCallId === toolCallId)
  }

  replaceToolCall(entry: ToolCallEntry): void {
    const place = findToolCallRow(this.#calls, this.rows, entry.toolCallId)
    if (place !== -1) return this.setRow(place, entry)
    const { deferredToolCalls } = this.state
    this.set({
      deferredToolCalls: deferredToolCalls.map((call) => (call.toolCallId === entry.toolCallId ? entry : call)),
    })
  }

  /** Answers the new state. The edit must not be used afterwards. */
  finish(): SessionStreamState {
    const { messages, deferredToolCalls, toolCallIndex } = this.#state
    if (toolCallIndex.publishedFor(this.#state) !== this.#calls) {
      this.set({ toolCallIndex: new ToolCallIndex(this.#calls, messages, deferredToolCalls) })
    }
    return this.#state
  }

  #noteStatus({ toolCallId, status }: ToolCallEntry): void {
    if (isRunning(status) === this.#calls.open.has(toolCallId)) return
    if (!this.#ownOpen) {
      this.#ownOpen = new Set(this.#calls.open)
      this.#calls = { ...this.#calls, open: this.#ownOpen }
    }
    if (isRunning(status)) this.#ownOpen.add(toolCallId)
    else this.#ownOpen.delete(toolCallId)
  }

  #rowsToChange(): TranscriptEntry[] {
    this.#ownRows ??= this.#state.messages.slice()
    this.set({ messages: this.#ownRows })
    return this.#ownRows
  }
}

export const withMember = <Member>(set: ReadonlySet<Member>, ...members: Member[]): ReadonlySet<Member> =>
  members.every((member) => set.has(member)) ? set : new Set([...set, ...members])

export function withoutKey<Key, Value>(map: ReadonlyMap<Key, Value>, key: Key): ReadonlyMap<Key, Value> {
  if (!map.has(key)) return map
  const rest = new Map(map)
  rest.delete(key)
  return rest
}
