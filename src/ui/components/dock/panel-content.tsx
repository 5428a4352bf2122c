import type { DockviewApi, DockviewPanelApi } from 'dockview-react'
import {
  createContext,
  use,
  useCallback,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { HiddenScope, RelayoutContext, type RelayoutSubscription } from '../panes/hidden-scope.tsx'

export interface DockPanelContentProps {
  panel: DockviewPanelApi
  layout: DockviewApi
  children: ReactNode
}

export function useIsPanelVisible(panel: DockviewPanelApi): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      const subscription = panel.onDidVisibilityChange(listener)
      return () => subscription.dispose()
    },
    [panel],
  )
  return useSyncExternalStore(subscribe, () => panel.isVisible)
}

/** Stands around what a panel shows, and tells it when it is hidden and when the layout has moved it. */
export function DockPanelContent({ panel, layout, children }: DockPanelContentProps) {
  const isVisible = useIsPanelVisible(panel)

  const followRelayouts = useCallback<RelayoutSubscription>(
    (listener) => {
      let isSubscribed = true
      // The layout tells before it has finished moving elements.
      const notify = () => queueMicrotask(() => isSubscribed && listener())
      const shown = panel.onDidVisibilityChange((event) => event.isVisible && notify())
      const moved = layout.onDidMovePanel(({ from, to }) => {
        if (panel.isVisible && (from === panel.group || to === panel.group)) notify()
      })
      return () => {
        isSubscribed = false
        shown.dispose()
        moved.dispose()
      }
    },
    [panel, layout],
  )

  return (
    <RelayoutContext value={followRelayouts}>
      <HiddenScope hidden={!isVisible} reason="closed">
        {children}
      </HiddenScope>
    </RelayoutContext>
  )
}

/** What the panels of a layout show, by their ids. */
export const DockContentContext = createContext<ReadonlyMap<string, ReactNode>>(new Map())

export interface MeasuredPanelContentProps {
  id: string
  report: (id: string, heightPx: number) => void
}

/** For a panel that is to be as high as its content. @uncalled */
export function MeasuredPanelContent({ id, report }: MeasuredPanelContentProps) {
  const ref = useRef<HTMLDivElement>(null)
  const reportHeight = useEffectEvent(report)
  useLayoutEffect(() => {
    const block = ref.current
    if (!block) return
    const measure = () => reportHeight(id, Math.ceil(block.getBoundingClientRect().height))
    const sizes = new ResizeObserver(measure)
    sizes.observe(block)
    measure()
    return () => sizes.disconnect()
  }, [id])
  return (
    // The margins of the content count.
    <div ref={ref} data-slot="measured-panel-content" style={{ display: 'flow-root' }}>
      {use(DockContentContext).get(id)}
    </div>
  )
}
