/* What the docking layout draws of the page's tabs. The definitions come by context: a layout that is read from its
   stored form knows no more than their ids. */
import type {
  DockviewGroupPanel,
  IDockviewHeaderActionsProps,
  IDockviewPanelHeaderProps,
  IDockviewPanelProps,
} from 'dockview-react'
import { Pin } from 'lucide-react'
import { createContext, use, useEffect, useState, type ReactElement } from 'react'
import { DockPanelContent, useIsPanelVisible } from '#ui/components/dock/panel-content.tsx'
import { FitStageScope } from '#ui/components/fit/fit-stage.tsx'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import styles from './dock-tabs.module.css'
import { contentAttribute } from './strip-keys.ts'
import { StripTab, TabCloseMark } from './strip-tab.tsx'
import type { TabCloseReason, TabDefinition } from './tab-definition.ts'
import { TruncatedLabel } from './tab-labels.tsx'
import { useTabFitStage } from './use-tab-fit-stage.ts'

/**
 * What the page shares with the parts that the layout draws. Tabs are looked up by the id of their
 * panel, so a panel without an entry draws no tab and no content.
 */
export interface DockTabs {
  tabs: ReadonlyMap<string, TabDefinition>
  pinned?: ReadonlySet<string>
  onClose?: ((id: string, reason: TabCloseReason) => void) | undefined
  actions?: ((groupId: string) => ReactElement | null) | undefined
}

export const DockTabsContext = createContext<DockTabs>({ tabs: new Map() })

function DockTab({ api, tabLocation }: IDockviewPanelHeaderProps) {
  const { tabs, pinned, onClose } = use(DockTabsContext)
  const isActive = useIsPanelVisible(api)
  const stage = usePageValue(stageOf(api.group))
  const tab = tabs.get(api.id)
  if (!tab) return null
  const { id, name, chrome = {}, closable, closeDisabled } = tab
  const label = chrome.label ?? <TruncatedLabel text={name} />
  // In the list of hidden tabs, an entry has neither pin nor close mark, and isn't wrapped; the
  // actions made for that list stand in for them.
  if (tabLocation === 'headerOverflow') {
    return (
      <StripTab active={isActive}>
        {label}
        {chrome.hiddenListActions}
      </StripTab>
    )
  }
  // A pin takes the place of the close mark. Without a pin, the mark appears unless `closable` is
  // exactly `false`, so a tab that leaves it undefined can be closed.
  const isPinned = pinned?.has(id) ?? false
  const element = (
    <StripTab active={isActive} surface={chrome.surface}>
      {isPinned && <Pin size={12} aria-hidden />}
      {label}
      {!isPinned && closable !== false && onClose && (
        <TabCloseMark disabled={closeDisabled} onClose={() => onClose(id, 'button')} />
      )}
    </StripTab>
  )
  return <FitStageScope stage={stage}>{chrome.wrapTab ? chrome.wrapTab(element) : element}</FitStageScope>
}

function DockPane({ api, containerApi }: IDockviewPanelProps) {
  const isShown = useIsPanelVisible(api)
  const [wasShown, setWasShown] = useState(isShown)
  // Set while rendering, so React renders again at once. It never goes back to false: content with
  // `keepAlive` is first mounted when its tab is shown and then stays, while other content is
  // unmounted whenever its tab is hidden.
  if (isShown && !wasShown) setWasShown(true)
  const tab = use(DockTabsContext).tabs.get(api.id)
  return (
    <DockPanelContent panel={api} layout={containerApi}>
      <div {...{ [contentAttribute]: api.id }} className={styles.content}>
        {(isShown || (tab?.keepAlive && wasShown)) && tab?.content}
      </div>
    </DockPanelContent>
  )
}

/**
 * One value per group, through which the end of the strip tells the tabs of the same strip how far
 * to shrink. The weak keys let the value go together with its group.
 */
const stages = new WeakMap<DockviewGroupPanel, ReturnType<typeof createPageValue<number>>>()
const stageOf = (group: DockviewGroupPanel) => stages.getOrInsertComputed(group, () => createPageValue(0))

/** The end of a group's tab strip: it measures the strip, and contains the page's own actions. */
function DockStripEnd({ group }: IDockviewHeaderActionsProps) {
  const stage = useTabFitStage(group.element, true)
  useEffect(() => stageOf(group).set(stage), [group, stage])
  return use(DockTabsContext).actions?.(group.id) ?? null
}

/**
 * Saved layouts contain this name for each panel, and the restore refuses a layout with another
 * one. Changing it discards the layouts people have saved.
 */
export const tabComponentName = 'tab'

/** The options for a `DockviewReact` with these tabs. */
export const dockTabOptions = {
  components: { [tabComponentName]: DockPane },
  defaultTabComponent: DockTab,
  rightHeaderActionsComponent: DockStripEnd,
  disableFloatingGroups: true,
} as const
