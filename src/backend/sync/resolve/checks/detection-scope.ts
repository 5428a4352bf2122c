/*
 * Gathers the texts that the checks compare: a path's version on both sides and the one that the
 * merge leaves. Paths come from the resolutions, the incoming changes and the neighbors, lose
 * duplicates and exclusions, and are cut to a limit. Side texts are read in one call, then the
 * merged text is picked from the resolution, a side or the working file. A text that can't be had
 * is left out of its map, so the maps may differ in their keys.
 */
import { unlessCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ConflictContext, ConflictGitPort, FileResolution, Side, SideRevisions } from '../conflicts/conflict.ts'
import { plainDiff } from '../conflicts/side-versions.ts'
import { readTexts } from '../model/read-texts.ts'

const defaultMaxFiles = 400
const readsAtOnce = 8

/** The files that a merge can have broken, before and after. */
export interface DetectionScope {
  ours: Map<string, string>
  theirs: Map<string, string>
  result: Map<string, string>
  inScope: number
  /** How many a side had. */
  readable: number
  /** There were more files than are listed. */
  truncated: boolean
  incomingDiscovered: boolean
}

export interface ScopeOptions {
  git: ConflictGitPort
  signal: AbortSignal | undefined
  excludePaths: ReadonlySet<string>
  maxScopeFiles?: number
}

/** Whether `content` is what will stand in the file; else a side is checked out, or git's own result stays. */
export const carriesText = ({ strategy, chunks }: FileResolution): boolean =>
  strategy !== 'deleted' &&
  strategy !== 'mechanical' &&
  strategy !== 'skipped' &&
  !(chunks.length === 0 && (strategy === 'take-ours' || strategy === 'take-theirs'))

export async function buildDetectionScope(
  resolutions: readonly FileResolution[],
  context: ConflictContext,
  { git, signal, excludePaths, maxScopeFiles = defaultMaxFiles }: ScopeOptions,
): Promise<DetectionScope | undefined> {
  const refs = context.detectionRefs ?? context.refs
  if (!refs) return undefined
  // The diff runs only when the context has no list. An empty list still counts as discovered;
  // undefined doesn't.
  const incoming = context.touchedFiles ?? (await findIncomingFiles(git, refs, signal))
  // Resolved files come first, so the cut below drops neighbors before them: with 450 candidates
  // and the default limit, 400 stay and truncated is true.
  const paths = [...resolutions.map(({ filePath }) => filePath), ...(incoming ?? []), ...context.fileNeighbors]
  const candidates = [...new Set(paths)].filter((path) => !excludePaths.has(path))
  const inScope = candidates.slice(0, maxScopeFiles)
  const decided = new Map(resolutions.map((resolution) => [resolution.filePath, resolution]))

  const nameOf = (side: Side, path: string) => `${refs[side]}:${path}`
  const names = inScope.flatMap((path) => [nameOf('ours', path), nameOf('theirs', path)])
  const texts = await readTexts(git, names, signal)
  const readWorkingFile = (path: string) => git.readFile(path, signal).catch(unlessCancelled(signal))
  const readPath = async (path: string) => {
    const [ours, theirs] = [texts.get(nameOf('ours', path)), texts.get(nameOf('theirs', path))]
    const resolution = decided.get(path)
    if (resolution && carriesText(resolution)) return { path, ours, theirs, result: resolution.content }
    // The working file isn't read, so a copy still on disk can't pass for the merged text.
    if (resolution?.strategy === 'deleted') return { path, ours, theirs }
    const { strategy } = resolution ?? {}
    const sideTaken = strategy === 'take-ours' ? ours : strategy === 'take-theirs' ? theirs : undefined
    // If the side taken lacks the path, the working file is used.
    return { path, ours, theirs, result: sideTaken ?? (await readWorkingFile(path)) }
  }
  const scope: DetectionScope = {
    ours: new Map(),
    theirs: new Map(),
    result: new Map(),
    inScope: inScope.length,
    readable: 0,
    truncated: candidates.length > inScope.length,
    incomingDiscovered: incoming !== undefined,
  }
  for (const outcome of await mapSettledWithConcurrency(inScope, readsAtOnce, readPath)) {
    if (outcome.status === 'rejected') throw outcome.reason
    const { path, ...versions } = outcome.value
    if (versions.ours !== undefined || versions.theirs !== undefined) scope.readable++
    for (const version of ['ours', 'theirs', 'result'] as const) {
      const text = versions[version]
      if (text !== undefined) scope[version].set(path, text)
    }
  }
  return scope
}

/** What the incoming side changed since it left the other. */
async function findIncomingFiles(
  git: ConflictGitPort,
  { ours, theirs, base }: SideRevisions,
  signal: AbortSignal | undefined,
): Promise<string[] | undefined> {
  // Without a base the two sides are compared directly. With --no-renames a moved file is listed
  // under its old and its new path, and -z keeps unusual names unquoted.
  const args = [...plainDiff, '--name-only', '--no-renames', '-z', base ?? ours, theirs, '--']
  const output = await git.exec(args, { signal }).catch(unlessCancelled(signal))
  // The output ends in a NUL, whose empty last piece is dropped.
  return output?.split('\0').filter(Boolean)
}
