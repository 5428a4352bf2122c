import { isCancellation } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ConflictContext, ConflictGitPort, FileResolution, SideRevisions } from '../conflicts/conflict.ts'
import { plainDiff } from '../conflicts/side-versions.ts'
import { readFileAtRef } from '../model/git-reads.ts'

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
  /** There were more. */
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
  const incoming = context.touchedFiles ?? (await findIncomingFiles(git, refs, signal))
  const paths = [...resolutions.map(({ filePath }) => filePath), ...(incoming ?? []), ...context.fileNeighbors]
  const candidates = [...new Set(paths)].filter((path) => !excludePaths.has(path))
  const inScope = candidates.slice(0, maxScopeFiles)
  const decided = new Map(resolutions.map((resolution) => [resolution.filePath, resolution]))

  const orNothing = (read: Promise<string>) =>
    read.catch((err: unknown) => {
      if (isCancellation(err) || signal?.aborted) throw err
      return undefined
    })
  const readPath = async (path: string) => {
    const [ours, theirs] = await Promise.all(
      [refs.ours, refs.theirs].map((ref) => orNothing(readFileAtRef(git, ref, path, { fullContent: true, signal }))),
    )
    const resolution = decided.get(path)
    if (resolution && carriesText(resolution)) return { path, ours, theirs, result: resolution.content }
    if (resolution?.strategy === 'deleted') return { path, ours, theirs }
    const { strategy } = resolution ?? {}
    const sideTaken = strategy === 'take-ours' ? ours : strategy === 'take-theirs' ? theirs : undefined
    return { path, ours, theirs, result: sideTaken ?? (await orNothing(git.readFile(path, signal))) }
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
    const { path, ...texts } = outcome.value
    if (texts.ours !== undefined || texts.theirs !== undefined) scope.readable++
    for (const version of ['ours', 'theirs', 'result'] as const) {
      const text = texts[version]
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
  const args = [...plainDiff, '--name-only', '--no-renames', '-z', base ?? ours, theirs, '--']
  const output = await git.exec(args, { signal }).catch((err: unknown) => {
    if (isCancellation(err) || signal?.aborted) throw err
    return undefined
  })
  return output?.split('\0').filter(Boolean)
}
