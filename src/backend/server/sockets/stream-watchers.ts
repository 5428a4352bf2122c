import type { WatchKind } from '#backend/agents/terminal/transcripts/feed/feed-options.ts'

/** Knows whether some page shows a session's messages. */
export interface StreamWatchers {
  add(watches: (sessionId: string) => WatchKind): () => void
  kindOf(sessionId: string): WatchKind
}

export function createStreamWatchers(): StreamWatchers {
  const sources = new Set<(sessionId: string) => WatchKind>()
  return {
    add(watches) {
      sources.add(watches)
      return () => void sources.delete(watches)
    },
    kindOf(sessionId) {
      const kinds = new Set(sources.values().map((watches) => watches(sessionId)))
      if (kinds.has('watched')) return 'watched'
      // The windows of the desktop get every stream, and don't say which they show.
      return kinds.has('legacy') || kinds.size === 0 ? 'legacy' : 'unwatched'
    },
  }
}
