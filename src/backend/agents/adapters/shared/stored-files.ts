import { realpathSync, type Stats } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import { titleWithoutItemIds } from '#common/reviews/quote-header.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'

/** Helpers to look through the folders in which agent programs store their conversations. None of them fails. */

const readsAtOnce = 16

/** The person's home folder, as a program started with `env` sees it. */
export const homeOf = (env: Environment) => (process.platform === 'win32' ? env.USERPROFILE : env.HOME) || homedir()

export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

export const statusOf = (path: string): Promise<Stats | undefined> => stat(path).catch(() => undefined)

export const readRecordFile = (path: string): Promise<JsonRecord | undefined> =>
  readOutsideText(path).then(
    (text) => recordOf(parseJson(text)),
    () => undefined,
  )

/** Whether a conversation id can be one name of a path, and an argument that isn't taken for an option. */
export const isSafeId = (id: string) => /^\w[\w.-]*$/.test(id)

/** The paths under which a program may have stored a folder: without links first, then as it was given. */
export function folderForms(folder: string): string[] {
  try {
    return [...new Set([realpathSync.native(folder), resolve(folder)])]
  } catch {
    return [resolve(folder)]
  }
}

/** What `read` finds, in the order of the items. An item that gives nothing, or fails, is left out. */
export async function collectFrom<Item, Found>(
  items: readonly Item[],
  read: (item: Item) => Promise<Found | undefined>,
): Promise<Found[]> {
  const outcomes = await mapSettledWithConcurrency(items, readsAtOnce, read)
  return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' && outcome.value ? [outcome.value] : []))
}

/** The first of the paths that is a file; a few are tested at once. */
export async function findFile(paths: readonly string[]): Promise<{ path: string; size: number } | undefined> {
  for (let start = 0; start < paths.length; start += readsAtOnce) {
    const [found] = await collectFrom(paths.slice(start, start + readsAtOnce), async (path) => {
      const status = await stat(path)
      return status.isFile() ? { path, size: status.size } : undefined
    })
    if (found) return found
  }
  return undefined
}

/** Keeps one entry of each conversation: the one that was active last. */
export function latestOfEach<Entry extends { sessionId: string; lastActiveAt: number }>(entries: Entry[]): Entry[] {
  const latest = new Map<string, Entry>()
  for (const entry of entries) {
    if (entry.lastActiveAt > (latest.get(entry.sessionId)?.lastActiveAt ?? -1)) latest.set(entry.sessionId, entry)
  }
  return [...latest.values()]
}

/**
 * The entries that a list of recent conversations looks at, newest first: twice as many as it shows, because the caller
 * drops some.
 */
export function mostRecent<Entry extends { lastActiveAt: number }>(
  entries: Entry[],
  { sinceMs, cap }: { sinceMs: number; cap: number },
): Entry[] {
  const recent = entries.filter(({ lastActiveAt }) => lastActiveAt >= sinceMs)
  return recent.sort((a, b) => b.lastActiveAt - a.lastActiveAt).slice(0, 2 * cap)
}

const longestTitle = 80

/** A stored name or a prompt as the title of a conversation: one short line. */
export function storedTitleOf(text: unknown): string | null {
  if (typeof text !== 'string') return null
  const start = text
    .trimStart()
    .slice(0, 20 * longestTitle)
    .replace(/\s+/g, ' ')
  const line = titleWithoutItemIds(start).slice(0, longestTitle)
  return line.replace(/[\ud800-\udbff]$/, '').trimEnd() || null
}
