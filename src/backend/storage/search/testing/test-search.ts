/*
 * Sets up a search for tests on real databases in one folder, which also holds a `.jsonl`
 * transcript for each conversation of the test agent. Sessions are added straight to the app
 * database, and the search runs with the worker and reader thread of this folder. The database,
 * events, logger and reader outlive a `restart`, which replaces the search alone; disposing closes
 * them all.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { SessionUpdate } from '#common/session/updates.ts'
import { startConversationReading } from '#backend/agents/conversations/conversation-reader.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createTranscriptSearchService, type TranscriptSearchOptions } from '../search-service.ts'
import type { TranscriptSearch } from '../transcript-search.ts'

export const testWorkerFile = fileURLToPath(new URL('./test-worker.ts', import.meta.url))

export const readTestConversations = (logger: ScopedLogger) =>
  startConversationReading({ file: fileURLToPath(new URL('./test-reader-thread.ts', import.meta.url)), logger })

/** The search over real databases, with agents whose transcripts lie in a folder, named after the conversation. */
export interface TestSearch extends AsyncDisposable {
  search: TranscriptSearch
  database: AppDatabase
  events: BackendEventEmitter
  folder: string
  lines: RecordedLine[]
  transcriptPath(conversationId: string): string
  addTerminalSession(id: string, conversationId: string, lastActiveAt?: string, adapterId?: string): void
  addChatSession(id: string, updates: SessionUpdate[], lastActiveAt?: string): void
  /** Closes the search and opens it anew on the same files. */
  restart(): Promise<void>
}

const createdAt = '2026-01-01T00:00:00.000Z'

/** Opens a search. Without a folder it makes one, and deletes it at the end. */
export function openTestSearch({
  folder,
  isStarted = true,
  ...options
}: Partial<TranscriptSearchOptions> & { folder?: string; isStarted?: boolean } = {}): TestSearch {
  // Null when the caller passed a folder. That folder is then left in place on disposal, so a
  // later fixture can open the same files.
  const ownFolder = folder ? null : temporaryFolder()
  const path = folder ?? ownFolder!.path
  const appDatabasePath = join(path, 'app.db')
  const database = openAppDatabase(appDatabasePath)
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter()
  const transcriptPath = (conversationId: string) => join(path, `${conversationId}.jsonl`)
  const conversations = readTestConversations(logger)
  const start = () => {
    // The test's own options are spread last and so replace any default, and they apply again
    // after a restart.
    const search = createTranscriptSearchService({
      dataFolder: path,
      appDatabasePath,
      database,
      events,
      logger,
      conversations,
      // For `teller` the file is looked up at each call, so a transcript written later is found:
      // `c1` gives `c1.jsonl` once it exists and null before. Other adapters get a fixed database
      // path or no locator at all.
      findLocator(adapterId) {
        if (adapterId === 'opencode') return { locate: () => join(path, 'opencode.db') }
        if (adapterId !== 'teller') return undefined
        return { locate: (id) => (existsSync(transcriptPath(id)) ? transcriptPath(id) : null) }
      },
      tailedPath: () => undefined,
      workerFile: testWorkerFile,
      ...options,
    })
    // Without this the index stays closed until a question opens it, and hooks wait until then.
    if (isStarted) search.start()
    return search
  }

  const fixture: TestSearch = {
    search: start(),
    database,
    events,
    folder: path,
    lines,
    transcriptPath,
    // Stores only the session, with the conversation id as its resume handle. The transcript is
    // left to the test to write at `transcriptPath`.
    addTerminalSession: (id, resumeHandle, lastActiveAt = new Date().toISOString(), adapterId = 'teller') =>
      database.saveSessionMetadata({
        id,
        adapterId,
        createdAt,
        lastActiveAt,
        strategy: 'terminal',
        resumeHandle,
      }),
    // Any strategy but `terminal` sends the session to the log indexer. The updates are stored in
    // order, all with the same time, and no hook is called, so a test must report the turn itself.
    addChatSession(id, updates, lastActiveAt = new Date().toISOString()) {
      database.saveSessionMetadata({ id, adapterId: 'chatter', createdAt, lastActiveAt, strategy: 'acp' })
      for (const update of updates) database.appendSessionUpdate(id, update, lastActiveAt)
    },
    async restart() {
      await fixture.search.close()
      // Tests must read `fixture.search` anew after this, as a reference taken before still points
      // to the closed search.
      fixture.search = start()
    },
    async [Symbol.asyncDispose]() {
      // The search closes before the reader and the database that it uses, and the folder goes
      // last, when its files are no longer open.
      await fixture.search.close()
      await conversations.close()
      database.close()
      ownFolder?.[Symbol.dispose]()
    },
  }
  return fixture
}
