import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { entryKinds, type DirectoryEntry, type DirectoryListing } from '#contract/requests/directories.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'

/** The most entries that are listed, which is more than anybody looks through. */
const maxEntries = 5000
const byName = new Intl.Collator()

/** Lists the content of a folder by name. A folder that can't be read is an answer, too, and not a failure. */
export async function listDirectory(given?: string | null): Promise<DirectoryListing> {
  const expanded = expandHome(given || homedir())
  if (!isAbsolute(expanded)) throw fileRefusal(`listDirectory requires an absolute path, got: ${given}`)
  const path = resolve(expanded)
  const above = dirname(path)
  const place = { path, parent: above === path ? null : above }
  let found: Dirent[]
  try {
    found = await readdir(path, { withFileTypes: true })
  } catch (err) {
    const { code, message } = err as NodeJS.ErrnoException
    return { ...place, entries: [], truncated: false, error: message, ...(code && { errorCode: code }) }
  }
  // Among many files, a folder is what somebody looks for. A link may lead to one.
  const shown = found
    .toSorted((one, other) => Number(one.isFile()) - Number(other.isFile()) || byName.compare(one.name, other.name))
    .slice(0, maxEntries)
  const entries = await Promise.all(shown.map((entry) => describe(path, entry)))
  entries.sort((one, other) => byName.compare(one.name, other.name))
  return { ...place, entries, truncated: found.length > maxEntries }
}

async function describe(folder: string, entry: Dirent): Promise<DirectoryEntry> {
  const { name } = entry
  if (entry.isDirectory()) return { name, type: entryKinds.directory }
  if (!entry.isSymbolicLink()) return { name, type: entry.isFile() ? entryKinds.file : 0 }
  // A link that leads nowhere is still shown.
  const target = await stat(join(folder, name)).catch(() => null)
  return { name, type: entryKinds.symbolicLink | (target?.isDirectory() ? entryKinds.directory : 0) }
}
