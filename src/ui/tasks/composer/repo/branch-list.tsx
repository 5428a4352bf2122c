/*
 * Draws a scrolling list of branches in which only the rows near the visible part exist in the
 * DOM. A parent moves the focus by row number through the `focusRow` handle, which scrolls first
 * and then looks for the row by the `data-branch-row` attribute that `BranchRow` sets. The list
 * brings the picked branch into view once, and while a branch's details are open, scrolling
 * reports when its row is mostly out of sight.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { Check } from 'lucide-react'
import { useImperativeHandle, useLayoutEffect, useRef, type ComponentProps, type ReactNode, type Ref } from 'react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PickableBranch } from '#ui/work/git/branch-reads.ts'
import styles from './branch-picker.module.css'

const defaultRowHeight = 28
/**
 * In pixels: seven rows of the default height, 7 × 28 = 196.
 */
const highestList = 196
/**
 * Tries after the first one, a frame apart, so a row is looked for four times at most.
 */
const framesToFindRow = 3

export interface BranchListHandle {
  /** False for an index outside the list. */
  focusRow(index: number): boolean
}

interface BranchListProps {
  branches: readonly PickableBranch[]
  picked: string | null
  onPick: (branch: PickableBranch) => void
  ref?: Ref<BranchListHandle>
  /**
   * `noteScroll` works out positions from this number, so all rows have to share the one height.
   */
  rowHeight?: number
  /** As high as its rows, where something else scrolls or limits it. */
  uncapped?: boolean
  /**
   * Drawn inside the row's button, as is `renderTrailing`, so neither may return a button or link
   * of its own.
   */
  renderLeading?: (branch: PickableBranch) => ReactNode
  renderTrailing?: (branch: PickableBranch) => ReactNode
  /** The branch whose details are shown. */
  open?: string | null
  onOpenRowScrolledAway?: () => void
}

/** A repository may have thousands of branches: only the rows near those in sight are drawn. */
export function BranchList({
  branches,
  picked,
  onPick,
  ref,
  rowHeight = defaultRowHeight,
  uncapped = false,
  renderLeading,
  renderTrailing,
  open = null,
  onOpenRowScrolledAway,
}: BranchListProps) {
  const t = useTranslation()
  const box = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const { getTotalSize, getVirtualItems, scrollToIndex } = useVirtualizer({
    count: branches.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    // Keys are names, so a row keeps its identity when the list is filtered or reordered. Names
    // must be unique within the list.
    getItemKey: (index) => branches[index]!.name,
    overscan: 10,
  })

  useImperativeHandle(
    ref,
    () => ({
      focusRow(index) {
        if (!branches[index]) return false
        // A row far from view has no element yet. Scrolling makes the virtualizer draw it, and the
        // focus follows once it is found, so `true` means that the row exists, not that it has the
        // focus already.
        scrollToIndex(index)
        focusSoon(() => box.current?.querySelector<HTMLElement>(`[data-branch-row="${index}"]`), framesToFindRow)
        return true
      },
    }),
    [branches, scrollToIndex],
  )

  // The list scrolls to the picked branch only once. If that branch isn't in the list yet, the
  // effect waits for it; later picks leave the scroll position alone.
  const hasScrolled = useRef(false)
  const pickedAt = branches.findIndex(({ name }) => name === picked)
  useLayoutEffect(() => {
    if (hasScrolled.current || pickedAt < 0) return
    hasScrolled.current = true
    scrollToIndex(pickedAt, { align: uncapped ? 'center' : 'auto' })
  }, [pickedAt, uncapped, scrollToIndex])

  // Measures how much of the open row is visible. With rows of 28, the open one at index 10, a box
  // 196 high and `scrollTop` 300, `top` is 280 - 300 = -20 and `shown` is min(8, 196) - 0 = 8.
  // That is less than 14, half a row, so the callback runs. It also runs when the open branch is
  // no longer in the list, and again at each such scroll event until `open` changes.
  function noteScroll(): void {
    if (open === null || !box.current) return
    const { clientHeight, scrollTop } = box.current
    const top = branches.findIndex(({ name }) => name === open) * rowHeight - scrollTop
    const shown = Math.min(top + rowHeight, clientHeight) - Math.max(top, 0)
    if (!branches.some(({ name }) => name === open) || shown < rowHeight / 2) onOpenRowScrolledAway?.()
  }

  return (
    <div
      ref={box}
      role="group"
      aria-label={t('taskComposer.branches.label')}
      className={styles.list}
      style={{ maxHeight: uncapped ? undefined : highestList }}
      onScroll={noteScroll}
    >
      <div className={styles.rows} style={{ height: getTotalSize() }}>
        {getVirtualItems().map(({ index, key, size, start }) => {
          const branch = branches[index]!
          return (
            <BranchRow
              key={key}
              index={index}
              branch={branch}
              selected={branch.name === picked}
              leading={renderLeading?.(branch)}
              trailing={renderTrailing?.(branch)}
              style={{ height: size, transform: `translateY(${start}px)` }}
              onClick={() => onPick(branch)}
            />
          )
        })}
      </div>
    </div>
  )
}

/**
 * Looks at once, then once per frame until the element exists or the frames run out, in which case
 * it gives up silently.
 */
function focusSoon(find: () => HTMLElement | null | undefined, frames: number): void {
  const element = find()
  // The list has already been scrolled to the row; a second scroll by the browser would shift it.
  if (element) element.focus({ preventScroll: true })
  else if (frames > 0) requestAnimationFrame(() => focusSoon(find, frames - 1))
}

interface BranchRowProps extends Omit<ComponentProps<'button'>, 'children'> {
  index: number
  branch: PickableBranch
  selected: boolean
  leading?: ReactNode
  trailing?: ReactNode
}

/**
 * The given props are spread before the row number, `aria-current` and the class, so a caller
 * can't override those. `focusRow` and the picker's arrow keys depend on the row number.
 */
export function BranchRow({ index, branch: { name, current }, selected, leading, trailing, ...props }: BranchRowProps) {
  const t = useTranslation()
  return (
    <button
      type="button"
      {...props}
      data-branch-row={index}
      aria-current={selected || undefined}
      className={styles.row}
    >
      {leading}
      <TruncationTooltip content={name}>
        <span className={styles.name}>{name}</span>
      </TruncationTooltip>
      {current && <span className={styles.current}>{t('taskDetail.addDialog.worktree.currentLabel')}</span>}
      {selected && <Check aria-hidden className={iconClass()} />}
      {trailing}
    </button>
  )
}
