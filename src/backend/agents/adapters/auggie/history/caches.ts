import { createFileMetadataCache } from '#backend/foundation/files/file-caches.ts'
import { validateLegacyDocument } from './legacy-document.ts'
import { readV2Metadata } from './sessions-v2.ts'

const mostFiles = 20_000
const mostUnheldFolders = 4

const createCaches = () => ({
  legacy: createFileMetadataCache((file, size) => validateLegacyDocument(file, size), mostFiles),
  v2: createFileMetadataCache(readV2Metadata, mostFiles),
})

const caches = new Map<string, ReturnType<typeof createCaches>>()
const holders = new Set<{ folders: readonly string[] }>()
const isHeld = (folder: string) => [...holders].some(({ folders }) => folders.includes(folder))

/** What is remembered of the files in one data folder. */
export function cachesOf(dataFolder: string) {
  const found = caches.get(dataFolder) ?? createCaches()
  caches.delete(dataFolder)
  caches.set(dataFolder, found)
  const unheld = [...caches.keys()].filter((folder) => !isHeld(folder))
  for (const folder of unheld.slice(0, -mostUnheldFolders)) caches.delete(folder)
  return found
}

/** Keeps the caches of the data folders that are in use, and drops those that no holder uses any more. */
export function holdDataFolders() {
  const holder = { folders: [] as readonly string[] }
  function update(folders: readonly string[]): void {
    const before = holder.folders
    holder.folders = folders
    if (folders.length > 0) holders.add(holder)
    else holders.delete(holder)
    for (const folder of before) if (!isHeld(folder)) caches.delete(folder)
  }
  return { update, dispose: () => update([]) }
}
