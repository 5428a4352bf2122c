/*
 * Asks an adapter for one account's conversations since a given time and reduces them to file
 * paths; an adapter that can't list them gives an empty answer.
 */
import type { HistoryRoom } from './history-room.ts'

/** The files of an account's latest conversations, newest first. */
export async function listRecentTranscripts(
  { launching }: HistoryRoom,
  adapterId: string,
  accountId: string | null,
  { sinceMs, limit }: { sinceMs: number; limit: number },
): Promise<string[]> {
  const { accounts, getAdapterMap } = launching
  const list = getAdapterMap().get(adapterId)?.listExternalSessionsShallow
  if (!list) return []
  const conversationScope = accounts.conversationScope(adapterId, accountId)
  const env = accounts.spawnEnv(adapterId, accountId)
  const store = { accountId, env, ...(conversationScope !== undefined && { conversationScope }) }
  const found = await list([store], { sinceMs, cap: limit })
  // A transcript without an account counts as null, so only a request for the null account gets
  // it. The limit went into the listing, so this filter can leave fewer.
  return found
    .filter((transcript) => (transcript.accountId ?? null) === accountId)
    .toSorted((a, b) => b.lastActiveAt - a.lastActiveAt)
    .map(({ filePath }) => filePath)
}
