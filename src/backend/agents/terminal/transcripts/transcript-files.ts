/*
 * Finds the transcript of a conversation and reads it into a numbered log for the session history.
 * A read first locates the file, then replays it through the conversation reader, and slims tool
 * responses on the way into the log. Problems are told as a status with an empty log, not thrown,
 * so callers must look at transcriptStatus.
 */
import { hash } from 'node:crypto'
import type { SequencedUpdate } from '#common/session/stream.ts'
import { slimClaudeToolResponse } from '#common/agents/claude-tool-response.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { EmitTimed } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { replayTimedTranscript, type TimedReplayOptions } from '#backend/agents/conversations/timed-replay.ts'
import type { ConversationReader } from '#backend/agents/conversations/told-record.ts'
import { isPlatformSessionId } from '#backend/agents/sessions/manager/history/transcript-source.ts'
import type {
  TranscriptFiles,
  TranscriptRead,
  TranscriptSource,
} from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { feedLimits } from './feed/feed-options.ts'

/**
 * The null epoch sets a failed read apart from a transcript that was read and is empty.
 */
const unread = (transcriptStatus: string): TranscriptRead => ({
  epoch: null,
  log: [],
  transcriptStatus,
  transcriptTruncated: false,
})

export function createTranscriptFiles({
  reader,
  getAdapterMap,
  conversationScope,
  logger,
}: {
  reader: ConversationReader
  getAdapterMap: GetAdapterMap
  conversationScope: (adapterId: string, accountId: string | null) => string | undefined
  logger: ScopedLogger
}): TranscriptFiles {
  // The checks on the id and the scope come before a path given in the source, so a known path
  // does not get round them.
  async function locate(source: TranscriptSource): Promise<string | undefined> {
    const { adapterId, platformSessionId, cwd, accountId, resumeSource, conversationScope: scope } = source
    const adapter = getAdapterMap().get(adapterId)
    if (!isPlatformSessionId(platformSessionId)) return undefined
    // The account's store is another one now, and the same id there is another conversation.
    if (adapter?.conversationStore && scope && scope !== conversationScope(adapterId, accountId)) return undefined
    return (
      source.transcriptPath ?? adapter?.externalTranscripts?.locate?.(platformSessionId, cwd, accountId, resumeSource)
    )
  }

  async function read({ adapterId, platformSessionId }: TranscriptSource, path: string, options: TimedReplayOptions) {
    if (!getAdapterMap().get(adapterId)?.externalTranscripts) return unread('unreadable')
    // Sequence numbers follow the log's length and so run from 1 without gaps.
    const log: SequencedUpdate[] = []
    const emit: EmitTimed = (update, at) =>
      void log.push({ seq: log.length + 1, update: slimClaudeToolResponse(update), at })
    const conversation = { adapterId, conversationId: platformSessionId, path }
    const { status, truncated } = await replayTimedTranscript(reader, conversation, logger, emit, {
      ...options,
      anew: true,
    })
    // What was gathered before the failure is dropped.
    if (status !== 'ok') return unread(status)
    // No stream continues it, so the epoch only says that two reads gave the same.
    const epoch = `transcript:${hash('sha256', JSON.stringify([path, log.length, log[0], log.at(-1)])).slice(0, 24)}`
    return { epoch, log, transcriptStatus: status, transcriptTruncated: truncated }
  }

  // Limits an ordinary read to the sizes that the feed uses for history.
  const end = { limitBytes: feedLimits.historyLimitBytes, windowBytes: feedLimits.historyWindowBytes }
  return {
    locate,
    async read(source) {
      const path = await locate(source)
      return path === undefined ? unread('not-found') : read(source, path, { end })
    },
    // The caller brings the path, and no end limit is passed.
    readWhole: (source, path) => read(source, path, {}),
    // A file the reader cannot find counts as changed at Infinity, later than any real time, so a
    // comparison never takes it for old.
    async changedAt({ adapterId, platformSessionId: conversationId }, path) {
      const [found] = await reader.listChanges([{ adapterId, conversationId, path }])
      return found?.changedAt ?? Infinity
    },
  }
}
