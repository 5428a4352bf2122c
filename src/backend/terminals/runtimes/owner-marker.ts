import { lstat, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'

/** The file that says to which data folder the Orbiter of a folder belongs. */
export const ownerMarkerName = 'owner'

export interface OwnerMarker {
  owner: 'ours' | 'theirs' | 'unmarked'
  /** When the marker was last written; 0 when there is none. */
  mtimeMs: number
}

export async function readOwnerMarker(folder: string, installId: string): Promise<OwnerMarker> {
  const path = join(folder, ownerMarkerName)
  const facts = await unlessMissing(lstat(path))
  if (!facts) return { owner: 'unmarked', mtimeMs: 0 }
  const isOurs = facts.isFile() && (await readFile(path, 'utf8')) === installId
  return { owner: isOurs ? 'ours' : 'theirs', mtimeMs: facts.mtimeMs }
}

export const writeOwnerMarker = (folder: string, installId: string) =>
  writeFile(join(folder, ownerMarkerName), installId, { flag: 'wx', mode: 0o600 })
