import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ResumeSource } from '#common/session/record.ts'
import type { TranscriptPresence } from '#backend/agents/adapters/members/transcripts.ts'
import { findFile, folderForms, isSafeId } from '#backend/agents/adapters/shared/stored-files.ts'
import { LaunchRuntimeUnsupportedError } from '#backend/agents/launch/launch-errors.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { VersionClass } from '../program.ts'
import { legacyFolderIn, listV2Copies, probeV2Presence, v2FolderIn } from './listing.ts'

interface Lookup {
  cwd: string
  source?: ResumeSource
}

export const v2SubfolderOf = (cwd: string) => `--${cwd.replace(/^[/\\]/, '').replace(/[/\\:]/g, '-')}--`

const legacyPathOf = (store: string, id: string) => join(legacyFolderIn(store), `${id}.json`)

/**
 * The file of a conversation. When a certain copy was chosen, no other one takes its place; its path comes from
 * outside, and counts only when a listing has it too.
 */
export async function locateCopy(store: string, id: string, { cwd, source }: Lookup): Promise<string | undefined> {
  if (!isSafeId(id)) return undefined
  const listed = async () => (await listV2Copies(store, { id })).map(({ filePath }) => filePath)
  if (source?.version === 2) return (await listed()).find((path) => path === source.filePath)
  const expected = folderForms(cwd).map((form) => join(v2FolderIn(store), v2SubfolderOf(form), `${id}.jsonl`))
  const v2 = source?.family === 'legacy' ? undefined : ((await findFile(expected))?.path ?? (await listed())[0])
  return v2 ?? (source?.family === 'v2' ? undefined : (await findFile([legacyPathOf(store, id)]))?.path)
}

export async function probeCopy(store: string, id: string): Promise<TranscriptPresence> {
  if (!isSafeId(id)) return 'unknown'
  const legacy = await stat(legacyPathOf(store, id)).then(
    () => 'present',
    (err) => (isMissing(err) ? 'absent' : 'unavailable'),
  )
  const both = [legacy, await probeV2Presence(store, id)]
  return both.includes('present') ? 'present' : both.includes('unavailable') ? 'unknown' : 'absent'
}

/**
 * Fails when this version of the program cannot read the conversation: it would silently begin a new one under the old
 * id.
 */
export async function assertResumable(
  store: string,
  id: string,
  lookup: Lookup,
  versionClass: VersionClass,
): Promise<void> {
  if (!isSafeId(id)) return
  const path = await locateCopy(store, id, lookup)
  if (!path) {
    throw new LaunchRuntimeUnsupportedError(
      'The selected Auggie history copy is unavailable. Restore it or choose another saved copy; the original conversation has been preserved.',
    )
  }
  const isLegacy = path.endsWith('.json')
  if (versionClass === (isLegacy ? 'legacy' : '1.2.1')) return
  throw new LaunchRuntimeUnsupportedError(
    isLegacy
      ? 'This conversation uses Auggie legacy history and cannot be continued with Auggie 1.2.1. Select an available Auggie 0.37.0 executable to continue it. The original conversation has been preserved.'
      : 'This conversation uses Auggie 1.2.1 history. Select an available Auggie 1.2.1 executable to continue it. The original conversation has been preserved.',
  )
}
