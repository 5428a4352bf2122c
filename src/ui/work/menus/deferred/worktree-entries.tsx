/*
 * Draws the menu entries that depend on a worktree's Git state: a paused operation, syncing, and
 * the entries about the merge target. `WorktreeMenuEntry` chooses a component by the entry's type,
 * and that component reads the state for the path itself. The entries written here show nothing
 * while their state is missing, so each is also responsible for its own separator; otherwise a
 * line could be left with nothing beside it.
 */
import { GitMerge, GitPullRequestArrow, ListEnd, Play, Undo2 } from 'lucide-react'
import type { ComponentType } from 'react'
import { providerNames } from '#common/providers/provider-ids.ts'
import { DisabledMenuItem } from '#ui/components/menus/menu-items.tsx'
import { useTargetRemote } from '#ui/work/git/hosted-repository.ts'
import {
  operationNameKeys,
  useMergeTarget,
  usePausedOperation,
  useWorktreeStatus,
  type PausedOperation,
} from '#ui/work/git/worktree-git-state.ts'
import { WorktreeSyncEntry } from '#ui/work/git/menu-entry.tsx'
import { findUpdateBlock } from '#ui/work/git/paused-operation.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { DeferredEntry } from '../menu-section.ts'

interface EntryProps {
  path: string
  parts: MenuParts
}

interface SeparableProps extends EntryProps {
  /** Draw a separator above the entry, if it shows anything. */
  separated: boolean
}

/**
 * The path isn't among the other props because it comes with the entry. Those props are spread
 * last, so they would win over a field of the same name in the entry.
 */
export function WorktreeMenuEntry({ entry, ...rest }: { entry: DeferredEntry } & Omit<SeparableProps, 'path'>) {
  switch (entry.type) {
    case 'worktree-operation':
      return <WorktreeOperationEntries {...entry} {...rest} />
    case 'worktree-sync':
      return <WorktreeSyncEntry {...entry} {...rest} />
    case 'target-new':
      return <SeeNewOnTargetEntry {...entry} {...rest} />
    case 'target-compare':
      return <CompareOnProviderEntry {...entry} {...rest} />
    case 'target-update':
      return <TargetUpdateEntry {...entry} {...rest} />
  }
}

/**
 * Taken from the entry's own type, so the callbacks here can't drift from what the menu sections
 * provide.
 */
type OperationCallbacks = Pick<Extract<DeferredEntry, { type: 'worktree-operation' }>, 'onContinue' | 'onAbort'>

export function WorktreeOperationEntries(props: SeparableProps & OperationCallbacks) {
  const { path, parts, separated, onContinue, onAbort } = props
  const operation = usePausedOperation(path)
  // Without a paused operation there is no separator either, which is why `separated` is only a
  // request.
  if (!operation) return null
  return (
    <>
      {separated && <parts.Separator />}
      <PausedOperationEntries
        Item={parts.Item}
        operation={{
          ...operation,
          onContinue,
          // Wraps the caller's `onAbort` to add a way of giving the focus back, which the entry
          // component below needs to know nothing about.
          onAbort() {
            // Read now, because the menu is gone when the person has decided.
            const opener = parts.opener?.()
            // The caller gets a function to run later. By then the opener may have left the
            // document, so it is focused only while still connected, and without scrolling the
            // page to it. If the menu names no opener, the function does nothing.
            onAbort(() => opener?.isConnected && opener.focus({ preventScroll: true }))
          },
        }}
      />
    </>
  )
}

interface PausedOperationEntriesProps {
  Item: ComponentType<MenuItemProps>
  operation: PausedOperation & { onContinue: () => void; onAbort: () => void }
}

export function PausedOperationEntries({ Item, operation }: PausedOperationEntriesProps) {
  const t = useTranslation()
  // The number of conflicts decides only about continuing: with 2 left, that entry is disabled and
  // gives the reason, and with 0 it can be chosen. Aborting is offered in both cases.
  const { type, conflicts, onContinue, onAbort } = operation
  const name = t(operationNameKeys[type])
  const continueLabel = t('worktreePill.operationContinue', { operation: name })
  return (
    <>
      {conflicts > 0 ? (
        <DisabledMenuItem
          Item={Item}
          icon={Play}
          label={continueLabel}
          reason={t('worktreePill.operationContinueBlocked')}
        />
      ) : (
        <Item onSelect={onContinue}>
          <Play aria-hidden className={iconClass()} />
          {continueLabel}
        </Item>
      )}
      <Item handsOffFocus onSelect={onAbort}>
        <Undo2 aria-hidden className={iconClass()} />
        {t('worktreePill.operationAbort', { operation: name })}
      </Item>
    </>
  )
}

interface TargetUpdateEntryProps extends SeparableProps {
  mode: 'rebase' | 'merge'
  onSelect: () => void
}

/** Updates the worktree's branch from its merge target. */
export function TargetUpdateEntry({ path, mode, parts, separated, onSelect }: TargetUpdateEntryProps) {
  const t = useTranslation()
  const target = useMergeTarget(path)
  const status = useWorktreeStatus(path)
  // The label names the target, so without one there is nothing to offer.
  if (!target) return null
  const isRebase = mode === 'rebase'
  const Icon = isRebase ? ListEnd : GitMerge
  const label = t(isRebase ? 'dashboard.preview.worktree.rebaseOnto' : 'dashboard.preview.worktree.mergeInto', {
    target,
  })
  // A reason disables the entry. While the status is unknown, loading counts as the reason, so an
  // update can't be started before the check for blocks has run.
  const reason = status ? findUpdateBlock(t, status) : t('worktreeTab.sync.loading')
  return (
    <>
      {separated && <parts.Separator />}
      {reason ? (
        <DisabledMenuItem Item={parts.Item} icon={Icon} label={label} reason={reason} />
      ) : (
        <parts.Item handsOffFocus onSelect={onSelect}>
          <Icon aria-hidden className={iconClass()} />
          {label}
        </parts.Item>
      )}
    </>
  )
}

/** Shows what is new on the merge target. This entry and the next share one separator, whichever of them shows. */
export function SeeNewOnTargetEntry({ path, parts, onSelect }: EntryProps & { onSelect: () => void }) {
  const t = useTranslation()
  const comparison = useTargetRemote(path)
  // Hidden while the comparison is unknown and when the branch is 0 commits behind. The separator
  // goes below this entry, and only without a `compareUrl`; with one, it is left to the compare
  // entry, so that the two stay together.
  if (!comparison || comparison.behind === 0) return null
  return (
    <>
      <parts.Item handsOffFocus onSelect={onSelect}>
        <GitPullRequestArrow aria-hidden className={iconClass()} />
        {t('dashboard.preview.worktree.seeNewOnTarget', { target: comparison.target })}
      </parts.Item>
      {!comparison.compareUrl && <parts.Separator />}
    </>
  )
}

export function CompareOnProviderEntry({ path, parts }: EntryProps) {
  const t = useTranslation()
  const comparison = useTargetRemote(path)
  // The empty object lets the fields be read before there is a comparison; they are then undefined
  // and the check below hides the entry.
  const { providerId, compareUrl: url, behind } = comparison ?? {}
  // `!behind` covers both undefined and 0. An address alone isn't enough, since the provider's id
  // is needed for the mark and the name in the label.
  if (!providerId || !url || !behind) return null
  return (
    <>
      <parts.Item onSelect={() => openExternalAddress(url)}>
        <ProviderMark providerId={providerId} className={iconClass()} />
        {t('dashboard.preview.worktree.compareOnProvider', { provider: providerNames[providerId] })}
      </parts.Item>
      <parts.Separator />
    </>
  )
}
