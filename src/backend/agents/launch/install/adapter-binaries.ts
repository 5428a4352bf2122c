/*
 * Finds the copies of an agent's program that a user could choose between, and judges a path typed
 * by hand. Both wait until the program lookup is ready and resolve paths through it, so that their
 * answers agree with what the lookup would find.
 */
import { realpathSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { AdapterBinaries, BinaryPathVerdict } from '#common/agents/installs.ts'
import { isProgram } from '#platform/find-program.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import type { ProgramVersions } from '../discovery/program-versions.ts'

export async function listAdapterBinaries(
  adapter: AgentAdapter,
  selectedPath: string | null,
  { programs, versions }: { programs: AgentPrograms; versions: ProgramVersions },
): Promise<AdapterBinaries> {
  await programs.ready()
  const name = adapter.pathBinaryName ?? adapter.command
  // An absolute name is looked up as it stands; a bare one is tried in each searched folder, in
  // search order.
  const places = isAbsolute(name) ? [name] : programs.searchedFolders().map((folder) => join(folder, name))
  const paths = places.flatMap((place) => programs.find(place) ?? []).filter(isProgram)
  // One file is often reached through several links.
  const distinct = [...Map.groupBy(paths, (path) => realpathSync(path)).values()].map(([first]) => first!)
  // An agent of the user's own may do anything when it is started.
  const versionOf = async (path: string | null) =>
    path === null || adapter.checkInstalled ? null : versions.probeProgramVersion(path)
  const found = await Promise.all(distinct.map(async (path) => ({ path, version: await versionOf(path) })))
  // `resolvedVersion` belongs to the program the lookup settles on, whether or not `selectedPath`
  // names it.
  return {
    candidates: [...found, ...(adapter.applicationCopies?.() ?? [])],
    selectedPath,
    resolvedVersion: await versionOf(programs.stamp(adapter).path),
  }
}

/** Whether a path that the user typed leads to a program. It is looked at, never run. */
export async function validateBinaryPath(typed: string, programs: AgentPrograms): Promise<BinaryPathVerdict> {
  await programs.ready()
  // Only a tilde that stands alone or precedes a slash means the home folder: `~/bin/x` is
  // expanded, `~bob/x` is not. The replacement is a function so that a `$` in the home path is
  // taken literally.
  const path = typed.trim().replace(/^~(?=$|[\\/])/, () => homedir())
  const file = programs.find(path)
  if (file)
    return isProgram(file) || /\.[cm]?js$/i.test(file) ? { valid: true } : { valid: false, reason: 'not-executable' }
  // A relative path that was not found is reported as `not-found` without a look at the disk.
  const exists = isAbsolute(path) && (await stat(path).catch(() => undefined))
  return { valid: false, reason: exists ? 'not-a-file' : 'not-found' }
}
