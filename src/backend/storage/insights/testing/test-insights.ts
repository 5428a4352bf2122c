/*
 * Opens the insights on a real app database in a temporary folder, for tests that write sessions,
 * chat updates and transcripts and then look at the stored figures. The app database, event
 * emitter, recorded log and terminals live as long as the fixture, while a restart replaces the
 * insights and their database. Disposing of the fixture closes everything and removes the folder.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionUpdate } from '#common/session/updates.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionMetadataWrite } from '#backend/storage/tables/session-metadata.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { openInsights, type Insights, type InsightsOptions } from '../insights.ts'
import { createTestTerminals } from './test-transcripts.ts'

/** The insights over real databases, with transcripts in the same folder. */
export interface TestInsights extends AsyncDisposable {
  /**
   * `restart` replaces this and `stored`, so read them from the fixture each time; a copy taken
   * earlier points to closed insights.
   */
  insights: Insights
  stored: InsightsDatabase
  database: AppDatabase
  lines: RecordedLine[]
  /** `ids` are those of the sessions that run in terminals. */
  terminals: { ids: string[] }
  /** How often pages were told about new figures. */
  announcements(): number
  addSession(id: string, metadata?: Partial<SessionMetadataWrite>): void
  /** Writes updates of a chat, each with its time. */
  log(sessionId: string, updates: [at: number, update: SessionUpdate][]): void
  writeTranscript(sessionId: string, text: string): void
  deleteTranscript(sessionId: string): void
  /** Closes the insights and opens them anew on the same files. */
  restart(options?: Partial<InsightsOptions>): Promise<void>
}

export function openTestInsights(options: Partial<InsightsOptions> = {}): TestInsights {
  const folder = temporaryFolder()
  const appDatabasePath = join(folder.path, 'app.db')
  const database = openAppDatabase(appDatabasePath)
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter()
  let announced = 0
  events.on('insights-changed', () => (announced += 1))
  const pathOf = (sessionId: string) => join(folder.path, `${sessionId}.jsonl`)
  // Reads `fixture` when called, so it follows a restart to the new database. It must not run
  // before `fixture` is assigned below, which rules out calls while the insights first open.
  const hookSpan = (sessionId: string) => {
    const [first, last] = [fixture.stored].flatMap((stored) => {
      const span = stored.get<{ first: number | null; last: number | null }>(
        'SELECT min(at) AS first, max(at) AS last FROM session_facts WHERE session_id = ?',
        [sessionId],
      )!
      return [span.first, span.last]
    })
    // Without matching facts, the aggregates still give one row, with nulls in it; that becomes
    // undefined.
    return first == null || last == null ? undefined : { first, last }
  }
  const terminals = createTestTerminals(pathOf, hookSpan)
  // Later spreads win: `changes` over the fixture's `options`, and those over the defaults.
  // Changes passed to a restart hold for that opening, and the next one starts from `options`
  // again.
  const open = (changes: Partial<InsightsOptions> = {}) =>
    openInsights({
      readSubagents: undefined,
      agentConfigDir: () => null,
      dataFolder: folder.path,
      appDatabasePath,
      database,
      events,
      logger,
      retentionDays: () => 365,
      terminals,
      ...options,
      ...changes,
    })

  const insights = open()
  const fixture: TestInsights = {
    insights,
    stored: insights.openDatabase()!,
    database,
    lines,
    terminals,
    // A function, since a plain number would stay at its value from the start. Restarts don't
    // reset the count.
    announcements: () => announced,
    addSession(id, metadata = {}) {
      const now = new Date().toISOString()
      // Other sessions stay out of `ids`, so the terminals don't list them.
      const terminal = metadata.strategy === 'terminal'
      if (terminal) terminals.ids.push(id)
      database.saveSessionMetadata({ id, adapterId: 'claude-code', createdAt: now, lastActiveAt: now, ...metadata })
    },
    log(sessionId, updates) {
      for (const [at, update] of updates) database.appendSessionUpdate(sessionId, update, new Date(at).toISOString())
    },
    // Replaces the whole file, so a transcript that grows must be passed with its earlier lines.
    writeTranscript: (sessionId, text) => writeFileSync(pathOf(sessionId), text),
    // Throws if the session has no transcript file.
    deleteTranscript: (sessionId) => rmSync(pathOf(sessionId)),
    async restart(changes) {
      // The old insights must be closed before new ones open on the same files.
      await fixture.insights.close()
      fixture.insights = open(changes)
      fixture.stored = fixture.insights.openDatabase()!
    },
    // The insights go first, as they work on the app database, and the folder last, as it holds
    // the files of both.
    async [Symbol.asyncDispose]() {
      await fixture.insights.close()
      database.close()
      folder[Symbol.dispose]()
    },
  }
  return fixture
}
