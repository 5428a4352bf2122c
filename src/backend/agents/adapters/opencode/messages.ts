/*
 * Reads a whole conversation from OpenCode's database, and the reason why its last turn failed.
 * For a replay, `readConversation` finds the tables that hold the session, lets the sizes of the
 * rows decide where to start, and turns the rows into items while the store is open;
 * `replayTranscript` emits them afterwards, in order. For failures, `readFailure` asks the
 * `session_message` table first and the `message` table second, and `readSignInFailure` keeps only
 * refusals by OpenCode's own providers.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ExternalTranscripts, ReplayResult } from '../members/transcripts.ts'
import { largestMessageBytes, replayWindow } from '../shared/agent-database.ts'
import { tokensOf } from '../shared/token-usage.ts'
import { readStore, type Store } from './store.ts'
import { translateMessage, translatePart } from './translate.ts'

/**
 * Compared strictly with the stored value, so a status kept as text doesn't match.
 */
const refusalStatus = 401
/** Their logins are OpenCode's own, so that their refusal is no matter of a key that the person entered. */
const ownProviders: unknown[] = ['opencode', 'opencode-go']

/** The two ways in which versions of OpenCode keep a conversation; a database may have the tables of both. */
const layouts = [
  {
    // Asks only whether the table and its columns exist, not whether the session has rows there;
    // `readConversation` finds that out.
    isIn: (store: Store) => store.has('session_message', 'session_id', 'seq', 'type', 'data'),
    type: 'type',
    data: 'data',
    id: 'seq',
    message: 'data',
    rows: 'FROM session_message WHERE session_id = ? ORDER BY seq',
    translate: translateMessage,
  },
  {
    // The join yields a row for each part, so a message without parts doesn't appear. Sorting by
    // message id before part id keeps the parts of one message together even when two messages
    // share a time, and the search for a message's first part relies on that.
    isIn: (store: Store) =>
      store.has('message', 'id', 'session_id', 'time_created', 'data') && store.has('part', 'id', 'message_id', 'data'),
    type: `CASE WHEN json_valid(message.data) THEN message.data ->> '$.role' END`,
    data: 'part.data',
    id: 'message.id',
    message: 'message.data',
    rows: `FROM message JOIN part ON part.message_id = message.id WHERE message.session_id = ?
      ORDER BY message.time_created, message.id, part.id`,
    translate: translatePart,
  },
]

/**
 * A missing row, a NULL or unreadable JSON all give an empty record, so callers can take fields
 * from it without a check.
 */
const dataOf = (row: JsonRecord | undefined) => recordOf(parseJson(textOf(row?.data) ?? '')) ?? {}

/**
 * What one row gives: a whole message in `session_message`, a single part in the other layout.
 */
interface Item {
  updates: SessionUpdate[]
  at: string | undefined
  /** Only with the first part of a message. */
  facts: TurnFacts | undefined
}

/**
 * The count is left out because it is known only once the updates are emitted.
 */
type Replay = Omit<ReplayResult, 'count'> & { items: Item[] }

/** What a message tells beside its content, without the content. */
const describeMessage = (data: string) => `CASE WHEN json_valid(${data}) THEN json_object('time', ${data} -> '$.time',
  'tokens', ${data} -> '$.tokens', 'provider', coalesce(${data} ->> '$.providerID', ${data} ->> '$.model.providerID'),
  'model', coalesce(${data} ->> '$.modelID', ${data} ->> '$.model.id')) END`

/**
 * Reasoning is added to the output and also told apart: 300 output and 200 reasoning tokens give
 * `output` 500 and `thought` 200. The model is named only when provider and model are both known,
 * since its id needs the two.
 */
function turnFactsOf(id: string, { tokens, provider, model }: JsonRecord): TurnFacts | undefined {
  const usage = recordOf(tokens)
  if (!usage) return undefined
  const cache = recordOf(usage.cache)
  const thought = tokensOf(usage.reasoning)
  return {
    request: {
      id,
      input: tokensOf(usage.input),
      output: tokensOf(usage.output) + thought,
      cacheRead: tokensOf(cache?.read),
      cacheWrite: tokensOf(cache?.write),
      thought,
    },
    ...(isText(provider) && isText(model) && { model: { id: `${provider}/${model}`, declared: 'response' } }),
  }
}

/**
 * Undefined means that the database has the tables of neither layout, which the caller reports as
 * unreadable. A session that isn't found is a result of its own, `not-found`.
 */
function readConversation(store: Store, sessionId: string, capBytes: number | undefined): Replay | undefined {
  const present = layouts.filter(({ isIn }) => isIn(store))
  if (present.length === 0) return undefined
  let nothing: Replay | undefined
  for (const { type, data, id, message, rows, translate } of present) {
    // Sizes are read without the content. Both queries share `rows`, and so the same order,
    // because `start` is an index into this list and becomes the OFFSET of the second one.
    const sizes = store.all(`SELECT octet_length(${data}) AS size ${rows}`, sessionId).map(({ size }) => Number(size))
    if (sizes.length === 0) continue
    const { start, truncated } = replayWindow(sizes, capBytes)
    // Content above the limit comes back as NULL and is translated as an empty record, while the
    // row keeps its place and its facts. SQLite takes OFFSET only after a LIMIT, and -1 means no
    // limit. The values are bound in the order of the text: size, session, offset.
    const read = `SELECT ${type} AS type, CASE WHEN octet_length(${data}) <= ? THEN ${data} END AS data,
      ${id} AS id, ${describeMessage(message)} AS message ${rows} LIMIT -1 OFFSET ?`
    let lastId: unknown
    const items = store.all(read, largestMessageBytes, sessionId, start).map((row): Item => {
      const told = recordOf(parseJson(textOf(row.message) ?? '')) ?? {}
      // A message that has neither time leads to an invalid date, for which `toJSON` gives null
      // where `toISOString` would throw.
      const { created, completed } = recordOf(told.time) ?? {}
      // Facts describe the whole message, so they go with one row only, or its tokens would be
      // counted once per part. If the window starts in the middle of a message, the first part
      // within it carries them.
      const isFirst = row.id !== lastId
      lastId = row.id
      return {
        updates: translate(row.type, dataOf(row), String(row.id)),
        at: new Date(finiteNumberOf(completed) ?? finiteNumberOf(created) ?? NaN).toJSON() ?? undefined,
        facts: isFirst && row.type === 'assistant' ? turnFactsOf(String(row.id), told) : undefined,
      }
    })
    // `session_message` may hold only notes, such as a change of the model, while the other tables hold the messages.
    if (items.some(({ updates }) => updates.length > 0)) return { status: 'ok', items, truncated }
    // Remembers that the session has rows, so that it isn't taken for unknown if the next layout
    // has none.
    nothing = { status: 'ok', items: [], truncated }
  }
  // A session without messages may still be listed. The table's name can't be a bound value; it
  // comes only from the fixed list below.
  const isListedIn = (table: string) =>
    store.has(table, 'id') && store.all(`SELECT 1 FROM ${table} WHERE id = ?`, sessionId).length > 0
  return (
    nothing ?? {
      status: ['session_v2', 'session'].some(isListedIn) ? 'ok' : 'not-found',
      items: [],
      truncated: false,
    }
  )
}

export const replayTranscript: NonNullable<ExternalTranscripts['replay']> = async (
  path,
  sessionId,
  logger,
  emit,
  { capBytes, onFacts } = {},
) => {
  // Everything is read before the first update goes out, so an unreadable database never leaves
  // half a replay behind.
  const replay = readStore(path, (store) => readConversation(store, sessionId, capBytes))
  if (!replay) {
    logger.warn('opencode session replay unreadable', { sessionId })
    return { status: 'unreadable', count: 0, truncated: false }
  }
  let count = 0
  for (const { updates, at, facts } of replay.items) {
    // Facts go out before the updates of their row. A missing time is null here but undefined for
    // `emit`.
    if (facts) onFacts?.(facts, at ?? null)
    for (const update of updates) emit(update, at)
    count += updates.length
  }
  return { status: replay.status, count, truncated: replay.truncated }
}

/** What the provider said when it refused the session's last turn, if that ended at `sinceMs` or later. */
export function readSignInFailure(path: string, sessionId: string, sinceMs: number): string | null {
  const found = readFailure(path, sessionId, sinceMs)
  // A failure without a provider, or with one that the person set up, ends here as `false` and
  // becomes null, as does a blank message.
  const refusal = found?.status === refusalStatus && ownProviders.includes(found.provider) && textOf(found.message)
  return refusal && refusal.trim() ? refusal : null
}

/**
 * The second reader is asked whenever the first has no failure to tell. It returns an object even
 * if the message has no error, so callers must look at the fields, not at whether there is a
 * result.
 */
export const readFailure = (path: string, sessionId: string, sinceMs: number) =>
  readStore(
    path,
    (store) => readIdleFailure(store, sessionId, sinceMs) ?? readMessageFailure(store, sessionId, sinceMs),
  )

function readIdleFailure(store: Store, sessionId: string, sinceMs: number) {
  if (!store.has('session_message', 'session_id', 'seq', 'type', 'time_created', 'data')) return undefined
  // Used twice: first for the newest `idle` row, with a bound too high to matter, then for the
  // last assistant message before that row.
  const newest = `SELECT seq, time_created, data FROM session_message
    WHERE session_id = ? AND type = ? AND seq < ? ORDER BY seq DESC LIMIT 1`
  const [idle] = store.all(newest, sessionId, 'idle', Number.MAX_SAFE_INTEGER)
  // An older row belongs to a turn that ended before the time asked about.
  if (typeof idle?.seq !== 'number' || typeof idle.time_created !== 'number' || idle.time_created < sinceMs)
    return undefined
  const { outcome, error } = dataOf(idle)
  const { type, status, message } = recordOf(error) ?? {}
  if (outcome !== 'failed') return undefined
  const { model } = dataOf(store.all(newest, sessionId, 'assistant', idle.seq)[0])
  // The `idle` row is not where the provider is looked up; it comes from the assistant message
  // before it. It is given only for an authentication error, so other failures can't pass for a
  // refused login.
  return { status, message, provider: type === 'provider.auth' ? recordOf(model)?.providerID : undefined }
}

function readMessageFailure(store: Store, sessionId: string, sinceMs: number) {
  if (!store.has('message', 'id', 'session_id', 'time_created', 'data')) return undefined
  // Here the time is when the message was created, not when the turn ended. The id decides between
  // messages of the same moment.
  const newest = `SELECT data FROM message WHERE session_id = ? AND time_created >= ? ORDER BY time_created DESC, id DESC LIMIT 1`
  const { error, providerID } = dataOf(store.all(newest, sessionId, sinceMs)[0])
  const { statusCode, message } = recordOf(recordOf(error)?.data) ?? {}
  return { status: statusCode, message, provider: providerID }
}
