import type { InsightsDatabase } from '../database/insights-database.ts'

/** The thread that a transcript file holds, and the thread that started it. */
export interface RolloutLink {
  threadId: string | null
  parentThreadId: string | null
  agentType: string | null
}

/** Remembers the links of transcript files, so that unchanged files needn't be opened again. */
export interface RolloutLinkCache {
  get(path: string, size: number, mtimeMs: number): RolloutLink | undefined
  set(path: string, size: number, mtimeMs: number, link: RolloutLink): void
}

/** `database` answers undefined while the insights are closed; nothing is remembered then. */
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
