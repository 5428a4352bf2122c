/** The stretch of a worktree's timeline that a diff covers. The timeline is the working tree, then commits, newest first. */
export type DiffScope =
  | { kind: 'all' }
  | { kind: 'working' }
  | { kind: 'working-run'; oldest: string }
  /** No pick: every commit. */
  | { kind: 'commits'; pick: { oldest: string; newest: string } | null }

/**
 * What the timeline shows at the moment. Functions that take row numbers count them over these
 * rows, so a span is valid only together with the rows it was made from.
 */
export interface DiffRows {
  commits: readonly string[]
  workingShown: boolean
  /** The branch has more commits than are listed. */
  capped: boolean
  /** The working tree has changes. */
  working: boolean
  /** The rows are loaded. */
  settled: boolean
}

/** A run of a diff's rows, with both of its ends. */
export interface DiffRowSpan {
  /**
   * Both ends are included, and `lo` is the newer one, as the rows run from new to old.
   */
  lo: number
  hi: number
}

export type ScopeAction =
  | { kind: 'whole-line' }
  | { kind: 'every-commit' }
  | { kind: 'shift' | 'toggle' | 'click'; item: string }

/** No commit has this key. */
export const workingRowKey = 'working'

/**
 * The working tree takes row 0 when it is shown and pushes the commits down by one; otherwise the
 * first commit is row 0.
 */
const rowKeys = ({ workingShown, commits }: DiffRows) => (workingShown ? [workingRowKey, ...commits] : commits)
const defaultScope = ({ commits }: DiffRows): DiffScope => ({ kind: commits.length > 0 ? 'all' : 'working' })

/**
 * Gives equal scopes equal text, so that they can be compared without regard to object identity. A
 * null pick leaves its two places empty and so differs from a pick with commits.
 */
function describe(scope: DiffScope): string {
  if (scope.kind === 'commits') return [scope.kind, scope.pick?.oldest, scope.pick?.newest].join()
  return scope.kind === 'working-run' ? [scope.kind, scope.oldest].join() : scope.kind
}

export const isSameScope = (one: DiffScope, other: DiffScope): boolean => describe(one) === describe(other)

/**
 * Finds the rows that a scope covers, or undefined when the rows can't show it, as when one of its
 * commits is gone.
 */
export function scopeToSpan(scope: DiffScope, rows: DiffRows): DiffRowSpan | undefined {
  const keys = rowKeys(rows)
  const [first, last] = [rows.workingShown ? 1 : 0, keys.length - 1]
  const span = (lo: number, hi: number) => (lo <= hi ? { lo, hi } : undefined)
  switch (scope.kind) {
    case 'all':
      return span(0, last)
    case 'working':
      return rows.workingShown ? span(0, 0) : undefined
    case 'working-run':
      // Row 0 is the working tree here, so a commit that is found has an index above 0, and a lost
      // one has -1.
      return rows.workingShown && keys.indexOf(scope.oldest) > 0 ? span(0, keys.indexOf(scope.oldest)) : undefined
    case 'commits': {
      if (!scope.pick) return span(first, last)
      const lo = keys.indexOf(scope.pick.newest)
      // A lost `newest` gives -1 and fails this test. A lost `oldest` gives -1 as the upper end,
      // which `span` turns down because it is below `lo`.
      return lo >= first ? span(lo, keys.indexOf(scope.pick.oldest)) : undefined
    }
  }
}

/**
 * The reverse of `scopeToSpan`, which prefers the most general scope: a span over all rows becomes
 * `all` and not a run that names its last commit, so it still covers everything when commits are
 * added.
 */
export function spanToScope({ lo, hi }: DiffRowSpan, rows: DiffRows): DiffScope {
  const keys = rowKeys(rows)
  const [newest, oldest] = [keys[lo], keys[hi]]
  // In a capped list the last row isn't the branch's last commit, so reaching it must not count as
  // everything. Rows 0 to 3 of 4 then become a `working-run` down to the commit in row 3.
  const reachesEnd = hi === keys.length - 1 && !rows.capped
  if (rows.workingShown && lo === 0) {
    if (hi === 0) return { kind: 'working' }
    if (reachesEnd) return { kind: 'all' }
    if (oldest !== undefined) return { kind: 'working-run', oldest }
  }
  if (reachesEnd && lo === (rows.workingShown ? 1 : 0)) {
    // Without a working row, every commit is all there is to show, so both meanings fall together
    // in `all`.
    return rows.workingShown ? { kind: 'commits', pick: null } : { kind: 'all' }
  }
  if (newest === undefined || oldest === undefined) return defaultScope(rows)
  return { kind: 'commits', pick: { oldest, newest } }
}

/** A click outside the span makes it grow, and one on an end takes that row off. `anchorRow` is -1 without an anchor. */
export function toggleSpanEdge(
  { lo, hi }: DiffRowSpan,
  clicked: number,
  anchorRow: number,
  keys: readonly string[],
): { span: DiffRowSpan; anchor: string | null } | undefined {
  const result = (span: DiffRowSpan, row: number) => ({ span, anchor: keys[row] ?? null })
  if (clicked < lo || clicked > hi) return result({ lo: Math.min(lo, clicked), hi: Math.max(hi, clicked) }, anchorRow)
  if (lo === hi) return undefined
  // An anchor on the row that is taken off moves to the new end, so that it stays inside the span.
  if (clicked === lo) return result({ lo: lo + 1, hi }, anchorRow === clicked ? lo + 1 : anchorRow)
  if (clicked === hi) return result({ lo, hi: hi - 1 }, anchorRow === clicked ? hi - 1 : anchorRow)
  // Taking out a row between the ends would leave two runs, which a span can't express.
  return undefined
}

/** Nothing when the scope stays as it is. */
export function applyScopeSelection(
  current: DiffScope,
  anchor: string | null,
  action: ScopeAction,
  rows: DiffRows,
): { scope: DiffScope; anchor: string | null } | undefined {
  // When the scope stays the same, a new anchor is dropped as well.
  const result = (scope: DiffScope, key: string | null) =>
    isSameScope(scope, current) ? undefined : { scope, anchor: key }
  if (action.kind === 'whole-line') return result({ kind: 'all' }, null)
  if (action.kind === 'every-commit') return result({ kind: 'commits', pick: null }, null)

  const keys = rowKeys(rows)
  const clicked = keys.indexOf(action.item)
  if (clicked < 0) return undefined
  const anchorRow = anchor === null ? -1 : keys.indexOf(anchor)
  // Shift without an anchor among the rows goes on below and acts as a plain click.
  if (action.kind === 'shift' && anchorRow >= 0) {
    return result(spanToScope({ lo: Math.min(anchorRow, clicked), hi: Math.max(anchorRow, clicked) }, rows), anchor)
  }
  const span = action.kind === 'toggle' && scopeToSpan(current, rows)
  // Also reached by a toggle whose current scope has no span in these rows; the clicked row then
  // becomes the whole scope and the anchor.
  if (!span) return result(spanToScope({ lo: clicked, hi: clicked }, rows), action.item)
  const toggled = toggleSpanEdge(span, clicked, anchorRow, keys)
  return toggled && result(spanToScope(toggled.span, rows), toggled.anchor)
}

/** What becomes of a scope under new rows; nothing when it still holds. */
export function reconcileDiffScope(scope: DiffScope, rows: DiffRows, requireWorking = false): DiffScope | undefined {
  // Rows that are still loading may lack commits that exist, and correcting against them would
  // throw away a good scope.
  if (!rows.settled) return undefined
  // With `requireWorking`, the working tree counts only while it has changes; otherwise it counts
  // even when clean.
  const next = correct(scope, rows, rows.working || !requireWorking) ?? defaultScope(rows)
  return isSameScope(next, scope) ? undefined : next
}

/**
 * Answers the scope itself while it holds, a narrower one where its commits can be kept, or
 * undefined to ask for the default.
 */
function correct(scope: DiffScope, rows: DiffRows, workingCounts: boolean): DiffScope | undefined {
  const commitRows = { ...rows, workingShown: false }
  if (scope.kind === 'working') return workingCounts ? scope : undefined
  // Tested against the commits alone, so `all` holds only while at least one commit is listed.
  if (scope.kind !== 'working-run') return scopeToSpan(scope, commitRows) && scope
  const hi = rows.commits.indexOf(scope.oldest)
  if (hi < 0) return undefined
  // A clean working tree falls off the run and its commits remain. The span is counted without the
  // working row: a run down to `b` in `c`, `b`, `a` is rows 0 to 1 and becomes the pick from `c`
  // to `b`.
  return workingCounts ? scope : spanToScope({ lo: 0, hi }, commitRows)
}
