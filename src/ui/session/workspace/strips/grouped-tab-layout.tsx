/*
 * Draws groups of tabs side by side in a docking layout that the page controls. Once the layout is
 * ready, the saved form is restored, and then the groups, tabs and selection are drawn over it
 * from the props, again after each change of them. What the person does goes the other way: events
 * of the layout become callbacks, and the page answers with new props. Both directions share a
 * bracket that is open while the code itself changes the layout, so its own changes aren't
 * reported as the person's. Sizes and positions are saved separately, after a short delay.
 */
import { DockviewReact, type DockviewApi, type SerializedDockview } from 'dockview-react'
import { useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type ReactElement } from 'react'
import { isRecord } from '#common/json/read.ts'
import { DockRoot, dockTheme } from '#ui/components/dock/dock-root.tsx'
import { viewExtent } from '#ui/components/dock/sash-metrics.ts'
import { useSashKeyboard } from '#ui/components/dock/use-sash-keyboard.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { arrangeTabs, removeStrayTabs } from './dock-sync.ts'
import { DockTabsContext, dockTabOptions, tabComponentName } from './dock-tabs.tsx'
import type { TabCloseReason, TabDefinition, TabGroupModel } from './tab-definition.ts'
import { mayClose } from './tab-strip.tsx'
import styles from './tab-strip.module.css'
import { handleStripClick, handleStripKey } from './strip-keys.ts'
import { createSyncBracket } from './sync-bracket.ts'

/**
 * Each further change restarts the delay, so dragging a sash saves once, after it has come to
 * rest.
 */
const saveDelayMs = 250

export interface GroupedTabLayoutProps {
  /**
   * The layout that `onSaveLayout` was called with. Only sizes and positions are read from it; `groups` decides which
   * tabs there are.
   */
  savedLayout: unknown
  onSaveLayout: (layout: unknown) => void
  groups: readonly TabGroupModel[]
  activeGroupId: string | null
  /** The tabs of all groups. */
  tabs: readonly TabDefinition[]
  onActivateTab: (groupId: string, tabId: string) => void
  onActivateGroup: (groupId: string) => void
  /** `order` holds all tabs of the group to which the tab was moved, which may be a new one. */
  onMoveTab: (tabId: string, groupId: string, index: number, order: string[]) => void
  onCloseTab: (tabId: string, reason: TabCloseReason) => void
  /** Draws the actions at the end of a group's strip. */
  actions?: (groupId: string) => ReactElement | null
}

/** Several tab strips side by side. The page owns the tabs; the layout draws them, and reports what the person does. */
export function GroupedTabLayout(props: GroupedTabLayoutProps) {
  const { groups, activeGroupId, tabs, onCloseTab, actions } = props
  const [layout, setLayout] = useState<DockviewApi>()
  const [syncing] = useState(createSyncBracket)
  const definitions = useMemo(() => new Map(tabs.map((tab) => [tab.id, tab])), [tabs])
  // Keeps the value of the first render. A later `savedLayout`, such as the one just saved,
  // doesn't cause another restore.
  const saved = useRef(props.savedLayout)

  const t = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  const nameOf = (group: TabGroupModel | undefined) => definitions.get(group?.activeId ?? '')?.name ?? ''
  const syncSashes = useSashKeyboard(
    root,
    layout !== undefined,
    (view, _index, axis) => layout && viewExtent(layout, view, axis),
    // With more than two groups, only the layout knows which ones lie beside a sash.
    () =>
      groups.length === 2
        ? t('layout.sash.resizeBetween', { first: nameOf(groups[0]), second: nameOf(groups[1]) })
        : undefined,
  )

  const save = useEffectEvent((api: DockviewApi) => props.onSaveLayout(api.toJSON()))
  // Reports only what differs from the props. Without this check, a layout that merely follows the
  // page would call back for a tab that is already selected.
  const reportTab = useEffectEvent((groupId: string, tabId: string) => {
    if (groups.find(({ id }) => id === groupId)?.activeId !== tabId) props.onActivateTab(groupId, tabId)
  })
  const reportGroup = useEffectEvent((groupId: string) => {
    if (groupId !== activeGroupId) props.onActivateGroup(groupId)
  })
  // Skips a move when the page already has the tab at that place. If b is dragged before a,
  // `order` is b, a and the index 0, where the page still has a, so the move is reported. A group
  // the page doesn't know is reported as well.
  const reportMove = useEffectEvent((tabId: string, groupId: string, order: string[]) => {
    const index = order.indexOf(tabId)
    const isKnown = groups.find(({ id }) => id === groupId)?.tabs[index]?.id === tabId
    if (!isKnown) props.onMoveTab(tabId, groupId, index, order)
  })

  // Must stay above the effect that draws the groups. React runs them in this order, so the saved
  // sizes are there first and the current groups then correct them.
  useLayoutEffect(() => {
    if (!layout) return undefined
    syncing.run(() => restoreLayout(layout, saved.current))
    let timer: ReturnType<typeof setTimeout> | undefined
    const saveNow = () => {
      // No timer means nothing is unsaved. When the page is hidden and the component is then
      // removed, the layout is therefore saved only once.
      if (timer === undefined) return
      clearTimeout(timer)
      timer = undefined
      save(layout)
    }
    const subscriptions = [
      layout.onDidLayoutChange(() => {
        syncSashes()
        clearTimeout(timer)
        timer = setTimeout(saveNow, saveDelayMs)
      }),
      layout.onDidActivePanelChange(({ panel, origin }) => {
        if (panel && origin === 'user' && !syncing.isOpen()) reportTab(panel.group.id, panel.id)
      }),
      layout.onDidActiveGroupChange((group) => {
        if (group && !syncing.isOpen()) reportGroup(group.id)
      }),
      layout.onDidMovePanel(({ panel }) => {
        if (!syncing.isOpen())
          reportMove(
            panel.id,
            panel.group.id,
            panel.group.panels.map(({ id }) => id),
          )
      }),
    ]
    // A page that goes away within the delay would otherwise lose its last change.
    addEventListener('pagehide', saveNow)
    return () => {
      subscriptions.forEach((subscription) => subscription.dispose())
      removeEventListener('pagehide', saveNow)
      // Comes after the subscriptions are gone, so no new timer can start behind this last save.
      saveNow()
    }
  }, [layout, syncing, syncSashes])

  useLayoutEffect(() => {
    if (!layout) return
    syncing.run(() => drawGroups(layout, groups, activeGroupId, definitions))
    syncSashes()
  }, [layout, syncing, syncSashes, groups, activeGroupId, definitions])

  const pinned = useMemo(
    () => new Set(groups.flatMap((group) => group.tabs.filter((tab) => tab.pinned).map(({ id }) => id))),
    [groups],
  )
  const shared = useMemo(
    () => ({ tabs: definitions, pinned, onClose: onCloseTab, actions }),
    [definitions, pinned, onCloseTab, actions],
  )
  return (
    <DockTabsContext value={shared}>
      <DockRoot
        ref={root}
        className={styles.strip}
        onClick={handleStripClick}
        onKeyDownCapture={(event) =>
          handleStripKey(event, {
            // Pinned tabs are refused here as well, since a key could otherwise close a tab that
            // shows no close mark.
            mayClose: (id) => !pinned.has(id) && mayClose(definitions.get(id)),
            close: (id) => onCloseTab(id, 'delete-key'),
            staysInStrip: false,
          })
        }
      >
        <DockviewReact {...dockTabOptions} theme={dockTheme} onReady={({ api }) => setLayout(api)} />
      </DockRoot>
    </DockTabsContext>
  )
}

/** Restores a saved layout. A broken one, or one of another version, leaves the layout empty. */
function restoreLayout(layout: DockviewApi, saved: unknown) {
  if (!isRecord(saved) || !isRecord(saved.panels)) return
  const panels = Object.values(saved.panels)
  // A single panel with another component rejects the whole layout, because only this one is
  // registered for drawing.
  if (!panels.every((panel) => isRecord(panel) && panel.contentComponent === tabComponentName)) return
  try {
    layout.fromJSON(saved as unknown as SerializedDockview)
  } catch {
    // Removes whatever was built before the failure, so that the groups are drawn into an empty
    // layout.
    layout.clear()
  }
}

function drawGroups(
  layout: DockviewApi,
  groups: readonly TabGroupModel[],
  activeGroupId: string | null,
  definitions: ReadonlyMap<string, TabDefinition>,
) {
  // The order of the steps matters: stray tabs go first, then each group is filled, and unknown
  // groups are removed last, when the tabs that belong elsewhere have been moved out of them.
  removeStrayTabs(layout, new Set(groups.flatMap(({ tabs }) => tabs.map(({ id }) => id))))
  for (const [index, { id, tabs }] of groups.entries()) {
    const before = layout.getGroup(groups[index - 1]?.id ?? '')
    const place = before ? { referenceGroup: before.id, direction: 'right' } : { direction: 'right' }
    // Only a new group is placed, to the right of the one before it. A group that exists stays
    // where the layout has it, even if `groups` has another order.
    const group = layout.groups.find((held) => held.id === id) ?? layout.addGroup({ id, ...place })
    // Tabs without a definition are left out before positions are counted. Of a, x, b with x
    // undefined, b is arranged at index 1.
    const defined = tabs.flatMap((tab) => definitions.get(tab.id) ?? [])
    arrangeTabs(layout, group, defined)
  }
  const known = new Set(groups.map(({ id }) => id))
  for (const group of layout.groups) if (!known.has(group.id)) layout.removeGroup(group)

  // The group in which the person works is sorted to the end, because the layout goes by the last tab that is made
  // active.
  const isActive = ({ id }: TabGroupModel) => id === activeGroupId
  // With groups 1, 2 and 3 and the first one active, the order is 2, 3, 1.
  for (const { activeId } of groups.toSorted((a, b) => Number(isActive(a)) - Number(isActive(b)))) {
    const panel = layout.getPanel(activeId ?? '')
    // In other groups, a tab is made active only if it is hidden. In the active group a visible
    // one counts too, since it may not yet be the active panel of the whole layout.
    if (panel && (!panel.api.isVisible || panel.group.id === activeGroupId) && layout.activePanel !== panel) {
      panel.api.setActive()
    }
  }
}
