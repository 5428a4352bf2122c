import { readdir, stat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ResumeSource } from '#common/session/record.ts'
import { collectFrom, folderForms, isSafeId, namesIn } from '#backend/agents/adapters/shared/stored-files.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { cachesOf } from './caches.ts'

export interface HistoryCopy {
  sessionId: string
  cwd: string
  title: string | null
  filePath: string
  lastActiveAt: number
  resumeSource: ResumeSource
}

export interface HistoryFilter {
  cwd?: string
  id?: string
  sinceMs?: number
  cap?: number
}

export const legacyFolderIn = (dataFolder: string) => join(dataFolder, 'sessions')
export const v2FolderIn = (dataFolder: string) => join(dataFolder, 'sessions-v2')

function folderTest(folder: string | undefined): (cwd: string) => boolean {
  const keys = folder === undefined ? undefined : folderForms(folder).map((form) => locationKey(form))
  return (cwd) => keys?.includes(locationKey(resolve(cwd))) ?? true
}

async function collect<Item, Found>(
  items: Item[],
  atOnce: number,
  read: (item: Item) => Promise<Found | undefined>,
): Promise<Found[]> {
  const outcomes = await mapSettledWithConcurrency(items, atOnce, read)
  return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' && outcome.value ? [outcome.value] : []))
}

/** The files of conversations that are worth reading, newest first. */
async function newestFiles(paths: string[], ending: string, { id, sinceMs = 0, cap = Infinity }: HistoryFilter) {
  const named = paths.map((filePath) => ({ filePath, sessionId: basename(filePath, ending) }))
  const wanted = named.filter(
    ({ filePath, sessionId }) => filePath.endsWith(ending) && isSafeId(sessionId) && sessionId === (id ?? sessionId),
  )
  const files = await collect(wanted, 64, async (file) => {
    const status = await stat(file.filePath)
    return status.isFile() && status.mtimeMs >= sinceMs ? { ...file, status } : undefined
  })
  return files
    .sort((a, b) => b.status.mtimeMs - a.status.mtimeMs || (a.filePath < b.filePath ? -1 : 1))
    .slice(0, 2 * cap)
}

export async function listLegacyCopies(store: string, filter: HistoryFilter = {}): Promise<HistoryCopy[]> {
  const paths = (await namesIn(legacyFolderIn(store))).map((name) => join(legacyFolderIn(store), name))
  const [cache, isWanted] = [cachesOf(store).legacy, folderTest(filter.cwd)]
  cache.prune(new Set(paths))
  return collect(await newestFiles(paths, '.json', filter), 4, async ({ filePath, sessionId, status }) => {
    const read = await cache(filePath, status)
    const { cwd, title = null } = read?.value ?? {}
    if (read?.value.sessionId !== sessionId || !cwd || !isWanted(cwd)) return undefined
    const resumeSource = { version: 1, store, family: 'legacy' } as const
    return { sessionId, cwd, title, filePath, lastActiveAt: read.mtime, resumeSource }
  })
}

export async function listV2Copies(store: string, filter: HistoryFilter = {}): Promise<HistoryCopy[]> {
  const entries = await readdir(v2FolderIn(store), { withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(v2FolderIn(store), name))
  const inFolders = await collectFrom(folders, async (folder) =>
    (await readdir(folder, { withFileTypes: true })).flatMap((entry) =>
      entry.isFile() ? join(folder, entry.name) : [],
    ),
  )
  const [cache, isWanted] = [cachesOf(store).v2, folderTest(filter.cwd)]
  cache.prune(new Set(inFolders.flat()))
  const copies = await collect(
    await newestFiles(inFolders.flat(), '.jsonl', filter),
    2,
    async ({ filePath, sessionId, status }) => {
      const read = await cache(filePath, status)
      if (!read || !isWanted(read.value.cwd)) return undefined
      const { cwd, title, identity } = read.value
      const resumeSource = { version: 2, store, family: 'v2', filePath } as const
      return { identity, copy: { sessionId, cwd, title, filePath, lastActiveAt: read.mtime, resumeSource } }
    },
  )
  return [...Map.groupBy(copies, ({ identity }) => identity).values()].map(([first]) => first!.copy)
}

/** The conversations of both storage forms, those of the newer form first. */
export async function listCopies(store: string, filter: HistoryFilter = {}): Promise<HistoryCopy[]> {
  return (await Promise.all([listV2Copies(store, filter), listLegacyCopies(store, filter)])).flat()
}

/** Whether a conversation is stored in the newer form; `absent` only when every place could be looked at. */
export async function probeV2Presence(store: string, id: string): Promise<'present' | 'absent' | 'unavailable'> {
  let isFound = false
  try {
    for (const entry of await readdir(v2FolderIn(store), { withFileTypes: true })) {
      if (entry.isSymbolicLink()) return 'unavailable'
      const path = join(v2FolderIn(store), entry.name, `${id}.jsonl`)
      const status =
        entry.isDirectory() && (await stat(path).catch((err) => (isMissing(err) ? undefined : Promise.reject(err))))
      if (status && !(await cachesOf(store).v2(path, status))) return 'unavailable'
      isFound ||= Boolean(status)
    }
  } catch (err) {
    if (!isMissing(err)) return 'unavailable'
  }
  return isFound ? 'present' : 'absent'
}
