import type { RepoRecord } from '#common/repositories/catalog.ts'
import { settings } from '#contract/settings/values.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'

/** What new branches of a repository begin with: its own prefix, or the person's. */
export const effectiveBranchPrefix = (
  setting: unknown,
  repo: Partial<Pick<RepoRecord, 'branchPrefix'>> | undefined,
): string => repo?.branchPrefix ?? (typeof setting === 'string' ? setting : '')

export const useBranchPrefix = (repo?: Partial<Pick<RepoRecord, 'branchPrefix'>>): string =>
  effectiveBranchPrefix(useAppSetting(settings['tasks.branch-prefix'].key).value, repo)

/** The innermost place that holds the path. */
export function findCoveringPlace<Place extends { path: string }>(
  path: string,
  places: readonly Place[],
): Place | undefined {
  const target = comparable(path)
  let found: Place | undefined
  for (const place of places) {
    const folder = comparable(place.path)
    const holds = target === folder || target.startsWith(folder.endsWith('/') ? folder : `${folder}/`)
    if (holds && place.path.length > (found?.path.length ?? -1)) found = place
  }
  return found
}

/** Windows takes either separator and any letter case, and its paths begin with a drive or a share. */
function comparable(path: string): string {
  const isWindows = /^(?:[a-z]:|\\\\)/i.test(path)
  const text = isWindows ? path.replaceAll('\\', '/').toLowerCase() : path
  return text.length > 1 ? text.replace(/\/+$/, '') : text
}
