import { hash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ConversationStore, StoredRecord } from '#backend/agents/conversations/stores/conversation-store.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
import { tokensOf } from '../shared/token-usage.ts'
import { readStore, type Store } from './store.ts'
import { translateMessage, translatePart } from './translate.ts'

/** SQL that reads a message's times, tokens and model, and leaves its content alone. */
const describe = (data: string) => `CASE WHEN json_valid(${data}) THEN json_object('time', ${data} -> '$.time',
  'tokens', ${data} -> '$.tokens', 'provider', coalesce(${data} ->> '$.providerID', ${data} ->> '$.model.providerID'),
  'model', coalesce(${data} ->> '$.modelID', ${data} ->> '$.model.id')) END`

/** The two ways in which versions of OpenCode keep a conversation; a database may have the tables of both. */
const layouts = [
  {
    // The table may hold only notes, such as a change of the model, while the others hold the messages.
    isIn: (store: Store, sessionId: string) =>
      store.has('session_message', 'session_id', 'seq', 'type', 'data') &&
      store.all(
        `SELECT 1 FROM session_message WHERE session_id = ? AND type IN ('user', 'assistant') LIMIT 1`,
        sessionId,
      ).length > 0,
    table: 'session_message',
    key: 'rowid',
    id: 'seq',
    order: 'seq',
    type: 'type',
    content: 'session_message',
    parts: 'rowid = ?',
    isWhole: true,
  },
  {
    isIn: (store: Store, sessionId: string) =>
      store.has('message', 'id', 'session_id', 'time_created', 'data') &&
      store.has('part', 'id', 'message_id', 'data') &&
      store.all('SELECT 1 FROM message WHERE session_id = ? LIMIT 1', sessionId).length > 0,
    table: 'message',
    key: 'id',
    id: 'id',
    order: 'time_created',
    type: `CASE WHEN json_valid(data) THEN data ->> '$.role' END`,
    content: 'part',
    parts: 'message_id = ? ORDER BY id',
    isWhole: false,
  },
]

type Layout = (typeof layouts)[number]

/** A part of a message, or a whole message where that is one row. */
interface PartRecord {
  type: unknown
  data: JsonRecord
  messageId: string
  told: JsonRecord
  isFirst: boolean
  isWhole: boolean
}

/**
 * How many places belong to each moment. The place of a part is its message's moment times this, plus the part's number
 * in the message. So the parts before it need not be counted.
 */
const partsAtOnce = 2048

interface Message {
  key: string | number
  id: string
  /** What messages are ordered by. */
  moment: number
  type: unknown
}

/** The messages of one conversation, for the length of a read. */
class Messages {
  readonly #store: Store
  readonly #layout: Layout
  readonly #sessionId: string

  constructor(store: Store, layout: Layout, sessionId: string) {
    this.#store = store
    this.#layout = layout
    this.#sessionId = sessionId
  }

  list(condition: string, values: (string | number)[], direction: 'ASC' | 'DESC' = 'ASC'): IteratorObject<Message> {
    const { table, key, id, order, type } = this.#layout
    const sql = `SELECT ${key} AS key, ${id} AS id, ${order} AS moment, ${type} AS type
      FROM ${table} WHERE session_id = ? AND ${condition} ORDER BY ${order} ${direction}, ${key} ${direction}`
    return this.#store.each(sql, this.#sessionId, ...values).map((row) => ({
      key: row.key as string | number,
      id: String(row.id),
      moment: Number(row.moment),
      type: row.type,
    }))
  }

  *records(from: number, to: number): Generator<StoredRecord> {
    const { content, isWhole } = this.#layout
    let next = 0
    for (const message of this.from(this.#startOf(from))) {
      next = Math.max(next, message.moment * partsAtOnce)
      if (next >= to) return
      const { type, id: messageId } = message
      for (const [index, { row, bytes }] of this.partsOf(message).entries()) {
        const start = next++
        if (start < from || start >= to) continue
        const [part] = this.#store.all(`SELECT data FROM ${content} WHERE rowid = ?`, row)
        const told = this.tell(message)
        const record = { type, messageId, told, isFirst: index === 0, isWhole, data: recordIn(part?.data) }
        yield { start, end: next, bytes, record: record satisfies PartRecord }
      }
    }
  }

  /**
   * Where the message begins that holds `place`. One with very many parts reaches into the places of the moments after
   * its own.
   */
  #startOf(place: number): number {
    const last = firstOf(this.before(place))
    const start = last ? last.moment * partsAtOnce : place
    return last && start + this.partsOf(last).length > place ? start : place
  }

  from = (place: number) => this.list(`${this.#layout.order} >= ?`, [Math.floor(place / partsAtOnce)])
  before = (place: number) => this.list(`${this.#layout.order} < ?`, [Math.ceil(place / partsAtOnce)], 'DESC')

  /** The rows and sizes of a message's parts. Their content isn't read. */
  partsOf({ key }: Message): { row: number; bytes: number }[] {
    const { content, parts } = this.#layout
    const rows = this.#store.all(`SELECT rowid AS row, octet_length(data) AS bytes FROM ${content} WHERE ${parts}`, key)
    return rows.map(({ row, bytes }) => ({ row: Number(row), bytes: Number(bytes) }))
  }

  tell({ key }: Message): JsonRecord {
    const { table, key: column } = this.#layout
    return recordIn(
      this.#store.all(`SELECT ${describe('data')} AS told FROM ${table} WHERE ${column} = ?`, key)[0]?.told,
    )
  }

  timesOf(message: Message) {
    const { completed, created } = recordOf(this.tell(message).time) ?? {}
    return { completed: finiteNumberOf(completed), created: finiteNumberOf(created) }
  }
}

/** The first row. Leaving the loop ends the query. */
function firstOf<Row>(rows: Iterable<Row>): Row | undefined {
  for (const row of rows) return row
  return undefined
}

const recordIn = (data: unknown) => recordOf(parseJson(textOf(data) ?? '')) ?? {}

export async function openConversation(path: string, sessionId: string): Promise<ConversationStore | undefined> {
  const { mtimeMs } = await stat(path)
  function use<Result>(read: (messages: Messages | undefined, store: Store) => Result): Result {
    const found = readStore(path, (store) => {
      const layout = layouts.find(({ isIn }) => isIn(store, sessionId))
      return { result: read(layout && new Messages(store, layout, sessionId), store) }
    })
    if (!found) throw new Error("OpenCode's database cannot be read")
    return found.result
  }

  const end = use((messages, store) => {
    if (messages) return findEnd(messages)
    const isListedIn = (table: string) =>
      store.has(table, 'id') && store.all(`SELECT 1 FROM ${table} WHERE id = ?`, sessionId).length > 0
    return ['session_v2', 'session'].some(isListedIn) ? { size: 0, settled: 0, changedAt: mtimeMs } : undefined
  })
  return (
    end && {
      ...end,
      /**
       * Made of the first message and the last one before the place: the program takes messages back from the end, so
       * this pair changes when anything before the place does.
       */
      digest: (place) =>
        use((messages) => {
          const ends = [messages?.from(0), place > 0 ? messages?.before(place) : undefined].map((rows) =>
            firstOf(rows ?? []),
          )
          return hash('sha256', JSON.stringify(ends.map((message) => message && [message.id, message.moment])))
        }),
      back: (place, bytes) =>
        use((messages) => {
          let start = place
          let taken = 0
          for (const message of messages?.before(place) ?? []) {
            taken += messages!.partsOf(message).reduce((sum, part) => sum + part.bytes, 0)
            if (taken > bytes && start !== place) return start
            start = message.moment * partsAtOnce
            if (taken > bytes) return start
          }
          return 0
        }),
      read: async (from, { to, bytes }, onRecord) =>
        use((messages) => {
          const limit = Math.min(to, end.settled)
          let taken = 0
          for (const record of messages?.records(from, limit) ?? []) {
            onRecord(record)
            taken += record.bytes
            if (taken >= bytes) return { next: record.end, isDone: false }
          }
          return { next: Math.max(from, Math.min(limit, end.size)), isDone: true }
        }),
      readOpen: (from) => use((messages) => [...(messages?.records(from, Infinity) ?? [])]),
      async [Symbol.asyncDispose]() {},
    }
  )
}

/**
 * The place from which on a conversation may still change. The agent writes on in its last message until that is
 * complete, and a prompt is stored before its parts are.
 */
function findEnd(messages: Messages) {
  const last = firstOf(messages.list('1', [], 'DESC'))!
  let count = 0
  for (const message of messages.list('1', [], 'DESC')) {
    if (message.moment !== last.moment) break
    count += messages.partsOf(message).length
  }
  const isComplete = (message: Message) =>
    message.type === 'assistant' && messages.timesOf(message).completed !== undefined
  const { completed, created } = messages.timesOf(last)
  const end = { size: last.moment * partsAtOnce + count, changedAt: completed ?? created ?? last.moment }
  if (isComplete(last)) return { ...end, settled: end.size }
  const ofAgent = messages.list('1', [], 'DESC').find(({ type }) => type === 'assistant')
  const open = ofAgent && !isComplete(ofAgent) ? ofAgent : last
  return { ...end, settled: open.moment * partsAtOnce }
}

const partOf = (record: unknown) => record as PartRecord

function turnFactsOf(record: unknown): TurnFacts | null {
  const { type, isFirst, messageId, told } = partOf(record)
  const usage = recordOf(told.tokens)
  if (!usage || !isFirst || type !== 'assistant') return null
  const cache = recordOf(usage.cache)
  const thought = tokensOf(usage.reasoning)
  const { provider, model } = told
  return {
    request: {
      id: messageId,
      input: tokensOf(usage.input),
      output: tokensOf(usage.output) + thought,
      cacheRead: tokensOf(cache?.read),
      cacheWrite: tokensOf(cache?.write),
      thought,
    },
    ...(isText(provider) && isText(model) && { model: { id: `${provider}/${model}`, declared: 'response' } }),
  }
}

export const openCodeConversations: ConversationFormat = {
  open: openConversation,
  unreadable: 'opencode session replay unreadable',
  translateLine(record) {
    const { type, data, messageId, isWhole } = partOf(record)
    return (isWhole ? translateMessage : translatePart)(type, data, messageId)
  },
  timeOf(record) {
    const { created, completed } = recordOf(partOf(record).told.time) ?? {}
    return new Date(finiteNumberOf(completed) ?? finiteNumberOf(created) ?? NaN).toJSON() ?? undefined
  },
  observeTurnFacts: turnFactsOf,
}
