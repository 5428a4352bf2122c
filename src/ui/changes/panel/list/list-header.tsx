/*
 * Renders the strip above a list of changes: chips for what is compared, totals or a filtered
 * count, and controls that stage or discard. The parent hands in rows, folders, selection and
 * actions; no state is kept here, so checkbox, counts and discard plan are derived afresh from the
 * staging model on render. Clicks go back through the callbacks of that same `actions` object.
 * Where it is null, the chips and totals are what remains.
 */
import { Undo2 } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { shortenRevision } from '#common/git/revisions.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PanelHeaderChip } from '#ui/changes/branch-line/header-chips.tsx'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import type { UntrackedFolderRecord } from '#ui/changes/tree/model/build-tree.ts'
import { StagedBadge } from '../commit/commit-button.tsx'
import { planDiscard, type DiscardChoice } from '../staging/discard-plan.ts'
import type { WorkingTreeActions } from '../working-tree-actions.ts'
import styles from './list.module.css'

interface ListHeaderProps {
  files: ScopeFiles
  /** What a filter leaves of the list; null without one. */
  shown: readonly string[] | null
  folders: readonly UntrackedFolderRecord[]
  selected: readonly string[]
  /** Null where nothing can be staged. */
  actions: WorkingTreeActions | null
}

/** Sums up the list below it, and acts on all of it. */
export function ListHeader({ files, shown, folders, selected, actions }: ListHeaderProps) {
  const t = useTranslation()
  const { source, section, summary } = files
  const rows = summary?.files ?? []
  // Folders whose files are not among the rows. They are added to the totals by their own file
  // count, so a shown folder must stay out of here, or its files would count twice.
  const hidden = folders.filter(({ isShown }) => !isShown)
  const pick = source?.kind === 'commit' ? shortenRevision(source.hash) : undefined
  // Gets a chip of its own, and so also keeps the header in place when there is no row, folder or
  // filter to speak of.
  const isWithoutBase = section === 'all' && source?.kind === 'working'
  // That there is nothing says the list itself.
  if (rows.length === 0 && hidden.length === 0 && !shown && !pick && !isWithoutBase) return null
  // The filtered count treats a hidden folder as one entry: 3 shown of 10 rows and 2 hidden
  // folders reads as 3 of 12, however many files those folders hold. `ListTotals` adds up their
  // files instead. Without a filter, discarding is offered for the rows and for the folders,
  // hidden or not.
  return (
    <header className={styles.header}>
      {actions && actions.staging.byPath.size > 0 && (
        <StageAllCheckbox actions={actions} hidden={hidden} isFiltered={shown !== null} />
      )}
      {pick && <PanelHeaderChip chip={{ kind: 'pick', sha: pick }} />}
      {isWithoutBase && <PanelHeaderChip chip={{ kind: 'text', text: t('changesOverlay.allChangesNoBase') }} />}
      {shown ? (
        <PanelHeaderChip
          chip={{
            kind: 'text',
            text: t('changesOverlay.filesShown', {
              shownText: shown.length.toLocaleString(t.locale),
              totalText: (rows.length + hidden.length).toLocaleString(t.locale),
            }),
          }}
        />
      ) : (
        <ListTotals rows={rows} hidden={hidden} />
      )}
      <span className={styles.headerEnd}>
        {actions && actions.staging.stagedCount > 0 && <StagedBadge staging={actions.staging} />}
        {actions && (
          <DiscardButton
            listed={shown ?? [...rows, ...folders].map(({ path }) => path)}
            selected={selected}
            actions={actions}
          />
        )}
      </span>
    </header>
  )
}

interface ListTotalsProps {
  rows: readonly DiffSummaryFile[]
  hidden: readonly UntrackedFolderRecord[]
}

function ListTotals({ rows, hidden }: ListTotalsProps) {
  const t = useTranslation()
  // One folder without a count makes the sum a lower bound: 4 rows and hidden folders of 10 and
  // null give 14, marked as capped.
  const isUncounted = hidden.some(({ fileCount }) => fileCount === null)
  // Files without line counts add 0 here, and hidden folders add nothing to the line delta, as
  // they are known by number of files alone.
  return (
    <>
      <PanelHeaderChip
        chip={{
          kind: 'workingCount',
          count: rows.length + hidden.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0),
          capped: isUncounted,
        }}
      />
      <LineDelta
        additions={rows.reduce((sum, { additions = 0 }) => sum + additions, 0)}
        deletions={rows.reduce((sum, { deletions = 0 }) => sum + deletions, 0)}
      />
      {hidden.length > 0 && (
        <OptionalTooltip
          content={
            isUncounted
              ? t('changesOverlay.partial.tooltipUncounted')
              : t('changesOverlay.partial.tooltip', { count: hidden.length })
          }
        >
          <span>
            <InlineTag>{t('changesOverlay.partial.label')}</InlineTag>
          </span>
        </OptionalTooltip>
      )}
    </>
  )
}

interface StageAllProps {
  actions: WorkingTreeActions
  hidden: readonly UntrackedFolderRecord[]
  /** Only some files are shown, and only they are meant. */
  isFiltered: boolean
}

function StageAllCheckbox({ actions, hidden, isFiltered }: StageAllProps) {
  const t = useTranslation()
  const { staging, stagingBusy, onStage, onUnstage, onToggleStage } = actions
  const states = [...staging.byPath.values()]
  // All true gives true, all false gives false, and anything between is 'mixed': [true, false] is,
  // and so is a single 'mixed'. An empty map would come out as checked, which is why it matters
  // that `ListHeader` draws the box only when there are entries.
  const checked = states.every((state) => state === true) || (states.some((state) => state !== false) ? 'mixed' : false)
  // One path being staged holds up the whole box, as a click here would touch that path too.
  const isBusy = stagingBusy.size > 0
  const isOne = staging.total === 1
  // Names what a click leads to, so 'mixed' reads like unchecked: both offer to stage. Under a
  // filter the text speaks of one file or of a number, never of all.
  const label = isFiltered
    ? isOne
      ? t(checked === true ? 'git.unstageFile' : 'git.stageFile')
      : t(checked === true ? 'git.unstageSelected' : 'git.stageSelected', { count: staging.total })
    : t(checked === true ? 'git.unstageAll' : 'changesOverlay.stageAll')
  const count = staging.hiddenFileCount
  const countText = count.toLocaleString(t.locale)
  // Tells that staging everything takes in files the list doesn't show. There is nothing to tell
  // under a filter, when the click would unstage, or without hidden folders. A single folder
  // without a count rules out the wording with a number, and the folders are named instead.
  const note = () => {
    if (isFiltered || checked === true || hidden.length === 0) return undefined
    if (hidden.every(({ fileCount }) => fileCount !== null)) {
      return t('changesOverlay.untrackedHidden.includedOnStage', { count, countText })
    }
    return t('changesOverlay.untrackedHidden.includedOnStageUncounted', { folders: foldersText(t, hidden) })
  }
  return (
    <OptionalTooltip
      content={
        <span className={styles.tip}>
          {isBusy ? t('changesOverlay.stagingBusy') : label}
          {note() && <small>{note()}</small>}
        </span>
      }
    >
      <Checkbox
        size="sm"
        checked={checked}
        hollow={checked === 'mixed'}
        aria-label={label}
        aria-disabled={isBusy || undefined}
        onCheckedChange={() => {
          // `aria-disabled` merely announces the state and the change still arrives, so it has to
          // be dropped here. Past this, a filter needs the call that takes paths, since `onStage`
          // and `onUnstage` are given none and mean everything.
          if (isBusy) return
          // Conflicted files are checked for markers first.
          if (isFiltered || (checked !== true && staging.conflicted.size > 0)) onToggleStage([...staging.byPath.keys()])
          else if (checked === true) onUnstage()
          else onStage()
        }}
      />
    </OptionalTooltip>
  )
}

/**
 * A lone folder is named by its path, several by their number. An empty array takes the second way
 * too, so `folders[0]` is read only where it exists.
 */
export const foldersText = (t: ReturnType<typeof useTranslation>, folders: readonly { path: string }[]): string =>
  folders.length === 1
    ? folders[0]!.path
    : t('changesOverlay.untrackedFolder.folders', {
        count: folders.length,
        countText: folders.length.toLocaleString(t.locale),
      })

/**
 * Keyed by the scope of a discard choice; another scope in the plan needs its label here.
 */
const discardLabels = {
  selected: 'changesOverlay.discardSelected',
  unstaged: 'changesOverlay.discardUnstaged',
  staged: 'changesOverlay.discardStaged',
} as const

interface DiscardButtonProps {
  listed: readonly string[]
  selected: readonly string[]
  actions: WorkingTreeActions
}

function DiscardButton({ listed, selected, actions }: DiscardButtonProps) {
  const t = useTranslation()
  const { staging, stagingBusy, onDiscard } = actions
  const { primary, alt, blocked } = planDiscard({ listed, selected, staging, isBusy: stagingBusy.size > 0 })
  // With nothing to discard the button goes away, unless conflicts are the reason: then it stays,
  // disabled, so that its tooltip can ask to resolve them first.
  if (!primary && blocked !== 'conflicted') return null
  // `primary` may be missing while conflicts block, and the button still needs a name for screen
  // readers.
  const label = t(discardLabels[primary?.scope ?? 'unstaged'])
  // Null gets here when a conflict keeps the button in place without a choice; the click then does
  // nothing. Holding Ctrl or Cmd picks `alt`, and falls back on `primary` where there is no
  // alternative.
  const discard = (choice: DiscardChoice | null) => choice && onDiscard(choice.paths, { scope: choice.scope })
  return (
    <OptionalTooltip
      content={
        <span className={styles.tip}>
          {blocked === 'conflicted' ? t('changesOverlay.discardNeedsResolve') : label}
          {alt && !blocked && (
            <small>
              {modifierKeyLabel}
              {t(alt.scope === 'staged' ? 'changesOverlay.discardAltStaged' : 'changesOverlay.discardAltUnstaged')}
            </small>
          )}
        </span>
      }
    >
      <Button
        variant="ghost"
        size="xs"
        iconOnly
        aria-label={label}
        aria-disabled={blocked !== null}
        onClick={(event: MouseEvent) => discard(alt && (event.ctrlKey || event.metaKey) ? alt : primary)}
      >
        <Undo2 />
      </Button>
    </OptionalTooltip>
  )
}
