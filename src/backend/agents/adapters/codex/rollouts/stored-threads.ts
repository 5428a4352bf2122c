/*
 * Lists and finds the threads that codex has stored on disk, across the homes of several accounts.
 * `scanRollouts` picks the day folders, filters the file names and has `readThread` make a thread
 * of each file. The three lookups differ only in how they narrow and order that result. Heads are
 * kept in memory for the whole module until `disposeHistory` clears them.
 */
import { join, resolve } from 'node:path'
import { LruMap } from '#common/collections/lru-map.ts'
import type { ConversationStore, HistoryMembers } from '#backend/agents/adapters/members/history.ts'
import { collectFrom, folderForms, isSafeId, latestOfEach } from '#backend/agents/adapters/shared/stored-files.ts'
import { mostRecent, namesIn, statusOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { codexHome } from '../home.ts'
import { candidateFolders, dayMs, newestDayFolders, sessionsFolderIn, threadIdInName } from './files.ts'
import { readRolloutHead } from './meta.ts'

const scannedDays = 30
/**
 * Keyed by path, and good only while the file's modification time is the same. Child agents are
 * kept too, so that they aren't read again just to be left out.
 */
const heads = new LruMap<string, { mtime: number; head: Awaited<ReturnType<typeof readRolloutHead>> }>(20_000)

async function readThread(filePath: string, accountId: string | null, sinceMs = 0) {
  const mtime = (await statusOf(filePath))?.mtimeMs
  if (mtime === undefined || mtime < sinceMs) return undefined
  const known = heads.get(filePath)
  const head = known?.mtime === mtime ? known.head : await readRolloutHead(filePath)
  if (!head) return undefined
  heads.set(filePath, { mtime, head })
  const { sessionId, cwd, title, isSubagent } = head
  return isSubagent ? undefined : { sessionId, cwd, title, filePath, accountId, lastActiveAt: mtime }
}

/** The threads of the last days, or the files of one thread. A home that accounts share is read once. */
async function scanRollouts(
  stores: readonly ConversationStore[],
  { sinceMs, threadId }: { sinceMs?: number; threadId?: string } = {},
) {
  const isWanted = (name: string) => threadId === undefined || threadIdInName(name) === threadId.toLowerCase()
  // The extra day is for windows that begin in the middle of one: 2.5 days round up to 3, but can
  // touch 4 dates.
  const days = sinceMs === undefined ? scannedDays : Math.ceil((Date.now() - sinceMs) / dayMs) + 1
  const seen = new Set<string>()
  const threads = []
  for (const { env, accountId } of stores) {
    const home = codexHome(env)
    // Homes are compared by their sessions folder. If two stores share it, the threads carry the
    // `accountId` of the first.
    const key = locationKey(folderForms(sessionsFolderIn(home))[0]!)
    if (seen.has(key)) continue
    seen.add(key)
    const recent = await newestDayFolders(home, Math.min(days, scannedDays))
    // A candidate folder can also be among the recent ones, and the set keeps its files from being
    // read twice.
    const folders = new Set([...(threadId === undefined ? [] : candidateFolders(home, threadId)), ...recent])
    const paths = await collectFrom([...folders], async (folder) =>
      (await namesIn(folder))
        .filter((name) => name.startsWith('rollout-') && name.endsWith('.jsonl') && isWanted(name))
        .map((name) => join(folder, name)),
    )
    threads.push(await collectFrom(paths.flat(), (path) => readThread(path, accountId, sinceMs)))
  }
  return threads.flat()
}

function isIn(folder: string): (thread: { cwd: string }) => boolean {
  const keys = folderForms(folder).map((form) => locationKey(form))
  return ({ cwd }) => keys.includes(locationKey(resolve(cwd)))
}

export const storedThreads = {
  listExternalSessions: async (folder, stores) => latestOfEach((await scanRollouts(stores)).filter(isIn(folder))),
  listExternalSessionsShallow: async (stores, limits) =>
    mostRecent(latestOfEach(await scanRollouts(stores, { sinceMs: limits.sinceMs })), limits),
  async findExternalSession(id, stores, folder?) {
    if (!isSafeId(id)) return undefined
    const named = await scanRollouts(stores, { threadId: id })
    // One id can have several files. The greatest path comes first, which within a home is the
    // latest date, as folders and names begin with it.
    const threads = named.filter(({ sessionId }) => sessionId === id).sort((a, b) => (a.filePath < b.filePath ? 1 : -1))
    return folder === undefined ? threads[0] : threads.find(isIn(folder))
  },
  disposeHistory: () => heads.clear(),
} satisfies HistoryMembers
