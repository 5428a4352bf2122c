import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverAnchor, PopoverContent } from '#ui/components/primitives/popover/popover.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useReorderViewTasks, type ViewTaskOrder } from '#ui/dashboard/lists/order/view-task-order.ts'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { anchorForStep, placeManualOrderDrop } from './manual-order-drop.ts'
import styles from '../drag.module.css'

/** How the tab that a list shows is sorted, and the order that the person has given it. */
export interface ListOrder extends ViewTaskOrder {
  sort: TaskSortMode
  setSort: (sort: TaskSortMode) => void
}

interface ManualOrderOptions {
  order: ListOrder
  sections: readonly DashboardSection<DashboardTaskRow>[]
  labelOf: (sectionKey: string) => string
}

export interface ManualOrder {
  /** The tab can keep an order. */
  isReady: boolean
  isManual: boolean
  /** Answers what to say of it; null when nothing was moved. */
  place: (taskIds: readonly string[], sectionKey: string, anchor: OrderAnchor) => Promise<string | null>
  /** Moves a card by its menu. */
  step: (taskId: string, sectionKey: string, step: 'up' | 'down' | 'top') => void
  /** Takes back a question that is still open. */
  cancel: () => void
  popover: ReactNode
}

/** Lets a person put the cards of a section into an order of their own, which the tab keeps. */
export function useManualOrder({ order, sections, labelOf }: ManualOrderOptions): ManualOrder {
  const t = useTranslation()
  const rows = useDashboardRows() ?? []
  const reorder = useReorderViewTasks(order)
  const { ask, cancel, popover } = useManualOrderAsk(order.sort)
  const { keys = {}, sort, status } = order
  // A question may stay open while the person changes something else of the view.
  const setSort = useLatest(order.setSort)
  const isReady = status === 'ready'

  async function place(taskIds: readonly string[], sectionKey: string, anchor: OrderAnchor): Promise<string | null> {
    const move = isReady ? placeManualOrderDrop({ rows, sections, sort, keys }, taskIds, sectionKey, anchor) : null
    const title = rows.find(({ id }) => id === taskIds[0])?.title ?? ''
    if (!move || (move.replaces && !(await ask(taskIds[0]!)))) return null
    const sending = reorder(move)
    if (sort !== 'manual') setSort.current('manual')
    if (!(await sending)) {
      if (sort !== 'manual') setSort.current(sort)
      return null
    }
    const { count, position } = move
    return t('dashboard.order.moved', { title, section: labelOf(sectionKey), position, count })
  }
  return {
    isReady,
    isManual: isReady && sort === 'manual',
    place,
    step(taskId, sectionKey, step) {
      const section = sections.find(({ key }) => key === sectionKey)
      const anchor = section && anchorForStep(section.items, taskId, step)
      if (anchor) void place([taskId], sectionKey, anchor).then((text) => text && announceText(text))
    },
    cancel,
    popover,
  }
}

interface OrderQuestion {
  taskId: string
  resolve: (isConfirmed: boolean) => void
}

/** Asks beside the card before an earlier order by hand is replaced. One question at a time. */
function useManualOrderAsk(sort: TaskSortMode) {
  const t = useTranslation()
  const [question, setQuestion] = useState<OrderQuestion | null>(null)
  const pending = useRef<OrderQuestion>(null)
  const answer = (isConfirmed: boolean, isSilent = false) => {
    const asked = pending.current
    if (!asked) return
    pending.current = null
    setQuestion(null)
    if (!isConfirmed && !isSilent) announceText(t('dashboard.order.moveCancelled'))
    asked.resolve(isConfirmed)
  }
  const cancelFor = useEffectEvent((isSilent: boolean) => answer(false, isSilent))
  useEffect(() => {
    if (sort !== 'manual') cancelFor(false)
  }, [sort])
  useEffect(() => () => cancelFor(true), [])
  const card = useRef<Element>(null)
  return {
    ask: (taskId: string) =>
      new Promise<boolean>((resolve) => {
        answer(false)
        card.current = document.querySelector(`[data-stage-card="${CSS.escape(taskId)}"]`)
        pending.current = { taskId, resolve }
        setQuestion(pending.current)
      }),
    cancel: () => answer(false),
    popover: question && (
      <Popover key={question.taskId} open onOpenChange={(open) => !open && answer(false)}>
        <PopoverAnchor virtualRef={card as RefObject<Element>} />
        <PopoverContent aria-label={t('dashboard.order.askTitle')} className={styles.question}>
          <p>{t('dashboard.order.askBody')}</p>
          <div>
            <Button size="sm" onClick={() => answer(false)}>
              {t('common.cancel')}
            </Button>
            <Button size="sm" variant="primary" onClick={() => answer(true)}>
              {t('dashboard.order.askConfirm')}
            </Button>
          </div>
        </PopoverContent>
      </Popover>
    ),
  }
}
