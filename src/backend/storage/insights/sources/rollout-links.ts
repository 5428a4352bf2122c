import type { InsightsDatabase } from '../database/insights-database.ts'

/** Which thread a transcript file holds, and which thread started that one. */
export interface RolloutLink {
  threadId: string | null
  parentThreadId: string | null
  agentType: string | null
}

/** Spares readers of transcript files the look into files that have not changed. */
export interface RolloutLinkCache {
  get(path: string, size: number, mtimeMs: number): RolloutLink | undefined
  set(path: string, size: number, mtimeMs: number, link: RolloutLink): void
}

/** `database` gives undefined while the insights are closed; then nothing is kept. */
export function createRolloutLinkCache(database: () => InsightsDatabase | undefined): RolloutLinkCache {
  return {
    get(path, size, mtimeMs) {
      const row = database()?.get<{ thread: string | null; parent: string | null; agentType: string | null }>(
        `SELECT thread_id AS thread, parent_thread_id AS parent, agent_type AS agentType FROM rollout_links
         WHERE path = ? AND size = ? AND mtime_ms = ?`,
        [path, size, mtimeMs],
      )
      return row && { threadId: row.thread, parentThreadId: row.parent, agentType: row.agentType }
    },
    set: (path, size, mtimeMs, { threadId, parentThreadId, agentType }) =>
      void database()?.run(
        `INSERT OR REPLACE INTO rollout_links (path, size, mtime_ms, thread_id, parent_thread_id, agent_type)
         VALUES (?, ?, ?, ?, ?, ?)`,
        [path, size, mtimeMs, threadId, parentThreadId, agentType],
      ),
  }
}
