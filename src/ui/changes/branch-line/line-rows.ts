import type { MergeBaseAnswer } from '#common/git/merge-targets.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { scopeToSpan, type DiffRows, type DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { BranchLineData } from './branch-line-data.ts'

export type LineRow =
  | { kind: 'all-changes' | 'commits-heading' | 'base' }
  /** `index`: among the rows that a run can cover, from the newest. */
  | { kind: 'working'; index: number }
  | { kind: 'commit'; index: number; hash: string }

export type RowMark = 'check' | 'run-start' | 'run-middle' | 'run-end' | 'none'

/** From the top to the bottom. */
export function lineRows({ workingShown, commits, capped }: DiffRows): LineRow[] {
  const first = workingShown ? 1 : 0
  if (first + commits.length === 0) return []
  return [
    // Without commits, the uncommitted changes are all that there are.
    ...(commits.length > 0 ? [{ kind: 'all-changes' as const }] : []),
    ...(workingShown ? [{ kind: 'working' as const, index: 0 }] : []),
    ...(commits.length > 0 ? [{ kind: 'commits-heading' as const }] : []),
    ...commits.map((hash, index) => ({ kind: 'commit' as const, index: first + index, hash })),
    // Below the last commit that was read there are more, and the branch began further down.
    ...(capped ? [] : [{ kind: 'base' as const }]),
  ]
}

type RowState = 'selected' | 'pass-through' | 'none'

export function rowStates(rows: readonly LineRow[], scope: DiffScope, line: DiffRows): RowState[] {
  const span = scopeToSpan(scope, line)
  const isEveryCommit = scope.kind === 'commits' && scope.pick === null
  return rows.map((row): RowState => {
    switch (row.kind) {
      case 'base':
        return 'none'
      case 'all-changes':
        return scope.kind === 'all' || (isEveryCommit && !line.workingShown) ? 'selected' : 'none'
      case 'commits-heading':
        if (scope.kind === 'all' || isEveryCommit) return 'selected'
        return line.workingShown && span?.lo === 0 && span.hi > 0 ? 'pass-through' : 'none'
      default:
        return span && row.index >= span.lo && row.index <= span.hi ? 'selected' : 'none'
    }
  })
}

/** One row that says it all has a check mark; several are joined into a run. */
export function rowMarks(rows: readonly LineRow[], states: readonly RowState[]): RowMark[] {
  const whole = rows.findIndex(
    ({ kind }, index) => (kind === 'all-changes' || kind === 'commits-heading') && states[index] === 'selected',
  )
  if (whole >= 0) return rows.map((_, index) => (index === whole ? 'check' : 'none'))
  const first = states.findIndex((state) => state !== 'none')
  const last = states.findLastIndex((state) => state !== 'none')
  return rows.map((_, index) => {
    if (first < 0 || index < first || index > last) return 'none'
    if (first === last) return 'check'
    return index === first ? 'run-start' : index === last ? 'run-end' : 'run-middle'
  })
}

export interface LineHeading {
  text: string
  count?: number
}

/** The branch may be its own base, or have no commit yet: nothing is missing then. */
const isBaseMissing = (base: MergeBaseAnswer) => base.sha === null && base.reason === 'none'

/** Nothing while it isn't known. `landed`: the target has the same work in other commits. */
export function lineHeading(
  t: Translator,
  { base, commits, commitsPending, capped }: Pick<BranchLineData, 'base' | 'commits' | 'commitsPending' | 'capped'>,
  landed: boolean,
): LineHeading | undefined {
  if (!base || (base.sha !== null && commitsPending)) return undefined
  if (isBaseMissing(base)) return { text: t('changesOverlay.noBaseBranch') }
  if (base.sha === null || commits.length === 0) return { text: t('changesOverlay.noCommits') }
  const count = commits.length
  const values = { count, branch: base.targetBranch }
  if (landed) return { text: t('changesOverlay.commitsLandedOn', values), count }
  return { text: t(capped ? 'changesOverlay.commitsAheadOfCapped' : 'changesOverlay.commitsAheadOf', values), count }
}
