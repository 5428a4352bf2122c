/*
 * Lays out the toolbar above the reviewed files: what is compared on the left, stepping through
 * files in the middle, and view tools and window buttons on the right. It keeps no state of its
 * own. Values come in as props, labels and disabled states are derived from them on each render,
 * and clicks go back out through callbacks. When the incoming view is open, the choice of scope
 * makes way for a note on where the branch forked.
 */
import {
  ArrowDownToLine,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronsDownUp,
  ChevronsUpDown,
  Columns2,
  Files,
  Maximize2,
  Minimize2,
  PanelLeft,
  Rows2,
  X,
} from 'lucide-react'
import type { ReactNode, RefCallback } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { shortenRevision } from '#common/git/revisions.ts'
import { formatDate } from '#common/text/format-date.ts'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { OverlayPopOutButton } from '#ui/components/panes/overlay-pop-out.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { RefreshButton, ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { BranchLineData } from '../branch-line/branch-line-data.ts'
import { scopeLabel } from '../branch-line/scope-texts.ts'
import { WrapToggle } from '../code/view/wrap-toggle.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import type { WorktreeView } from './controller/use-worktree-view.ts'
import type { IncomingView } from './incoming/use-incoming.ts'
import styles from './overlay.module.css'
import { WorktreePicker } from './worktree-picker.tsx'

/** What the overlay, or the window, offers around its contents. */
export interface FrameControls {
  /**
   * Whether the list is on screen now, as against treeWanted, whether it was asked for. Wanted but
   * not shown means that there is too little width, and the toggle's tip then says so.
   */
  treeShown: boolean
  treeWanted: boolean
  treeWidthPct: number
  toggleTree: () => void
  measureBody: RefCallback<HTMLDivElement>
  /** Absent in a window of its own. */
  maximize: { isOn: boolean; toggle: () => void } | undefined
  /**
   * Needs the state of the view to hand over. The header's own button goes through the onPopOut of
   * ReviewHeaderProps instead, which takes no arguments.
   */
  onPopOut: ((origin: DiffViewState, sessionId?: string) => void) | undefined
  onClose: () => void
  /** A page in a browser's tab is closed by the browser. */
  isClosable: boolean
}

/** What the person sees of the selected files. */
export type ViewerView = 'changes' | 'file'

/**
 * Values and callbacks come in pairs, such as scope and onScope. A click changes nothing in the
 * header until the owner passes the new value back.
 */
interface ReviewHeaderProps {
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  onWorktree: (resourceId: string) => void
  line: BranchLineData
  scope: DiffScope
  onScope: (scope: DiffScope) => void
  /** The files of the scope, and those that the viewer shows. */
  rows: readonly DiffSummaryFile[]
  /**
   * Its single row has to be the same object as in rows, because the position is looked up by
   * identity. An equal copy would count as not in the list.
   */
  shown: readonly DiffSummaryFile[]
  /**
   * Passes just the direction. Which file comes next is up to the owner, also when several files
   * are shown and there is no single position to start from.
   */
  onStep: (delta: 1 | -1) => void
  onShowAll: () => void
  /**
   * The tools for collapsing, splitting and wrapping appear only for 'changes'.
   */
  view: ViewerView
  /** Absent where there is nothing to choose. */
  onView: ((view: ViewerView) => void) | undefined
  isSplit: boolean
  onSplit: (split: boolean) => void
  wrap: boolean
  onWrap: (wrap: boolean) => void
  /**
   * Paths, not rows. onCollapse gets the whole new set rather than a difference: all shown paths
   * to collapse, or an empty set to expand.
   */
  collapsed: ReadonlySet<string>
  onCollapse: (paths: ReadonlySet<string>) => void
  onRefresh: () => void
  /** Where the selection stands, when it is no part of the list. */
  placeText: string | undefined
  /**
   * Changes only the label of the close button. The header asks nothing before it calls onClose,
   * so any question about unsaved text is for the owner to put.
   */
  isUnsaved: boolean
  isSaving: boolean
  /** Saves and discards what was typed. */
  unsavedEdits: ReactNode
  /**
   * Drives the chip, and by its view decides whether the scope picker or the fork note is shown.
   */
  incoming: WorktreeView['incoming']
  /** Sends the comments. */
  sending: ReactNode
  onPopOut: (() => void) | undefined
  frame: FrameControls
}

/**
 * The scopes that the picker can set. A null pick stands for the commits as a whole, so choosing
 * that item also drops an earlier pick of single commits. The keys double as the picker's values,
 * which is why each has to equal its kind.
 */
const wholeScopes = {
  working: { kind: 'working' },
  all: { kind: 'all' },
  commits: { kind: 'commits', pick: null },
} as const satisfies Record<string, DiffScope>

/**
 * The picker is replaced by plain text while the scope is 'working' and the branch has no commits,
 * as there is then nothing else to choose. Any other scope keeps the picker even without commits,
 * so that there is a way back.
 */
export function ReviewHeader(props: ReviewHeaderProps) {
  const t = useTranslation()
  const { worktree, worktrees, line, scope, rows, shown, view, onView, isSplit, collapsed, incoming, frame } = props
  const { maximize } = frame
  // A compact layout drops the toggles for the list, for split view and for maximizing.
  const isPhone = useCompactLayout()
  const [first] = shown
  // Stays -1 when no file or several files are shown. The middle then gives a count instead of a
  // position, the previous button is disauthorized by index <= 0, and the next button stays usable
  // while rows has entries. With one file shown at index 2 of 5, the text is built from 3 and 5
  // and both buttons work.
  const index = shown.length === 1 ? rows.indexOf(first!) : -1
  const formatCount = (count: number) => count.toLocaleString(t.locale)
  // Spread into both options of the view switch, so the view can't change while a save is under
  // way. An empty object leaves them enabled.
  const saving = props.isSaving ? { disabled: true, title: t('changesOverlay.fileView.waitForSave') } : {}
  // Also true when both lists are empty, which disables the button that shows all.
  const isAllShown = shown.length === rows.length
  // Runs over rows and not over shown, so the totals describe the whole scope and don't move with
  // the selection. A row without a count adds 0: 3, undefined and 4 give 7.
  const sum = (pick: (row: DiffSummaryFile) => number | undefined) =>
    rows.reduce((total, row) => total + (pick(row) ?? 0), 0)
  // The length check is needed because every is true for an empty list, which would offer to
  // expand where nothing is shown.
  const isAllCollapsed = shown.length > 0 && shown.every(({ path }) => collapsed.has(path))
  // Picked commits match none of the three items, so undefined leaves them all unmarked, while the
  // button's text still names the scope. The picker does the same for 'working-run', which has no
  // item either.
  const picked = scope.kind === 'commits' ? (scope.pick ? undefined : 'commits') : scope.kind
  return (
    <PaneToolbar className={styles.header}>
      <span className={styles.where}>
        {/* A phone has no room for the list beside the code. */}
        {!isPhone && (
          <ToolbarIconButton
            icon={PanelLeft}
            label={t(frame.treeShown ? 'changesOverlay.hidePanel' : 'changesOverlay.showPanel')}
            aria-pressed={frame.treeShown}
            {...(frame.treeWanted && !frame.treeShown && { tip: t('changesOverlay.treeTooNarrow') })}
            shortcut="changes-toggle-sidebar"
            onClick={frame.toggleTree}
          />
        )}
        {worktrees.length > 1 && (
          <WorktreePicker worktree={worktree} worktrees={worktrees} onWorktree={props.onWorktree} />
        )}
        {!incoming.view && (
          <>
            {scope.kind === 'working' && line.commits.length === 0 ? (
              <span className={styles.scope}>{scopeLabel(t, scope, line.commits)}</span>
            ) : (
              <SimpleDropdownPicker
                label={t('changesOverlay.scopeLabel')}
                items={(['working', 'all', 'commits'] as const).map((kind) => ({
                  value: kind,
                  name: scopeLabel(t, wholeScopes[kind], line.commits),
                }))}
                value={picked === 'working-run' ? undefined : picked}
                onValueChange={(kind) => props.onScope(wholeScopes[kind])}
              >
                <Button
                  variant="ghost"
                  size="xs"
                  aria-label={`${t('changesOverlay.scopeLabel')}: ${scopeLabel(t, scope, line.commits)}`}
                >
                  {scopeLabel(t, scope, line.commits)}
                  <ChevronDown aria-hidden />
                </Button>
              </SimpleDropdownPicker>
            )}
            {line.base?.sha && scope.kind === 'all' && (
              <span className={styles.quiet}>{t('changesOverlay.fromBase', { branch: line.base.targetBranch })}</span>
            )}
          </>
        )}
        <IncomingChip incoming={incoming} />
        {incoming.view && <ForkNote {...incoming.view} />}
        <LineDelta additions={sum(({ additions }) => additions)} deletions={sum(({ deletions }) => deletions)} />
      </span>

      <span className={styles.middle}>
        <ToolbarIconButton
          icon={ChevronLeft}
          label={t('changesOverlay.previousFileTip')}
          shortcut="changes-prev-file"
          disabled={index <= 0}
          onClick={() => props.onStep(-1)}
        />
        <span className={styles.quiet}>
          {props.placeText ??
            (index >= 0
              ? t('changesOverlay.kOfN', { index: formatCount(index + 1), total: formatCount(rows.length) })
              : t('changesOverlay.filesCount', { count: shown.length }))}
        </span>
        <ToolbarIconButton
          icon={ChevronRight}
          label={t('changesOverlay.nextFileTip')}
          shortcut="changes-next-file"
          disabled={rows.length === 0 || index === rows.length - 1}
          onClick={() => props.onStep(1)}
        />
        <ToolbarIconButton
          icon={Files}
          label={t('changesOverlay.showAll')}
          tip={t('changesOverlay.showAllTip')}
          shortcut="changes-show-all"
          disabled={isAllShown}
          onClick={props.onShowAll}
        />
      </span>

      <span className={styles.tools}>
        {props.unsavedEdits}
        {props.sending}
        {onView && (
          <SegmentedControl
            aria-label={t('changesOverlay.fileView.label')}
            value={view}
            options={[
              { value: 'changes', label: t('changesOverlay.fileView.changes'), ...saving },
              { value: 'file', label: t('changesOverlay.fileView.file'), ...saving },
            ]}
            onChange={onView}
          />
        )}
        {view === 'changes' && (
          <>
            <ToolbarIconButton
              icon={isAllCollapsed ? ChevronsUpDown : ChevronsDownUp}
              label={t(isAllCollapsed ? 'changesOverlay.expandAll' : 'changesOverlay.collapseAll')}
              disabled={shown.length === 0}
              onClick={() => props.onCollapse(new Set(isAllCollapsed ? [] : shown.map(({ path }) => path)))}
            />
            {!isPhone && (
              <ToolbarIconButton
                icon={isSplit ? Rows2 : Columns2}
                label={t(isSplit ? 'changesViewer.unified' : 'changesViewer.split')}
                onClick={() => props.onSplit(!isSplit)}
              />
            )}
            <WrapToggle wrap={props.wrap} onChange={props.onWrap} />
          </>
        )}
        <RefreshButton label={t('changesOverlay.refresh')} onClick={props.onRefresh} />
      </span>
      <span className={styles.frame}>
        {props.onPopOut && <OverlayPopOutButton onPopOut={props.onPopOut} />}
        {maximize && !isPhone && (
          <ToolbarIconButton
            icon={maximize.isOn ? Minimize2 : Maximize2}
            label={t(maximize.isOn ? 'layout.restoreSize' : 'layout.maximize')}
            onClick={maximize.toggle}
          />
        )}
        {frame.isClosable && (
          <ToolbarIconButton
            icon={X}
            label={t(props.isUnsaved ? 'changesOverlay.closeUnsaved' : 'common.close')}
            onClick={frame.onClose}
          />
        )}
      </span>
    </PaneToolbar>
  )
}

/** Leads to what the merge target has gained, and back. */
function IncomingChip({ incoming }: { incoming: WorktreeView['incoming'] }) {
  const t = useTranslation()
  const { target, behind, view, open, leave } = incoming
  // An open view keeps the chip even when behind has dropped to 0, since the chip is also the way
  // back: the same button calls leave while a view is open, and open otherwise.
  if (target === undefined || (behind === 0 && !view)) return null
  const count = behind.toLocaleString(t.locale)
  const tip = view ? t('changesOverlay.incoming.chipActiveTip') : t('changesOverlay.incoming.chipTip', { target })
  return (
    <OptionalTooltip content={tip}>
      <Button variant="ghost" size="xs" aria-pressed={view !== undefined} onClick={view ? leave : open}>
        <ArrowDownToLine aria-hidden />
        {view
          ? t('changesOverlay.incoming.chipActive', { count, target })
          : t('changesOverlay.incoming.chip', { count })}
      </Button>
    </OptionalTooltip>
  )
}

/** The target's new commits are compared by the place where the branch left it. */
function ForkNote({ target, landed }: Pick<IncomingView, 'target' | 'landed'>) {
  const t = useTranslation()
  // Undefined until landed is there, which selects the pending tip below. The visible text is the
  // same in each case; only the tip waits for the data.
  const sha = landed && shortenRevision(landed.mergeBaseSha)
  // The comparison with null lets a date of 0 through as a real date, where a plain truth test
  // would drop it.
  const date = landed && landed.mergeBaseDate !== null && formatDate(landed.mergeBaseDate, null, t.locale)
  // The revision is checked before the date, because a missing date has two causes: nothing loaded
  // yet, or a merge base whose date is null. Only the second has a revision to show without it.
  const tip =
    sha === undefined
      ? t('changesOverlay.incoming.fromForkTipPending', { target })
      : date
        ? t('changesOverlay.incoming.fromForkTip', { target, date, sha })
        : t('changesOverlay.incoming.fromForkTipNoDate', { target, sha })
  return (
    <OptionalTooltip content={tip}>
      <span className={styles.quiet}>{t('changesOverlay.incoming.fromFork')}</span>
    </OptionalTooltip>
  )
}
