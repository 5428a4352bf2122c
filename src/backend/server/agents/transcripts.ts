import { join } from 'node:path'
import { settings } from '#contract/settings/values.ts'
import { cursorId } from '#backend/agents/adapters/cursor/layout.ts'
import { openCodeId } from '#backend/agents/adapters/opencode/home.ts'
import { createLineCopier } from '#backend/agents/terminal/transcripts/line-copies.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { openInsights, type Insights } from '#backend/storage/insights/insights.ts'
import { createTranscriptSearchService } from '#backend/storage/search/search-service.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import {
  createSubagentReader,
  createTerminalSessionListing,
} from '#backend/agents/terminal/transcripts/insights-sources.ts'
import { createRolloutLinkCache } from '#backend/storage/insights/sources/rollout-links.ts'
import type { ServiceContext } from '../services.ts'
import type { Observing } from './observing.ts'

const retention = settings['insights.retention-days']

/** What is kept of all conversations beside their own logs: an index of what was said, and figures of what was done. */
export function createTranscriptServices(
  { background, dataDir, db, logger, onRelease, started }: ServiceContext,
  {
    events,
    launching,
    observing: { feeds, files, terminalFolders },
  }: { events: BackendEventEmitter; launching: AgentLaunching; observing: Observing },
): { search: TranscriptSearch; insights: Insights } {
  const shared = { dataFolder: dataDir, appDatabasePath: join(dataDir, 'app.db'), database: db, events }
  const copying = { folders: terminalFolders, logger: logger.child('transcript-search') }
  const search = createTranscriptSearchService({
    ...shared,
    logger: logger.child('transcript-search'),
    findLocator(adapterId) {
      const { locate, replay } = launching.getAdapterMap().get(adapterId)?.externalTranscripts ?? {}
      const isInDatabase = replay && [openCodeId, cursorId].includes(adapterId)
      return locate && { locate, ...(isInDatabase && { copyAsLines: createLineCopier(replay, copying) }) }
    },
    tailedPath: (sessionId, conversationId) =>
      feeds.feedPlatformIdOf(sessionId) === conversationId ? feeds.feedOf(sessionId)?.transcriptPath : undefined,
  })
  onRelease(() => search.close())
  const ofAgents = { db, logger: logger.child('insights'), getAdapterMap: launching.getAdapterMap }
  const insights: Insights = openInsights({
    ...shared,
    logger: logger.child('insights'),
    terminals: createTerminalSessionListing(ofAgents),
    readSubagents: createSubagentReader({
      ...ofAgents,
      files,
      links: createRolloutLinkCache(() => insights.openDatabase()),
    }),
    agentConfigDir: (adapterId) => launching.accounts.configDirOf(adapterId, null),
    retentionDays: () => Number(db.getSettingParsed(retention.key) ?? retention.defaultValue),
  })
  onRelease(() => insights.close())
  db.setPrLinkListener((change) => insights.prEvents.linkChanged(change))
  onRelease(() => db.setPrLinkListener(null))
  void started.then(() => {
    if (background.aborted) return
    search.start()
    void insights.runBackfill()
  })
  return { search, insights }
}
