/*
 * Lists, finds and previews conversations that agent programs keep in their own stores. Reads of
 * those stores pass through `readStores`, which fails if the stores change meanwhile, drops
 * duplicates and completes the entries. The lists for users then leave out what a session holds,
 * and depend on the detection setting. `findStoredConversation`, `scanFolder` and the copies of a
 * given session ignore both. Previews go through the transcript files instead of the store reads.
 */
import type {
  ConversationIdentity,
  DiscoveredConversation,
  ResumableSessionsOptions,
} from '#common/agents/discovered-conversation.ts'
import { isText } from '#common/json/checks.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ConversationStore, StoredConversation } from '#backend/agents/adapters/members/history.ts'
import { collectFrom } from '#backend/agents/adapters/shared/stored-files.ts'
import { isPlatformSessionId } from '#backend/agents/sessions/manager/history/transcript-source.ts'
import type { TranscriptFiles } from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { createPromptTitles } from './prompt-titles.ts'
import { selectRecentFairly } from './select-recent.ts'

/**
 * Tells a switched-off detection apart from a conversation that was not found, was already held,
 * or could not be read.
 */
export type DiscoveryLookup =
  | { status: 'detection-off' | 'missing' }
  | { status: 'found'; session: DiscoveredConversation }

/** Finds the conversations that agent programs stored themselves. */
export interface ConversationDiscovery {
  /** All conversations that are stored for the folder, whoever holds them. */
  listFolderConversations(
    folder: string,
    options?: { includeSpawnScanners?: boolean },
  ): Promise<DiscoveredConversation[]>
  /**
   * The conversations that no session holds, newest first. With `forSessionId`, the copies of that session's own
   * conversation.
   */
  listDiscoveredSessions(
    folder: string | null,
    includeSpawnScanners?: boolean,
    forSessionId?: string,
  ): Promise<DiscoveredConversation[]>
  listResumableSessions(
    options?: ResumableSessionsOptions,
  ): Promise<{ sessions: DiscoveredConversation[]; truncated: boolean }>
  findDiscoveredSession(adapterId: string, conversationId: string, folder?: string): Promise<DiscoveryLookup>
  getDiscoveredSessionHistory(identity: ConversationIdentity): Promise<SessionHistoryPage>
  /**
   * Finds a conversation whoever holds it, and whether or not detection is on. With an account, only in that account's
   * store.
   */
  findStoredConversation(
    adapterId: string,
    conversationId: string,
    where?: { folder?: string; accountId?: string | null },
  ): Promise<DiscoveredConversation | undefined>
  /** The conversations in a folder, whether or not detection is on. */
  scanFolder(adapter: AgentAdapter, folder: string): Promise<DiscoveredConversation[]>
}

export interface DiscoveryOptions {
  db: AppDatabase
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  storesOf: (adapterId: string) => ConversationStore[]
  files: TranscriptFiles
  /** Whether the conversation runs outside of Orvane, and is listed as a session already. */
  isFollowed: (adapterId: string, conversationId: string) => boolean
}

/**
 * The check travels with the result, so that a caller who waits for other reads can repeat it
 * afterwards.
 */
interface StoreRead {
  found: DiscoveredConversation[]
  /** Fails when the stores have changed since the read. */
  assertCurrent(): void
}

const resumableWindowMs = 30 * 24 * 60 * 60_000
const standardResumableLimit = 50

export function createConversationDiscovery(options: DiscoveryOptions): ConversationDiscovery {
  const { db, logger, getAdapterMap, storesOf, files, isFollowed } = options
  const nameByPrompt = createPromptTitles(files)
  // Read from the database at each call, so a changed setting takes effect at once. Any value but
  // exactly `true` means off.
  const isDetectionOn = () => db.getSetting('externalSessions.enabled') === 'true'

  async function readStores(
    adapter: AgentAdapter,
    read: (stores: ConversationStore[]) => Promise<(StoredConversation | undefined)[]>,
  ): Promise<StoreRead> {
    // These stores are the reference for the whole read: the adapter reads them, and later checks
    // compare against them.
    const stores = storesOf(adapter.id)
    // The order of the stores counts as well, since the whole list is compared as text.
    const identityOf = (all: ConversationStore[]) =>
      JSON.stringify(all.map((store) => [store.accountId, store.conversationScope]))
    function assertCurrent() {
      // Adapters without `conversationStore` are exempt from the check.
      if (!adapter.conversationStore || identityOf(storesOf(adapter.id)) === identityOf(stores)) return
      const message = 'The conversation stores changed during discovery. Refresh the list.'
      throw new CodedError('conversation_stores_changed', message, { kind: 'conflict' })
    }
    const entries = await read(stores)
    // The entries are checked before they are completed, because `complete` takes the scope from
    // `stores`, and a scope that changed during the read would label them wrongly.
    assertCurrent()
    // Accounts that share a history each list the same conversations.
    const found = new Map<string, DiscoveredConversation>()
    for (const entry of entries.filter((stored) => stored !== undefined)) {
      const conversation = complete(adapter, stores, entry)
      const { sessionId, conversationScope = '', resumeSource } = conversation
      // The same id in two scopes, or with two resume sources, stays as two conversations. Of
      // entries with equal keys the first one stays, so the order in which the adapter returns
      // them decides which account is named.
      const key = `${sessionId}\0${conversationScope}\0${resumeSource ? JSON.stringify(resumeSource) : ''}`
      if (!found.has(key)) found.set(key, conversation)
    }
    return { found: [...found.values()], assertCurrent }
  }

  /**
   * Reads the stores of several agents. One whose read fails is left out; if stores changed while the others were read,
   * all fail.
   */
  async function readAll(adapters: AgentAdapter[], read: (adapter: AgentAdapter) => Promise<StoreRead>) {
    const reads = await Promise.all(
      adapters.map((adapter) =>
        read(adapter).catch((err: unknown) => {
          // A failed agent yields undefined here, which becomes an empty list below, so it does
          // not cost the others their results.
          logger.warn('folder conversation scan failed', { adapterId: adapter.id, err })
          return undefined
        }),
      ),
    )
    return reads.flatMap((done) => {
      // The slowest read may end long after the first, whose own check is outdated by then. This
      // one stands outside the catch above, so its error reaches the caller.
      done?.assertCurrent()
      return done?.found ?? []
    })
  }

  // An adapter that cannot list conversations counts as having none.
  const readFolder = (adapter: AgentAdapter, folder: string) =>
    readStores(adapter, async (stores) => (await adapter.listExternalSessions?.(folder, stores)) ?? [])

  /** Makes a test for conversations that no session holds now or held before. */
  function unownedTest(): (conversation: ConversationIdentity) => boolean {
    // The known keys are gathered once, when the test is made. Make a new test for each listing,
    // or sessions created since then are missed.
    const adapters = getAdapterMap()
    // The NUL separators keep the parts apart, so different parts cannot run together into one
    // key.
    const keyOf = (adapterId: string, id: string, scope = '') => `${adapterId}\0${id}\0${scope}`
    const known = new Set(
      db.rewoundConversations.knownKeys().map(({ adapterId, platformId }) => keyOf(adapterId, platformId)),
    )
    for (const { adapterId, conversationIds, conversationScope, accountUnknown } of db.listHeldConversations()) {
      const hasStores = adapters.get(adapterId)?.conversationStore !== undefined
      // Where an agent has stores, an id alone does not say which store's conversation is held.
      // Without a certain scope the holder is skipped, and the conversation stays listed rather
      // than hiding one of the same id elsewhere.
      if (hasStores && (accountUnknown || !conversationScope)) continue
      for (const id of conversationIds) known.add(keyOf(adapterId, id, hasStores ? (conversationScope ?? '') : ''))
    }
    // The key without a scope covers rewound conversations and agents without stores, and so hides
    // the id in every scope. The key with a scope hides it in that one store. `isFollowed` goes by
    // the id alone.
    return ({ adapterId, sessionId, conversationScope }) =>
      !known.has(keyOf(adapterId, sessionId)) &&
      !known.has(keyOf(adapterId, sessionId, conversationScope)) &&
      !isFollowed(adapterId, sessionId)
  }

  const findStoredConversation: ConversationDiscovery['findStoredConversation'] = async (adapterId, id, where = {}) => {
    const adapter = getAdapterMap().get(adapterId)
    // The id may come from a request, so it is checked before the adapter uses it to look for
    // anything.
    if (!adapter?.findExternalSession || !isPlatformSessionId(id)) return undefined
    const { found } = await readStores(adapter, async (stores) => {
      // An undefined account asks all stores, whereas null asks just the stores whose account is
      // null.
      const asked = stores.filter(({ accountId }) => where.accountId === undefined || accountId === where.accountId)
      const entry = await adapter.findExternalSession?.(id, asked, where.folder)
      // The adapter's answer counts only if it names the very id and agent asked for; anything
      // else is treated as not found.
      return entry?.sessionId === id && (entry.adapterId ?? adapterId) === adapterId ? [entry] : []
    })
    return found[0]
  }

  const listFolderConversations: ConversationDiscovery['listFolderConversations'] = async (
    folder,
    { includeSpawnScanners } = {},
  ) => {
    if (!isDetectionOn()) return []
    // Scans that start a process run only when the caller asks for them.
    const scans = (adapter: AgentAdapter) =>
      adapter.listExternalSessions && (includeSpawnScanners || !adapter.externalScanSpawnsProcess)
    return readAll([...getAdapterMap().values()].filter(scans), (adapter) => readFolder(adapter, folder))
  }

  /** Whether a script left the conversation behind. There may be hundreds of those, and nobody goes on with one. */
  async function isOneShot({ adapterId, filePath }: DiscoveredConversation & { filePath?: unknown }) {
    // Agents without such a test, and entries without a file path, count as real conversations.
    const test = getAdapterMap().get(adapterId)?.isOneShotTranscript
    return test !== undefined && isText(filePath) && test(filePath)
  }

  async function listCopies(sessionId: string): Promise<DiscoveredConversation[]> {
    const row = db.getSessionMetadata(sessionId)
    const adapter = row && getAdapterMap().get(row.adapterId)
    if (!adapter) return []
    // The session's own folder is scanned, and the entries with its resume handle are kept. No
    // ownership test applies, as the session itself holds this conversation and would hide every
    // copy.
    const { found } = await readFolder(adapter, row.worktreePath)
    return found.filter((entry) => entry.sessionId === row.resumeHandle)
  }

  return {
    findStoredConversation,
    listFolderConversations,
    scanFolder: async (adapter, folder) => (await readFolder(adapter, folder)).found,

    async listDiscoveredSessions(folder, includeSpawnScanners, forSessionId) {
      // With a session id the folder argument is not used, nor is the detection setting asked.
      if (forSessionId) return (await listCopies(forSessionId)).toSorted(newestFirst)
      const all = folder ? await listFolderConversations(folder, { includeSpawnScanners }) : []
      // An empty list returns early, which saves the database reads of the ownership test.
      return all.length > 0 ? nameByPrompt(all.filter(unownedTest()).toSorted(newestFirst)) : []
    },

    async listResumableSessions({ sinceMs = Date.now() - resumableWindowMs, limit = standardResumableLimit } = {}) {
      if (!isDetectionOn()) return { sessions: [], truncated: false }
      // Counted per agent, to widen the cap of each shallow listing below.
      const owned = Map.groupBy(db.getSessionResumeIdentities(), ({ adapterId }) => adapterId)
      const adapters = [...getAdapterMap().values()].filter((adapter) => adapter.listExternalSessionsShallow)
      const all = await readAll(adapters, (adapter) =>
        readStores(adapter, async (stores) => {
          // The newest of an agent may all be Orvane's own; one more than the limit shows that there are more.
          const cap = limit + 1 + (owned.get(adapter.id)?.length ?? 0)
          const recent = await adapter.listExternalSessionsShallow!(stores, { sinceMs, cap })
          // Shallow entries may lack an id or a folder; undefined ones are dropped in
          // `readStores`.
          return recent.map((entry) => (namesConversation(entry) ? entry : undefined))
        }),
      )
      // Leftovers of scripts go before the selection, so that they take no places within the
      // limit. The ownership test runs first and spares the one-shot test for owned entries.
      const unowned = await collectFrom(all.filter(unownedTest()), async (entry) =>
        (await isOneShot(entry)) ? undefined : entry,
      )
      const { selected, truncated } = selectRecentFairly(unowned, limit)
      const sessions = await collectFrom(selected, async (entry) => {
        if (entry.title) return entry
        const where = { folder: entry.cwd, accountId: entry.accountId }
        // Only selected entries without a title cost a full lookup. If it fails, the title stays
        // null and the entry is kept, with `nameByPrompt` still to come.
        const whole = await findStoredConversation(entry.adapterId, entry.sessionId, where).catch(() => undefined)
        return { ...entry, title: whole?.title ?? null }
      })
      return { sessions: await nameByPrompt(sessions), truncated }
    },

    async findDiscoveredSession(adapterId, conversationId, folder) {
      if (!isDetectionOn()) return { status: 'detection-off' }
      try {
        const session = await findStoredConversation(adapterId, conversationId, { folder })
        // A conversation that a session already holds is reported as missing, so that it is not
        // offered a second time.
        return session && unownedTest()(session) ? { status: 'found', session } : { status: 'missing' }
      } catch (err) {
        logger.warn('discovered-session lookup failed', { adapterId, err })
        return { status: 'missing' }
      }
    },

    async getDiscoveredSessionHistory({ sessionId: platformSessionId, accountId, ...identity }) {
      const adapter = getAdapterMap().get(identity.adapterId)
      if (!adapter) throw invalidRequest(`Adapter does not support transcript reads: ${identity.adapterId}`)
      // Where an agent has stores, the scope and the account tell which copy is meant. A null
      // account is a valid answer; undefined means that the caller did not say.
      if (adapter.conversationStore && (!identity.conversationScope || accountId === undefined)) {
        throw invalidRequest('Refresh the conversation list before previewing this stored session.')
      }
      const { adapterId, cwd, conversationScope, resumeSource } = identity
      const source = {
        adapterId,
        platformSessionId,
        cwd,
        accountId: accountId ?? null,
        conversationScope,
        resumeSource,
      }
      const { epoch, log, transcriptStatus, transcriptTruncated } = await files.read(source)
      return {
        epoch,
        lastSeq: log.length,
        updates: log,
        transcriptStatus,
        ...(epoch !== null && { transcriptTruncated }),
      }
    },
  }
}

const newestFirst = (a: DiscoveredConversation, b: DiscoveredConversation) => b.lastActiveAt - a.lastActiveAt

/**
 * Checks entries of a shallow listing at run time and narrows their type, so that `complete` can
 * rely on an id and a folder.
 */
const namesConversation = <Entry extends object>(entry: Entry): entry is Entry & StoredConversation =>
  'sessionId' in entry && isText(entry.sessionId) && 'cwd' in entry && isText(entry.cwd)

function complete(
  adapter: AgentAdapter,
  stores: ConversationStore[],
  entry: StoredConversation,
): DiscoveredConversation {
  // A missing account becomes null, the same value that a store without an account carries, so the
  // search below finds that store.
  const accountId = entry.accountId ?? null
  const conversationScope = stores.find((store) => store.accountId === accountId)?.conversationScope
  return {
    ...entry,
    adapterId: adapter.id,
    accountId,
    cwd: entry.cwd && normalizeLocation(entry.cwd),
    ...(conversationScope && { conversationScope }),
    previewAvailable: adapter.externalTranscripts !== undefined,
  }
}
