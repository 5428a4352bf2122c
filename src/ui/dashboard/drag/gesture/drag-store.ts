import type { OrderAnchor } from '#common/tasks/organising.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { pendingLanding } from '#ui/dashboard/lists/navigation/landing.ts'
import type { DragOver } from '../rules/drag-plan.ts'
import type { Point } from './drag-machine.ts'

/** Cards on their way. */
export interface DashboardDrag extends DragOver {
  /** The card that is held. */
  taskId: string
  taskIds: readonly string[]
  /** The section from which it was lifted. */
  originKey: string
  /** The card under the pointer, and where it stands in the window. */
  hovered: { taskId: string; box: Pick<DOMRect, 'top' | 'right' | 'height'> } | null
}

export interface DashboardDragStore extends Pick<PageValue<DashboardDrag | null>, 'read' | 'subscribe'> {
  startDrag: (drag: DashboardDrag) => void
  /** The hovered card stays the same while the pointer is on its pill. */
  setOver: (over: Pick<DashboardDrag, 'overKey' | 'overAnchor'> & Partial<Pick<DashboardDrag, 'hovered'>>) => void
  endDrag: () => void
  /** Leads the person to a card once its list shows it. */
  requestReveal: (taskId: string, options: { focus: boolean; locate: boolean }) => void
  /** Where the pointer was last, in the window. */
  pointer: () => Point | undefined
  movePointer: (point: Point) => void
  /** @uncalled */
  subscribePointer: (listener: () => void) => () => void
}

function createDashboardDragStore(): DashboardDragStore {
  const drag = createPageValue<DashboardDrag | null>(null)
  const moves = new ListenerSet<void>()
  let pointer: Point | undefined
  const anchorText = (anchor: OrderAnchor | null) => JSON.stringify(anchor)
  return {
    read: drag.read,
    subscribe: drag.subscribe,
    startDrag: drag.set,
    setOver(over) {
      const current = drag.read()
      if (!current) return
      const { hovered = current.hovered } = over
      const isSame =
        current.overKey === over.overKey &&
        current.hovered?.taskId === hovered?.taskId &&
        current.hovered?.box.top === hovered?.box.top &&
        anchorText(current.overAnchor) === anchorText(over.overAnchor)
      if (!isSame) drag.set({ ...current, ...over })
    },
    endDrag() {
      pointer = undefined
      drag.set(null)
    },
    requestReveal: (id, options) => pendingLanding.set({ id, ...options }),
    pointer: () => pointer,
    movePointer(point) {
      pointer = point
      moves.call()
    },
    subscribePointer: moves.add,
  }
}

/** One drag at a time in the whole page. */
export const dashboardDragStore = createDashboardDragStore()
