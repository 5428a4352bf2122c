import { Undo2 } from 'lucide-react'
import type { MouseEvent } from 'react'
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
  /** With a filter, fewer than there are. */
  shownCount: number
  folders: readonly UntrackedFolderRecord[]
  selected: readonly string[]
  /** Null where nothing can be staged. */
  actions: WorkingTreeActions | null
}

/** Sums up the list below it, and acts on all of it. */
export function ListHeader({ files, shownCount, folders, selected, actions }: ListHeaderProps) {
  const t = useTranslation()
  const { source, section, summary } = files
  const rows = summary?.files ?? []
  const hidden = folders.filter(({ isShown }) => !isShown)
  const pick = source?.kind === 'commit' ? shortenRevision(source.hash) : undefined
  const isWithoutBase = section === 'all' && source?.kind === 'working'
  const additions = rows.reduce((sum, file) => sum + (file.additions ?? 0), 0)
  const deletions = rows.reduce((sum, file) => sum + (file.deletions ?? 0), 0)
  return (
    <header className={styles.header}>
      {actions && actions.staging.byPath.size > 0 && <StageAllCheckbox actions={actions} hidden={hidden} />}
      {pick && <PanelHeaderChip chip={{ kind: 'pick', sha: pick }} />}
      {isWithoutBase && <PanelHeaderChip chip={{ kind: 'text', text: t('changesOverlay.allChangesNoBase') }} />}
      {shownCount < rows.length && (
        <PanelHeaderChip
          chip={{
            kind: 'text',
            text: t('changesOverlay.filesShown', {
              shownText: shownCount.toLocaleString(t.locale),
              totalText: rows.length.toLocaleString(t.locale),
            }),
          }}
        />
      )}
      <PanelHeaderChip
        chip={{
          kind: 'workingCount',
          count: rows.length + hidden.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0),
          capped: hidden.some(({ fileCount }) => fileCount === null),
        }}
      />
      <LineDelta additions={additions} deletions={deletions} />
      {hidden.length > 0 && (
        <OptionalTooltip
          content={
            hidden.some(({ fileCount }) => fileCount === null)
              ? t('changesOverlay.partial.tooltipUncounted')
              : t('changesOverlay.partial.tooltip', { count: hidden.length })
          }
        >
          <span>
            <InlineTag>{t('changesOverlay.partial.label')}</InlineTag>
          </span>
        </OptionalTooltip>
      )}
      <span className={styles.headerEnd}>
        {actions && actions.staging.stagedCount > 0 && <StagedBadge staging={actions.staging} />}
        {actions && (
          <DiscardButton listed={[...rows, ...folders].map(({ path }) => path)} selected={selected} actions={actions} />
        )}
      </span>
    </header>
  )
}

interface StageAllProps {
  actions: WorkingTreeActions
  hidden: readonly UntrackedFolderRecord[]
}

function StageAllCheckbox({ actions, hidden }: StageAllProps) {
  const t = useTranslation()
  const { staging, stagingBusy, onStage, onUnstage, onToggleStage } = actions
  const states = [...staging.byPath.values()]
  const checked = states.every((state) => state === true) || (states.some((state) => state !== false) ? 'mixed' : false)
  const isBusy = stagingBusy.size > 0
  const label = t(checked === true ? 'git.unstageAll' : 'changesOverlay.stageAll')
  const count = staging.hiddenFileCount
  const countText = count.toLocaleString(t.locale)
  const note = () => {
    if (checked === true || hidden.length === 0) return undefined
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
          if (isBusy) return
          if (checked === true) onUnstage()
          // Conflicted files are checked for markers first.
          else if (staging.conflicted.size > 0) onToggleStage([...staging.byPath.keys()])
          else onStage()
        }}
      />
    </OptionalTooltip>
  )
}

export const foldersText = (t: ReturnType<typeof useTranslation>, folders: readonly { path: string }[]): string =>
  folders.length === 1
    ? folders[0]!.path
    : t('changesOverlay.untrackedFolder.folders', {
        count: folders.length,
        countText: folders.length.toLocaleString(t.locale),
      })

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
  if (!primary && blocked !== 'conflicted') return null
  const label = t(discardLabels[primary?.scope ?? 'unstaged'])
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
