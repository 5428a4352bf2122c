/*
 * Gives tests of the transcript feed their records and the feeds to read them with. The small
 * builders make transcript lines in Claude Code's shape, which toLines joins into file text.
 * feedsOn holds the state that outlives a feed, such as the checkpoint and the clock, and its open
 * makes a feed on that state with a fresh record of what it emitted. A test can therefore open a
 * second feed that resumes where the first one saved.
 */
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import { createClaudeCodeAdapter } from '#backend/agents/adapters/claude-code/claude-code.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { claudeConversations } from '#backend/agents/adapters/claude-code/transcripts/translate-line.ts'
import type { ConversationFormat } from '#backend/agents/adapters/members/conversation-format.ts'
import { createConversationReads } from '#backend/agents/conversations/conversation-reads.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { TranscriptCheckpoint } from '#backend/storage/tables/transcript-files.ts'
import type { FeedOptions, WatchKind } from '../feed/feed-options.ts'
import { ExternalTranscriptFeed } from '../feed/transcript-feed.ts'

/** Claude Code's own readers, on the store in this home folder. */
export const claudeCodeIn = (home: string) =>
  createClaudeCodeAdapter({
    // Points the adapter's configuration folder at `home`; the cast is needed because just these
    // two members of the host are given.
    accountEnv: () => ({ CLAUDE_CONFIG_DIR: home }),
    resolveProgram: () => null,
  } as unknown as AdapterHost)

/**
 * Seconds past 59 carry over, so 75 gives 00:01:15.
 */
export const timeAt = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString()
/**
 * The last record ends with a newline too, so the results of two calls can be appended to each
 * other.
 */
export const toLines = (...records: object[]) => records.map((record) => `${JSON.stringify(record)}\n`).join('')
export const prompt = (content: string, second = 0) => ({
  type: 'user',
  cwd: '/work',
  timestamp: timeAt(second),
  message: { role: 'user', content },
})
export const title = (customTitle: string) => ({ type: 'custom-title', customTitle })
/**
 * The message id comes from the second, so two answers at the same second share an id.
 */
export const answer = (text: string, second = 0) => ({
  type: 'assistant',
  timestamp: timeAt(second),
  message: { id: `${second}`, model: 'opus', content: [{ type: 'text', text }], usage: { input_tokens: 10 } },
})

/** Makes feeds on one file and one checkpoint, as successive back ends do. They poll only when told to. */
export function feedsOn(path: string, shared: Partial<FeedOptions> = {}) {
  // Tests change `now` and `watch` here, and open feeds see it at once because they read both
  // through functions.
  const world = { checkpoint: null as TranscriptCheckpoint | null, saves: 0, now: 0, watch: 'watched' as WatchKind }

  function open(options: Partial<FeedOptions> = {}) {
    const { logger, lines } = createRecordingLogger()
    // Settled before the feed is made, as the reader's format needs the same transcripts the feed
    // gets.
    const transcripts = options.transcripts ?? shared.transcripts ?? claudeCodeIn('/nowhere').externalTranscripts!
    const format: ConversationFormat = { ...claudeConversations, ...transcripts }
    const heard = { titles: [] as string[], updates: [] as SessionUpdate[], continuations: [] as string[], resets: 0 }
    const feed = new ExternalTranscriptFeed({
      reader: createConversationReads({ 'claude-code': format }, logger),
      sessionId: 'session',
      adapterId: 'claude-code',
      platformSessionId: 'conversation',
      transcripts,
      phase: 'idle',
      locate: () => path,
      lookUpTitle: async () => null,
      checkpoints: {
        load: () => world.checkpoint,
        // Counts saves too, so a test can tell that nothing was written again.
        save: (checkpoint) => void Object.assign(world, { checkpoint, saves: world.saves + 1 }),
      },
      stream: {
        emit: (update) => heard.updates.push(update),
        reset: () => heard.resets++,
        watchKind: () => world.watch,
      },
      statsOnly: false,
      continuationsBeforeAttach: 'current',
      onTitle: (text) => heard.titles.push(text),
      onContinuation: (id) => heard.continuations.push(id),
      logger,
      now: () => world.now,
      ...shared,
      ...options,
    })
    // Replaces the feed's own scheduling, so no timer polls behind the test's back.
    feed.schedule = () => {}
    // The outcome of the first checkpoint line logged, or undefined if there is none.
    const outcome = () => lines.find(({ message }) => message === 'external transcript checkpoint')?.fields.outcome
    return { feed, heard, lines, outcome }
  }

  return { world, open }
}
