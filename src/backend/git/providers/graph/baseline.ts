/*
 * Reads the ref tips and the shallow boundary of a repository, and compares two such snapshots to
 * tell whether history that was already walked may have changed shape. The boundary is compared
 * first and replace refs second, since both can give a commit other parents while its sha stays
 * the same. Whatever could not be read counts as a change.
 */
import { resolve } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { replacePrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'

/** What the history of fixed commits still depends on. */
export interface GraphBaseline {
  /** Empty where the repository is not shallow; absent where that is not known. */
  shallowBoundary: string | undefined
  refTips: ReadonlyMap<string, string> | undefined
}

export type BaselineChange = 'shallow-changed' | 'replace-refs-changed'

export function compareGraphBaselines(earlier: GraphBaseline, now: GraphBaseline): BaselineChange | undefined {
  // Two unknown boundaries would compare as equal, hence the separate test for undefined.
  if (now.shallowBoundary === undefined || earlier.shallowBoundary !== now.shallowBoundary) return 'shallow-changed'
  const [before, after] = [earlier.refTips, now.refTips]
  if (!before || !after) return 'replace-refs-changed'
  const isChanged = (ref: string) => ref.startsWith(replacePrefix) && before.get(ref) !== after.get(ref)
  // The keys of `before` reveal replace refs that moved or were deleted, those of `after` the ones
  // newly added.
  return before.keys().some(isChanged) || after.keys().some(isChanged) ? 'replace-refs-changed' : undefined
}

export async function getCurrentRefTips(
  { provider }: SubProviderContext,
  repoPath: string,
  signal?: AbortSignal,
): Promise<Map<string, string>> {
  const refs = await provider.refs.getRefs(repoPath, signal, { force: true })
  return new Map(refs.map(({ name, objectname, peeledObjectname }) => [name, peeledObjectname || objectname]))
}

export async function getShallowBoundary(
  { git }: SubProviderContext,
  repoPath: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  try {
    const options = { cwd: repoPath, configs: logReadConfigs, cancellation: signal }
    const file = (await git.run(options, 'rev-parse', '--git-path', 'shallow')).stdout.trim()
    if (!file) return undefined
    // Git may answer with a path relative to `cwd`, so it is resolved against the repository.
    const text = await unlessMissing(readOutsideText(resolve(repoPath, file)))
    throwIfCancelled(signal)
    // A missing file gives an empty string, which is a known answer, unlike undefined. Sorting
    // keeps a different line order from looking like a new boundary.
    return (text?.match(/\S+/g) ?? []).toSorted().join('\n')
  } catch (err) {
    throwIfCancelled(signal)
    if (isPassThroughError(err)) throw err
    Logger.warn(`Unable to read shallow boundary for '${repoPath}': ${errorMessage(err)}`)
    return undefined
  }
}
