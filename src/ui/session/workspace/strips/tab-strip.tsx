/*
 * Shows a row of tabs with the selected one's content by keeping a Dockview layout in step with
 * the props. When tabs or the active id change, a layout effect removes, arranges and activates
 * panels inside the sync bracket. What the person does runs the other way, through layout events
 * to onSelect and onReorder, and the open bracket keeps the page's own changes from being
 * reported. A history of shown tabs decides what follows when the current one goes.
 */
import { DockviewReact, type DockviewApi } from 'dockview-react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type ReactElement } from 'react'
import { DockRoot, dockTheme } from '#ui/components/dock/dock-root.tsx'
import { arrangeTabs, removeStrayTabs } from './dock-sync.ts'
import { DockTabsContext, dockTabOptions } from './dock-tabs.tsx'
import type { TabCloseReason, TabDefinition } from './tab-definition.ts'
import styles from './tab-strip.module.css'
import { handleStripClick, handleStripKey } from './strip-keys.ts'
import { createSyncBracket } from './sync-bracket.ts'

export interface TabStripProps {
  tabs: readonly TabDefinition[]
  activeId: string | undefined
  /** Called when the person selects a tab. */
  onSelect: (id: string) => void
  /** Missing when tabs can't be moved. */
  onReorder?: (ids: string[]) => void
  /** Missing when tabs can't be closed. */
  onClose?: (id: string, reason: TabCloseReason) => void
  /** The person works in this pane. */
  paneFocused?: boolean
  /** Shown at the end of the strip. */
  actions?: ReactElement
}

/** A tab strip with the content of the selected tab below it. */
export function TabStrip(props: TabStripProps) {
  const { tabs, activeId, onClose, onReorder, paneFocused = true, actions } = props
  const [layout, setLayout] = useState<DockviewApi>()
  const [syncing] = useState(createSyncBracket)
  const history = useRef<string[]>([])
  const shownBefore = useRef<string>(undefined)

  // Effect events read the newest props, so the subscriptions below can last as long as the layout
  // instead of being renewed for each new callback.
  const reportVisible = useEffectEvent((id: string | undefined, isByPerson: boolean) => {
    if (id === undefined || !isByPerson) return
    remember(history.current, id)
    props.onSelect(id)
  })
  const reportOrder = useEffectEvent((api: DockviewApi) => onReorder?.(api.groups[0]?.panels.map(({ id }) => id) ?? []))

  useEffect(() => {
    if (!layout) return undefined
    const subscriptions = [
      layout.onDidActivePanelChange(({ panel, origin }) =>
        reportVisible(panel?.id, origin === 'user' && !syncing.isOpen()),
      ),
      layout.onDidMovePanel(() => {
        if (!syncing.isOpen()) reportOrder(layout)
      }),
      layout.onWillShowOverlay((event) => {
        // Only drops on a tab or on the free space beside the tabs are allowed, and only for
        // panels of this same layout. Others are refused, so the strip stays one group and takes
        // in no foreign tab.
        const isInStrip = event.kind === 'tab' || event.kind === 'header_space'
        if (!isInStrip || event.getData()?.viewId !== layout.id) event.preventDefault()
      }),
    ]
    return () => subscriptions.forEach((subscription) => subscription.dispose())
  }, [layout, syncing])

  useLayoutEffect(() => {
    if (!layout) return
    syncing.run(() => {
      const known = new Set(tabs.map(({ id }) => id))
      history.current = history.current.filter((id) => known.has(id))
      // Read before panels are removed, because removing the active one can make another active.
      const wasShown = layout.activePanel?.id
      removeStrayTabs(layout, known)
      // An empty strip keeps its controls.
      arrangeTabs(layout, layout.groups[0] ?? layout.addGroup(), tabs)

      // The page's active id counts only when it has changed. If it still says a while the person
      // has gone on to b, a mere change of the tabs doesn't pull the strip back to a.
      const isAskedAnew = activeId !== shownBefore.current
      shownBefore.current = activeId
      if (activeId !== undefined && isAskedAnew && known.has(activeId)) remember(history.current, activeId)
      const isLost = wasShown === undefined || !known.has(wasShown)
      const wanted = isAskedAnew || isLost ? findShown(activeId, known, history.current) : undefined
      if (wanted !== undefined && wanted !== layout.activePanel?.id) layout.getPanel(wanted)?.api.setActive()
    })
  }, [layout, syncing, tabs, activeId])

  const shared = useMemo(
    () => ({ tabs: new Map(tabs.map((tab) => [tab.id, tab])), onClose, actions: () => actions ?? null }),
    [tabs, onClose, actions],
  )
  return (
    <DockTabsContext value={shared}>
      <DockRoot
        className={styles.strip}
        data-pane-focused={paneFocused}
        onClick={handleStripClick}
        onKeyDownCapture={(event) =>
          handleStripKey(event, {
            mayClose: (id) => mayClose(shared.tabs.get(id)) && onClose !== undefined,
            close: (id) => onClose?.(id, 'delete-key'),
            staysInStrip: true,
          })
        }
      >
        <DockviewReact
          {...dockTabOptions}
          theme={dockTheme}
          disableDnd={!onReorder}
          onReady={({ api }) => setLayout(api)}
        />
      </DockRoot>
    </DockTabsContext>
  )
}

/**
 * An id without a definition can't be closed; a tab that leaves closable out can.
 */
export const mayClose = (tab: TabDefinition | undefined): boolean =>
  tab !== undefined && tab.closable !== false && !tab.closeDisabled

/**
 * Skips only a direct repeat. After a, b, a the closing of a leaves b in the filtered history, so
 * b is shown next.
 */
function remember(history: string[], id: string) {
  if (history.at(-1) !== id) history.push(id)
}

/** The tab to show: the one that the page names, or else the last one that was shown. */
const findShown = (activeId: string | undefined, known: ReadonlySet<string>, history: readonly string[]) =>
  activeId !== undefined && known.has(activeId) ? activeId : history.at(-1)
