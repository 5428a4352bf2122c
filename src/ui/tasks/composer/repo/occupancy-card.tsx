import type { ReactElement, ReactNode } from 'react'
import { AnchoredLayerContent } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { Popper, PopperAnchor } from '#ui/components/primitives/layers/popper.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { KeyValueTable } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './branch-picker.module.css'
import type { BranchLock } from './use-branch-lock.ts'

interface OccupancyCardProps {
  taskName: string
  /** The place is taken by the very task that it is chosen for. */
  ownTask: boolean
  body: string
  /** What was about to be done. */
  actionTitle?: string | undefined
  meta?: string | undefined
}

/** Tells which task works in a folder already. */
export function OccupancyCard({ taskName, ownTask, body, actionTitle, meta }: OccupancyCardProps) {
  const t = useTranslation()
  const warning = t(ownTask ? 'taskComposer.occupancy.ownTask' : 'taskComposer.occupancy.otherTask')
  return (
    <div className={styles.card}>
      {actionTitle ? (
        <>
          <strong>{actionTitle}</strong>
          <span className={styles.warning}>{warning}</span>
        </>
      ) : (
        <strong className={styles.warning}>{warning}</strong>
      )}
      <span className={styles.taskName}>{taskName}</span>
      <span>{body}</span>
      {meta && <span className={styles.meta}>{meta}</span>}
    </div>
  )
}

interface SlotPopoverProps {
  open: boolean
  /** Without one, nothing opens. */
  slot: OccupancyCardProps | undefined
  /** What the popover is anchored to. */
  children: ReactNode
}

/** Shows the details of a place beside its chip. Focus and pointer stay where they are. */
export const SlotPopover = ({ open, slot, children }: SlotPopoverProps) => (
  <Popper>
    <PopperAnchor asChild>{children}</PopperAnchor>
    {open && slot && (
      <AnchoredLayerContent side="top" role="status">
        <OccupancyCard {...slot} />
      </AnchoredLayerContent>
    )}
  </Popper>
)

interface BranchLockTooltipProps {
  lock: BranchLock | undefined
  branch: string | null
  children: ReactElement
}

/** Says why a place can't be chosen otherwise. Without a lock, the control stands alone. */
export function BranchLockTooltip({ lock, branch, children }: BranchLockTooltipProps) {
  const t = useTranslation()
  const title = t(lock?.isMain ? 'taskComposer.lock.main' : 'taskComposer.lock.worktree', { branch: branch ?? '' })
  const details = [{ value: t('taskComposer.lock.body') }, { value: lock?.path, meta: true }]
  return (
    <OptionalTooltip size="card" content={lock && <KeyValueTable title={title} layout="list" details={details} />}>
      {children}
    </OptionalTooltip>
  )
}
