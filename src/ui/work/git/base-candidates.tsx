/*
 * Offers the branches that can become a merge target in a searchable list, either on its own or in
 * a popover, and a button that fetches the repository. The list builds its rows from the
 * candidates and hands `onPick` to them, while `onAfterSelect` tells the surrounding view that the
 * choosing is over. The popover puts its own closing in front of that callback. Fetching stands
 * apart: its result isn't passed to the list, which shows the candidates that its caller gives it.
 */
import { useMutation } from '@tanstack/react-query'
import { RotateCcw } from 'lucide-react'
import { useState, type ReactElement } from 'react'
import type { BaseCandidate } from '#common/git/branch-sync.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { RefreshButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RefList, type RefListProps } from './ref-list.tsx'
import { buildBaseCandidateItems, type KnownMergeTarget } from './ref-rows.ts'
import styles from './pickers.module.css'

type PassedToList = 'searchAccessory' | 'header' | 'onQueryChange' | 'onAfterSelect' | 'autoFocus' | 'loading' | 'error'

export interface BaseCandidateListProps extends Pick<RefListProps, PassedToList | 'emptyLabel' | 'ariaLabel'> {
  candidates: readonly BaseCandidate[]
  mergeTarget?: KnownMergeTarget | undefined
  allowLocal: boolean
  selectedRef?: string | null | undefined
  onPick: (ref: string) => void
  /** Returns to the branch that Orvane finds by itself. */
  onReset?: () => void
}

/** The branches that can be chosen as the target of another one. */
export function BaseCandidateList(props: BaseCandidateListProps) {
  const { candidates, mergeTarget, allowLocal, selectedRef, onPick, onReset, onAfterSelect, ...list } = props
  const t = useTranslation()
  // The reset appears only when the caller can handle it and a target has been saved. With `saved`
  // null there is no choice to take back, so the list gets no footer button.
  const mayReset = onReset && mergeTarget && mergeTarget.saved !== null
  return (
    <RefList
      {...list}
      {...(onAfterSelect && { onAfterSelect })}
      items={buildBaseCandidateItems(t, candidates, mergeTarget, allowLocal, onPick)}
      selected={selectedRef}
      searchLabel={t('sync.update.basePicker.search')}
      footer={
        mayReset && (
          <div className={styles.footer}>
            <Button
              variant="ghost"
              size="sm"
              onClick={() => {
                // This button lies in the footer and not among the items, so it has to call
                // `onAfterSelect` itself. In the popover, that call is what closes it after a
                // reset.
                onReset()
                onAfterSelect?.()
              }}
            >
              <RotateCcw aria-hidden />
              {mergeTarget.automatic === null
                ? t('mergeTarget.reset')
                : t('mergeTarget.resetTo', { ref: mergeTarget.automatic })}
            </Button>
          </div>
        )
      }
    />
  )
}

export interface BaseCandidatePopoverProps extends BaseCandidateListProps {
  /** One element that takes a ref. */
  trigger: ReactElement
  modal?: boolean
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

export function BaseCandidatePopover(props: BaseCandidatePopoverProps) {
  const { trigger, modal = false, open, onOpenChange, onAfterSelect, ...list } = props
  const [ownOpen, setOwnOpen] = useState(false)
  function change(next: boolean) {
    // The own state follows along even when the caller passes `open`, but `open ?? ownOpen` lets
    // the caller's value win. Such a caller must update its value in `onOpenChange`, or the
    // popover stays as it was.
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  return (
    <Popover modal={modal} open={open ?? ownOpen} onOpenChange={change}>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent className={styles.popover}>
        <BaseCandidateList
          {...list}
          autoFocus
          onAfterSelect={() => {
            change(false)
            onAfterSelect?.()
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

interface RefreshBranchesButtonProps {
  repoPath: string | undefined
  disabled?: boolean
}

/** Fetches the list of branches from the remotes. */
export function RefreshBranchesButton({ repoPath, disabled = false }: RefreshBranchesButtonProps) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { mutateAsync, isPending } = useMutation({ mutationFn: (path: string) => git.fetch(path) })
  // The promise tells of a failure also when the list that holds the button is closed by then.
  const refresh = (path: string): Promise<void> =>
    mutateAsync(path).catch((err: unknown) => {
      // A retry uses the path of the failed fetch, even if the button has been given another
      // repository since. The failure ends in this handler, so `refresh` resolves and the click
      // can drop its promise.
      toast.error({
        title: t('git.refreshBranchesFailed'),
        cause: err,
        retry: { run: () => refresh(path), effect: 'in-place' },
      })
    })
  const isOff = disabled || !repoPath || isPending
  return (
    <RefreshButton
      label={t('git.refreshBranches')}
      fetching={isPending}
      disabled={isOff}
      onClick={() => void (repoPath && refresh(repoPath))}
    />
  )
}
