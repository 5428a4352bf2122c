/*
 * Answers questions about stored conversations: what was said from a place on, whether a position
 * still holds, and what has changed. A read waits its turn in a queue for its path, tries the
 * answer kept for the conversation's end, then opens the store, checks the caller's proof and
 * either hands out remembered records or translates new ones. Three bounded maps carry state from
 * one read to the next: recent records, translator states and end answers. Proofs and file
 * versions tie them to the text they came from, so that rewritten text is not answered from
 * memory.
 */
import { stat } from 'node:fs/promises'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { recordOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { isCompressedTranscript } from '#backend/foundation/files/file-lines.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type {
  ConversationBatch,
  ConversationRef,
  Position,
  ReadRequest,
} from '#backend/storage/conversations/conversation-reader.ts'
import { isLineCopy } from '#backend/storage/conversations/line-copies.ts'
import type { ConversationFormat, ConversationFormats } from '../adapters/members/conversation-format.ts'
import { isPrompt } from '../adapters/shared/turn-boundaries.ts'
import { createRecordTranslator, wordsIn, type TranslatorState } from './record-translator.ts'
import { openCompressedLines } from './stores/compressed-lines.ts'
import type { ConversationStore, StoredRecord } from './stores/conversation-store.ts'
import { keepFileKnown, openLineStore } from './stores/line-store.ts'
import type { ConversationReader, ToldRecord } from './told-record.ts'

const batchBytes = 1024 * 1024
const rememberedConversations = 32
const rememberedBytes = 4 * 1024 * 1024
/** How long translated records are remembered: all followers of a conversation ask soon after the first. */
const rememberedMs = 60_000
const rememberedStates = 512
const looksAtOnce = 8

/** The end of a conversation as it was last translated. Followers that are behind it get the same records. */
interface Recent {
  proof: string
  start: number
  end: number
  records: RememberedRecord[]
  /** Whether it is known which calls were open where these records begin. */
  isInPlace: boolean
  timer?: NodeJS.Timeout
}

type RememberedRecord = ToldRecord & { bytes: number }

type OkBatch = Extract<ConversationBatch<ToldRecord>, { status: 'ok' }>

/** Makes the reader itself, which works in a thread of its own. */
export function createConversationReads(formats: ConversationFormats, logger: ScopedLogger): ConversationReader {
  const turns = createKeyedQueue()
  const recents = new LruMap<string, Recent>(rememberedConversations)
  /** The translators' states behind the places where reads have ended. */
  const states = new LruMap<string, TranslatorState>(rememberedStates)
  /**
   * The last read that reached each conversation's end. It answers the same question again while the files stay as they
   * were.
   */
  const ends = new LruMap<string, { version: string; batch: OkBatch; request: ReadRequest }>(rememberedConversations)

  const formatOf = ({ adapterId, path, isSubagent }: ConversationRef): ConversationFormat => {
    const format = formats[adapterId]
    if (!format) throw new Error(`The transcripts of ${adapterId} cannot be read`)
    if (isLineCopy(path)) return lineCopies
    return isSubagent ? { ...format, ...format.ofSubagents } : format
  }

  async function open(ref: ConversationRef): Promise<ConversationStore | undefined> {
    const { open: openOwn, lineSkip } = formatOf(ref)
    try {
      if (openOwn) return await openOwn(ref.path, ref.conversationId)
      return await (isCompressedTranscript(ref.path)
        ? openCompressedLines(ref.path)
        : openLineStore(ref.path, lineSkip))
    } catch (err) {
      // The conversation was moved or deleted, perhaps while it was being read.
      if (['ENOENT', 'ENOTDIR', 'ESTALE'].includes(codeOf(err) ?? '')) return undefined
      throw err
    }
  }

  async function read(ref: ConversationRef, request: ReadRequest): Promise<ConversationBatch<ToldRecord>> {
    const key = JSON.stringify(ref)
    // Taken before the store is opened. If something is written during the read, the answer is
    // kept under the older version and the next read looks again.
    const version = await versionOf(ref.path)
    const last = ends.get(key)
    if (last && last.version === version && isAtEnd(last, request)) {
      // Others read on meanwhile, and a call may run for long before its result is written.
      keepFileKnown(ref.path)
      states.touch(stateKeyOf(key, last.batch.position, request.only))
      return last.batch
    }

    await using store = await open(ref)
    if (!store) return { status: 'not-found' }
    const { after } = request
    const isProven = after && 'proof' in after
    if (isProven && !(await holds(store, after))) return { status: 'rewritten' }

    let recent = recents.get(key)
    if (recent && !(await isSameAs(store, recent))) {
      recents.delete(key)
      recent = undefined
    }
    const batch = await readOn(ref, store, request, { ...findStart(store, request), recent })
    if (!batch) return { status: 'rewritten' }
    const isOfFollower = request.until === undefined && !request.anew
    // The records are left out because the kept answer serves only callers who already stand at
    // this position; `open` and the rest still hold for them. Reads with `until` or `anew` are not
    // kept.
    if (batch.isLatest && isOfFollower && version) ends.set(key, { version, batch: { ...batch, records: [] }, request })
    return batch
  }

  async function readOn(
    ref: ConversationRef,
    store: ConversationStore,
    { only, until, bytes = batchBytes, anew = false, isTurnOver = false }: ReadRequest,
    { place: from, isCut, isTruncated, recent }: Start & { recent: Recent | undefined },
  ): Promise<OkBatch | undefined> {
    const key = JSON.stringify(ref)
    const format = formatOf(ref)
    const translate = createRecordTranslator(format, ref, logger)
    // The proof is part of the key, so a state made from text that was rewritten is not found
    // again.
    const stateKey = async (place: number) => stateKeyOf(key, { place, proof: await proofOf(store, place) }, only)
    const to = until ?? Infinity
    // Remembered records serve a start within them, provided `until` does not stop short. With 100
    // to 300 remembered, a read from 200 is shared; one from 300 has to go to the store, and so
    // does one with `until` 250.
    const isShared = recent !== undefined && !anew && from >= recent.start && from < recent.end && to >= recent.end

    if (only === 'notes' && format.open && !tellsNotes(format)) return passOver()

    let records: ToldRecord[]
    let next: number
    let isDone: boolean
    let state: TranslatorState
    if (isShared) {
      const all = recent.records.filter(({ start }) => start >= from)
      const shared = firstOf(all, bytes)
      records = shared
      next = shared.length < all.length ? shared.at(-1)!.end : recent.end
      // The store may have grown since these records were remembered, so reaching their end is not
      // enough.
      isDone = next === recent.end && next >= store.settled
      state = states.get(await stateKey(next)) ?? {}
    } else {
      const known = states.get(await stateKey(from))
      // Translating changes the state, and the remembered one must stay as it was at `from` for
      // the next read that starts there. States may therefore hold only data that can be cloned.
      state = known ? structuredClone(known) : {}
      const read: RememberedRecord[] = []
      // Whoever is far behind meets the others where their records begin.
      const meets = recent?.isInPlace && !anew && from < recent.start && recent.start < to
      // With 500 to 900 remembered, a read from 0 stops at 500 and reports itself unfinished; a
      // next read from 500 then shares the rest.
      const options = { to: meets ? recent.start : to, bytes, isCut, wordsOnly: only === 'words' }
      const onRecord = (record: StoredRecord) =>
        void read.push(Object.assign(translate(record, state, only), { bytes: record.bytes }))
      const found = await store.read(from, options, onRecord)
      if (!found) return undefined
      records = read
      next = found.next
      isDone = found.isDone && !meets
      if (only !== 'notes') states.set(await stateKey(next), state)
      const isInPlace = known !== undefined || from === 0 || beginsWithPrompt(read)
      // A read from the middle must not replace the remembered end, so it counts only if it got to
      // the end or starts where the remembered records stop.
      const isOfEnd = isDone || recents.get(key)?.end === from
      if (!only && !anew && isOfEnd)
        remember(key, { proof: await proofOf(store, next), start: from, end: next, records: read, isInPlace })
    }

    const open = isDone && to >= store.size ? await readOpen() : []
    // Runs after the open records were translated, since a flush may change the state they build
    // on, and before the records without content are filtered out below.
    if (isDone && isTurnOver && !only) holdNothingBack()
    return {
      status: 'ok',
      records: (isShared && only ? records.map((record) => reduce(record, only)) : records).filter(saysSomething),
      position: { place: next, proof: await proofOf(store, next) },
      open,
      isLatest: isDone,
      isTruncated,
      start: from,
      size: store.size,
      settled: store.settled,
      ...(only === 'words' && { hostBlockTags: format.hostBlockTags }),
    }

    /** Answers without records: the caller wants only notes, and the rows of this program tell none. */
    async function passOver(): Promise<OkBatch> {
      const { size, settled } = store
      const place = Math.max(from, settled)
      const position = { place, proof: await proofOf(store, place) }
      return { status: 'ok', records: [], open: [], position, isLatest: true, isTruncated, start: from, size, settled }
    }

    async function readOpen() {
      const found: StoredRecord[] = await store.readOpen(next)
      // Open records come again once they are settled, as the position stays before them. They are
      // translated with a copy, or the state kept for `next` would have counted them already.
      const own = found.length > 0 ? structuredClone(state) : state
      return found.map((record) => translate(record, own, only)).filter(saysSomething)
    }

    /**
     * Hands on the updates that the translator still holds back. All followers get them with the last record; a
     * follower that reads anew takes them from nobody.
     */
    function holdNothingBack() {
      // A read anew flushes a copy, so the state kept for the followers still has what it holds
      // back.
      const held = format.flush?.(anew ? structuredClone(state) : state) ?? []
      if (held.length === 0) return
      const remembered = anew ? undefined : recents.get(key)?.records.at(-1)
      remembered?.updates.push(...held)
      // The last record may be the very object remembered above, which then has the updates
      // already; adding them again would tell them twice. With no record in this batch, an empty
      // one at `next` carries them.
      const last = records.at(-1)
      if (!last) records.push({ start: next, end: next, at: null, updates: held })
      else if (last !== remembered) last.updates.push(...held)
    }
  }

  // Joins new records to the remembered ones when they begin where those end, and replaces them
  // otherwise. The array is copied, because `readOn` hands the same one out as its answer and the
  // loop below takes records from the front.
  function remember(key: string, found: Recent): void {
    const before = recents.get(key)
    // An old timer left running would delete the newer entry under the same key.
    clearTimeout(before?.timer)
    const goesOn = before?.end === found.start
    const recent = goesOn
      ? { ...before, proof: found.proof, end: found.end, records: [...before.records, ...found.records] }
      : { ...found, records: [...found.records] }
    let bytes = recent.records.reduce((sum, record) => sum + record.bytes, 0)
    // Drops the oldest records first and keeps at least one, however large. Records of 3, 2 and 1
    // MiB make 6, so the first goes and 3 MiB stay.
    while (recent.records.length > 1 && bytes > rememberedBytes) {
      bytes -= recent.records.shift()!.bytes
      recent.start = recent.records[0]!.start
      recent.isInPlace = true
    }
    const timer = setTimeout(() => recents.delete(key), rememberedMs).unref()
    recents.set(key, { ...recent, timer })
  }

  // Reads await between looking into the maps and writing to them, so work on one path has to go
  // one after another.
  const inTurn = <Result>(ref: ConversationRef, work: () => Promise<Result>) => turns.run(ref.path, work)

  /** Opens a conversation for `use`; null when there is none. */
  const withStore = <Result>(ref: ConversationRef, use: (store: ConversationStore) => Result | Promise<Result>) =>
    inTurn(ref, async () => {
      await using store = await open(ref)
      // Awaited here so that the store stays open until `use` is through; a bare return would
      // close it first.
      return store ? await use(store) : null
    })

  return {
    read: (ref, request) =>
      inTurn(ref, async () => {
        try {
          // The `await` keeps a failure inside this `try`; a promise returned bare would reject
          // past it.
          return await read(ref, request)
        } catch (err) {
          const message = formats[ref.adapterId]?.unreadable ?? 'conversation unreadable'
          return { status: 'unreadable', reason: errorMessage(err), message }
        }
      }),
    look: (ref, place = 0) =>
      withStore(ref, async (store) => {
        const { size, settled, changedAt } = store
        return { size, settled, changedAt, digest: await store.digest(place) }
      }),
    seal: (ref, position, place = position.place) =>
      withStore(ref, async (store) => {
        if (!(await holds(store, position))) return null
        return { place, proof: await (store.proofs?.seal(place) ?? store.digest(place)) }
      }),
    async listChanges(refs) {
      const found = await mapSettledWithConcurrency(refs, looksAtOnce, async (ref) => {
        // A file tells it by its status.
        if (!formatOf(ref).open) return stat(ref.path).then(({ size, mtimeMs: changedAt }) => ({ size, changedAt }))
        return withStore(ref, ({ size, changedAt }) => ({ size, changedAt }))
      })
      // A look that failed counts as null, like a conversation that is gone, so one bad ref does
      // not spoil the list.
      return found.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : null))
    },
  }
}

const stateKeyOf = (key: string, { place, proof }: Position, only: ReadRequest['only']) =>
  [key, place, proof, only].join('@')

/**
 * Has to name the same members as `notesOf` in the record translator. One missing here would let
 * `passOver` skip a program that does tell such notes.
 */
const tellsNotes = (format: ConversationFormat) =>
  [
    format.observe,
    format.observeTouchedPaths,
    format.observeSpend,
    format.observePromptCache,
    format.continuation,
    format.titlePart,
  ].some(Boolean)

const proofOf = (store: ConversationStore, place: number) => store.proofs?.current(place) ?? store.digest(place)

/**
 * Without proofs of its own, a store compares digests. The size comes first: a text shorter than
 * `place` can't hold what the position was taken from.
 */
const holds = async (store: ConversationStore, { place, proof }: Position) =>
  store.proofs ? store.proofs.holds(proof, place) : place <= store.size && (await store.digest(place)) === proof

const isSameAs = async (store: ConversationStore, { proof, end }: Recent) => holds(store, { place: end, proof })

interface Start {
  place: number
  /**
   * Whether the start was counted back in bytes and so may fall inside a record.
   */
  isCut: boolean
  isTruncated: boolean
}

function findStart(store: ConversationStore, { after, bytesBefore, end, until }: ReadRequest): Start {
  const isWhole = { isCut: false, isTruncated: false }
  const last = Math.min(until ?? Infinity, store.size)
  if (end) {
    // If `limitBytes` reach back to the beginning, the conversation is short enough to read whole;
    // otherwise only its last `windowBytes` are read.
    if (store.back(last, end.limitBytes) === 0) return { place: 0, ...isWhole }
    const place = store.back(last, end.windowBytes)
    return { place, isCut: place > 0, isTruncated: place > 0 }
  }
  if (bytesBefore === undefined) return { place: after?.place ?? 0, ...isWhole }
  const place = store.back(Math.min(after?.place ?? last, last), bytesBefore)
  return { place, isCut: place > 0, isTruncated: false }
}

/** The records up to a number of bytes: as many as are handed on at once. */
function firstOf(records: RememberedRecord[], bytes: number): RememberedRecord[] {
  let taken = 0
  // The record that reaches the limit is still taken, so a batch is not empty while there are
  // records: 400, 700 and 300 bytes with a limit of 1000 give the first two.
  const last = records.findIndex((record) => (taken += record.bytes) >= bytes)
  return last === -1 ? records : records.slice(0, last + 1)
}

/**
 * Records without any of these are left out of answers, but the position still moves past them.
 */
const saysSomething = ({ updates, facts, notes, stopReason }: ToldRecord) =>
  updates.length > 0 || facts !== undefined || notes !== undefined || stopReason !== undefined

function reduce(record: ToldRecord, only: 'words' | 'notes'): ToldRecord {
  const { start, end, at, updates, facts, notes } = record
  if (only === 'notes') return { start, end, at, updates: [], ...(notes && { notes }) }
  return { start, end, at, updates: wordsIn(updates, facts?.notPrompt) }
}

/** Whether the same question was answered before with the end of the conversation. */
function isAtEnd(last: { batch: OkBatch; request: ReadRequest }, request: ReadRequest): boolean {
  const { after, bytesBefore, end, only, anew, isTurnOver } = request
  const { position } = last.batch
  const isThere = after && 'proof' in after && after.place === position.place && after.proof === position.proof
  // A kept answer from a read without `isTurnOver` had nothing flushed, so it can't stand for one
  // that asks for it.
  const isSameKind = only === last.request.only && (!isTurnOver || last.request.isTurnOver === true)
  return isThere === true && isSameKind && !anew && !end && bytesBefore === undefined
}

function beginsWithPrompt(records: readonly ToldRecord[]): boolean {
  const first = records.find(({ updates }) => updates.length > 0)
  return first !== undefined && first.updates.some(isPrompt)
}

/** A text that changes whenever the file, or the log of a database, was written to. */
async function versionOf(path: string): Promise<string | undefined> {
  // SQLite may write to the `-wal` file and leave the database file as it was, so both are looked
  // at. A missing log counts as empty text; a missing file gives no version, and then no answer is
  // kept.
  const told = [path, `${path}-wal`].map((file) =>
    stat(file).then(
      ({ ino, size, mtimeMs }) => [ino, size, mtimeMs].join(':'),
      () => '',
    ),
  )
  const [file, log] = await Promise.all(told)
  return file ? `${file}|${log}` : undefined
}

const lineCopies: ConversationFormat = {
  unreadable: 'conversation copy unreadable',
  translateLine(record) {
    // A copy has one update on a line, under `update`; a line such as {"revision":"r"} has none
    // and gives nothing.
    const update = recordOf(recordOf(record)?.update)
    return update ? [update as unknown as SessionUpdate] : []
  },
}
