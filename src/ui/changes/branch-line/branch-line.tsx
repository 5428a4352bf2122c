/*
 * Shows a branch as a list of rows, from all changes through the working tree and the commits to
 * the base, and turns picks on them into a diff scope. The scope and the run anchor belong to the
 * parent; the list itself remembers just which row has the focus. Data flows from useBranchLine
 * through toDiffRows and lineRows to states and marks, which are matched to the rows by index.
 * Mouse and keyboard both end in pick, which reports the new scope through onScope.
 */
import { Check } from 'lucide-react'
import { useRef, useState, type KeyboardEvent, type MouseEvent, type ReactElement, type ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import {
  applyScopeSelection,
  workingRowKey,
  type DiffScope,
  type ScopeAction,
} from '#ui/foundation/helpers/diff-scope.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIssueAutolinks } from '../data/autolinks.ts'
import { useSyncDetect } from '#ui/work/git/sync-reads.ts'
import { countWorkingFiles, toDiffRows, useBranchLine } from './branch-line-data.ts'
import styles from './branch-line.module.css'
import { CommitRow } from './commit-row.tsx'
import { lineHeading, lineRows, rowMarks, rowStates, type LineRow } from './line-rows.ts'
import { RunMark } from './run-mark.tsx'
import { useScopeFollowing } from './use-scope-following.ts'

export interface BranchLineProps {
  worktreePath: string
  scope: DiffScope
  /** The commit where a selected run began. */
  runAnchor: string | null
  /** The scope was asked for, and doesn't follow the branch. */
  pinned: boolean
  /**
   * The second argument is the anchor to hand back as runAnchor. It is null when no commit has to
   * be remembered.
   */
  onScope: (scope: DiffScope, runAnchor: string | null) => void
}

/**
 * A commit is known by its hash, any other row by its kind. The same key serves React, the
 * data-line-row attribute and the focus state, so these must stay in step.
 */
const keyOfRow = (row: LineRow) => (row.kind === 'commit' ? row.hash : row.kind)
/**
 * The widths double as React keys, so they must differ from one another.
 */
const skeletonWidths = ['70%', '45%', '60%', '35%']

/** What a branch holds on top of its base. Whoever picks rows of it sees their changes. */
export function BranchLine({ worktreePath, scope, runAnchor, pinned, onScope }: BranchLineProps) {
  const t = useTranslation()
  const list = useRef<HTMLUListElement>(null)
  // May name a row that has since gone, such as a commit after a rebase. It is therefore checked
  // against the present rows before use.
  const [focusedKey, setFocusedKey] = useState<string | null>(null)
  const line = useBranchLine(worktreePath)
  const { data: detection } = useSyncDetect(worktreePath)
  const { commits, unpushed, status, error, retry } = line
  // The scope matters here as well: the working row stays in the list while it is selected, even
  // once the tree has no changes left.
  const rows = toDiffRows(line, scope)
  // A pinned scope turns the following off. A scope that comes from following has no anchor, as
  // nobody picked a row.
  const choose = useScopeFollowing({ scope, line: rows, enabled: !pinned, onScope: (next) => onScope(next, null) })
  // Keeps the order of the commits, because the links that come back are read by the same
  // position.
  const texts = commits.map(({ message }) => message)
  const { data: autolinks } = useIssueAutolinks({ kind: 'message', texts })

  // The base row says where the branch began, so it is dropped while no base commit is known. This
  // has to happen before states and marks are computed, since both are read by index into this
  // list.
  const shown = lineRows(rows).filter(({ kind }) => kind !== 'base' || line.base?.sha)
  const states = rowStates(shown, scope, rows)
  const marks = rowMarks(shown, states)
  const heading = lineHeading(t, line, Boolean(detection?.landed))
  // The base row is no button, so focus and arrow keys pass it by.
  const selectable = shown.filter(({ kind }) => kind !== 'base')
  // Picks the one row that Tab reaches: the focused row if it still exists, else the first
  // selected one, else the first row. findIndex gives -1 when nothing is selected, which Math.max
  // turns into 0. The index comes from the states of all shown rows, so this relies on the base
  // row standing after the selectable ones.
  const activeKey =
    selectable.map(keyOfRow).find((key) => key === focusedKey) ??
    keyOfRow(
      selectable[
        Math.max(
          0,
          states.findIndex((state) => state === 'selected'),
        )
      ] ?? { kind: 'all-changes' },
    )

  function pick(row: LineRow, { shiftKey, ctrlKey, metaKey }: Pick<MouseEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>) {
    // Shift wins when it is held together with Ctrl or Meta.
    const action = actionOf(row, shiftKey ? 'shift' : ctrlKey || metaKey ? 'toggle' : 'click')
    // A remembered anchor goes before one derived from the scope. With neither an action nor a
    // result, next is undefined: choose then gets the present scope, and the parent is not called.
    const next = action && applyScopeSelection(scope, runAnchor ?? impliedAnchor(scope), action, rows)
    choose(next?.scope ?? scope)
    // Only commits are remembered: the working tree says by itself that a run began there.
    if (next) onScope(next.scope, next.anchor === workingRowKey ? null : next.anchor)
  }

  // Moves the DOM focus straight away instead of waiting for a render. That works because the
  // target button already exists, and a tabIndex of -1 still lets script focus it.
  function focusRow(row: LineRow) {
    const key = keyOfRow(row)
    setFocusedKey(key)
    list.current?.querySelector<HTMLElement>(`[data-line-row="${key}"]`)?.focus()
  }

  function onKeyDown(event: KeyboardEvent<HTMLUListElement>) {
    const { key, target, defaultPrevented, shiftKey } = event
    // Reads the element that was hit, not the list, so keys pressed in some other control within a
    // row are left alone.
    const rowKey = target instanceof HTMLElement ? target.dataset.lineRow : undefined
    if (defaultPrevented || rowKey === undefined) return
    const at = selectable.findIndex((row) => keyOfRow(row) === rowKey)
    const current = selectable[at]
    if (!current) return
    if (key === 'Enter' || key === ' ') {
      // Without this, the browser would also fire the button's own click for Enter or Space, and
      // the row would be picked twice.
      event.preventDefault()
      return pick(current, event)
    }
    // Arrow keys stop at the ends: on the last of 5 rows, ArrowDown gives min(5, 4) = 4 and stays
    // there.
    const targets: Partial<Record<string, number>> = {
      ArrowDown: Math.min(at + 1, selectable.length - 1),
      ArrowUp: Math.max(at - 1, 0),
      Home: 0,
      End: selectable.length - 1,
    }
    // Any other key falls to index -1, which holds no row. The return then comes before
    // preventDefault, so Tab and the like keep their usual effect.
    const next = selectable[targets[key] ?? -1]
    if (!next) return
    event.preventDefault()
    focusRow(next)
    // Shift with a movement key extends the run to the row reached. The headings get the focus but
    // are not picked, because their actions ignore Shift and would replace the run with a whole
    // group.
    if (shiftKey && (next.kind === 'working' || next.kind === 'commit')) {
      pick(next, { shiftKey, ctrlKey: false, metaKey: false })
    }
  }

  if (error) {
    return (
      <div role="alert" className={styles.failed}>
        <span>{t('changesOverlay.loadFailed')}</span>
        <span className={styles.meta}>{error.message}</span>
        <Button size="xs" variant="outline" onClick={retry}>
          {t('changesOverlay.retry')}
        </Button>
      </div>
    )
  }
  // Without its commits, a branch would look as if it had none.
  const isLoading = line.commitsPending || (shown.length === 0 && !line.settled)
  return (
    <section className={styles.line} aria-busy={isLoading}>
      {heading && <h3 className={styles.heading}>{heading.text}</h3>}
      {isLoading && <SkeletonRows />}
      {shown.length === 0 && !isLoading && <p className={styles.empty}>{t('changesOverlay.lineEmpty')}</p>}
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- moves the focus among the rows */}
      <ul ref={list} aria-label={t('changesOverlay.lineListLabel')} className={styles.rows} onKeyDown={onKeyDown}>
        {(isLoading ? [] : shown).map((row, index) => {
          const key = keyOfRow(row)
          const mark = marks[index]!
          // Builds the button for a row around its content. CommitRow receives it as renderRow, so
          // commit rows select, focus and report their state just like the others.
          const control = (content: ReactNode): ReactElement => (
            <button
              type="button"
              data-line-row={key}
              data-selected={states[index] === 'selected' || undefined}
              aria-pressed={states[index] === 'selected'}
              tabIndex={key === activeKey ? 0 : -1}
              className={styles.control}
              onFocus={() => setFocusedKey(key)}
              onClick={(event) => pick(row, event)}
            >
              {content}
              {mark === 'check' && <Check aria-hidden className={iconClass('sm', styles.check)} />}
            </button>
          )
          if (row.kind === 'commit') {
            // The row's index counts the working tree when it is shown. The newest commit then has
            // index 1 and place 0; without a working row, its index is already 0.
            const place = row.index - (rows.workingShown ? 1 : 0)
            return (
              <CommitRow
                key={key}
                commit={commits[place]!}
                unpushed={unpushed.has(row.hash)}
                links={autolinks?.links[place]}
                mark={mark}
                renderRow={control}
              />
            )
          }
          return (
            <li key={key} className={styles.row} data-kind={row.kind}>
              <RunMark mark={mark} />
              {row.kind === 'base' ? (
                <div className={styles.control}>
                  <span aria-hidden className={styles.dot} />
                  <span className={styles.meta}>{t('changesOverlay.branchedHere')}</span>
                </div>
              ) : (
                control(
                  <>
                    {row.kind === 'working' && <span aria-hidden className={styles.dot} />}
                    <span className={styles.text}>{t(rowTexts[row.kind])}</span>
                    {row.kind === 'working' && status && <WorkingSummary status={status} />}
                  </>,
                )
              )}
            </li>
          )
        })}
      </ul>
    </section>
  )
}

/** Where a run would begin that the person goes on with. */
function impliedAnchor(scope: DiffScope): string | null {
  // A scope that includes the working tree starts there. Otherwise one picked commit is its own
  // start, while a longer pick, every commit or all changes give null, as they don't tell where
  // the run began.
  if (scope.kind === 'working' || scope.kind === 'working-run') return workingRowKey
  const pick = scope.kind === 'commits' ? scope.pick : null
  return pick && pick.oldest === pick.newest ? pick.newest : null
}

/**
 * The base has no entry because its row renders a text of its own, and commits are drawn by
 * CommitRow.
 */
const rowTexts = {
  'all-changes': 'changesOverlay.modeAllChanges',
  working: 'git.workingChanges',
  'commits-heading': 'changesOverlay.lineCommitsHeading',
} as const

/**
 * The two headings stand for a fixed group, so modifier keys make no difference to them. Only the
 * working tree and commits pass the kind of click on.
 */
function actionOf(row: LineRow, kind: 'shift' | 'toggle' | 'click'): ScopeAction | undefined {
  switch (row.kind) {
    case 'base':
      return undefined
    case 'all-changes':
      return { kind: 'whole-line' }
    case 'commits-heading':
      return { kind: 'every-commit' }
    case 'working':
      return { kind, item: workingRowKey }
    case 'commit':
      return { kind, item: row.hash }
  }
}

function WorkingSummary({ status }: { status: NonNullable<ReturnType<typeof useBranchLine>['status']> }) {
  const t = useTranslation()
  const files = t('changesOverlay.filesCount', { count: countWorkingFiles(status) })
  // With nothing staged the summary is the file count alone; otherwise both counts go into one
  // message, so that translations can order them.
  const staged = status.staged.length
  return (
    <span className={styles.meta}>
      {staged === 0
        ? files
        : t('changesOverlay.lineWorkingSummary', {
            files,
            staged: t('changesOverlay.lineStagedCount', { count: staged }),
          })}
    </span>
  )
}

/**
 * Hidden from assistive technology, since the section already says through aria-busy that it is
 * loading.
 */
const SkeletonRows = () => (
  <div aria-hidden className={styles.rows}>
    {skeletonWidths.map((width) => (
      <div key={width} className={styles.skeleton}>
        <span className={styles.dot} />
        <span className={styles.bar} style={{ width }} />
        <span className={styles.bar} />
      </div>
    ))}
  </div>
)
