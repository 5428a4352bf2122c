/*
 * Builds the transcript search and the insights over one data folder, database and event emitter,
 * and ties both to the life of the back end. Each is created at once but starts its work only
 * after the start has completed. Their clean-up steps are registered as they come into being, and
 * the release runs such steps in reverse.
 */
import { join } from 'node:path'
import { settings } from '#contract/settings/values.ts'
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

/** Creates the services that read all conversations: the index of what was said, and the figures of what was done. */
export function createTranscriptServices(
  { background, dataDir, db, logger, onRelease, started }: ServiceContext,
  {
    events,
    launching,
    observing: { conversations, feeds, files },
  }: { events: BackendEventEmitter; launching: AgentLaunching; observing: Observing },
): { search: TranscriptSearch; insights: Insights } {
  const shared = { dataFolder: dataDir, appDatabasePath: join(dataDir, 'app.db'), database: db, events }
  const search = createTranscriptSearchService({
    ...shared,
    logger: logger.child('transcript-search'),
    conversations,
    // An adapter that is unknown or has no external transcripts gives undefined, so a locator
    // exists only where `locate` does.
    findLocator(adapterId) {
      const { locate } = launching.getAdapterMap().get(adapterId)?.externalTranscripts ?? {}
      return locate && { locate }
    },
    // Gives a path only if the session's feed is on this very conversation. A session that has
    // moved to another conversation gives undefined for the old one.
    tailedPath: (sessionId, conversationId) =>
      feeds.feedPlatformIdOf(sessionId) === conversationId ? feeds.feedOf(sessionId)?.transcriptPath : undefined,
  })
  onRelease(() => search.close())
  const { reader } = conversations
  const ofAgents = { db, reader, logger: logger.child('insights'), getAdapterMap: launching.getAdapterMap }
  // The link cache refers to `insights` before it is assigned. That works because the function is
  // only stored here; calling it before openInsights has returned would throw.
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
    // Read at each call, so a changed setting counts without a restart. An unset one falls back to
    // the default.
    retentionDays: () => Number(db.getSettingParsed(retention.key) ?? retention.defaultValue),
  })
  onRelease(() => insights.close())
  db.setPrLinkListener((change) => insights.prEvents.linkChanged(change))
  // Registered last, so it runs before insights closes, and no link change reaches closed
  // insights.
  onRelease(() => db.setPrLinkListener(null))
  void started.then(() => {
    // A shutdown also resolves `started`, to cancel the wait, so its resolution alone doesn't mean
    // that work may begin.
    if (background.aborted) return
    search.start()
    void insights.runBackfill()
  })
  return { search, insights }
}
