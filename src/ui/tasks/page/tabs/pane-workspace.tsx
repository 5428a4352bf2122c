/*
 * Draws the groups of the pane tab state as columns through `GroupedTabLayout`. Each key is parsed
 * to a selection and given a definition with its panel and the chrome of its tab. The component
 * keeps no arrangement of its own: what the person does goes out through `tabs` or `onCloseTab`,
 * and the next `state` brings the result back.
 */
import type { ReactElement, ReactNode } from 'react'
import { GroupedTabLayout } from '#ui/session/workspace/strips/grouped-tab-layout.tsx'
import type { TabDefinition } from '#ui/session/workspace/strips/tab-definition.ts'
import { TabContent } from '../content/tab-content.tsx'
import { TabPanelFrame } from '../content/tab-panel-frame.tsx'
import { useTabDefinitions } from '../content/use-tab-definitions.tsx'
import type { PaneTabs } from '../layout/task-tabs.ts'
import { parseSelectionKey, type TaskSelection } from '#ui/work/tasks/selection.ts'
import { placeDroppedTab } from '../slots/slot-state.ts'
import type { TaskPage } from '../task-page.ts'
import { keysOf, type PaneTabState } from './pane-tabs.ts'

interface PaneWorkspaceProps {
  page: TaskPage
  tabs: PaneTabs
  state: PaneTabState
  /**
   * Called once for each tab that can be parsed; the result serves both the tab's content and its
   * actions in the list of hidden tabs.
   */
  controlsOf: (selection: TaskSelection) => ReactNode
  /**
   * Lets the caller put an element of its own around a tab, chosen by the tab's key.
   */
  wrapTab: (key: string, tab: ReactElement) => ReactElement
  onCloseTab: (key: string) => void
  /**
   * Shown in place of the whole layout when no tab has a definition.
   */
  empty: ReactNode
}

/** Free tabs in columns that the person makes. */
export function PaneWorkspace({ page, tabs, state, controlsOf, wrapTab, onCloseTab, empty }: PaneWorkspaceProps) {
  const { groups, activeGroupId, grid } = state
  const define = useTabDefinitions(page.contents, onCloseTab)
  const definitions = groups.flatMap((group) =>
    keysOf(group).flatMap((key): TabDefinition[] => {
      const selection = parseSelectionKey(key)
      // A key that cannot be parsed gets no definition here, but stays in the state.
      if (!selection) return []
      const isPreview = group.previewKey === key
      const controls = controlsOf(selection)
      // `active` needs both the active group and its shown tab, so at most one panel on the page
      // gets it, although each column shows a tab.
      const definition = define(
        selection,
        <TabPanelFrame taskId={page.task.id} tabKey={key} isPreview={isPreview} onPromote={tabs.promote}>
          <TabContent
            page={page}
            selection={selection}
            active={group.id === activeGroupId && group.activeKey === key}
            isNamed={false}
            controls={controls}
          />
        </TabPanelFrame>,
      )
      // Some selections yield no definition; they are skipped like keys that cannot be parsed.
      if (!definition) return []
      const { label } = definition.chrome ?? {}
      // The order of the spread matters: the definition's own `hiddenListActions` win over the
      // controls, while `label` and `wrapTab` come after it and replace its own. A preview has its
      // label in italics.
      const chrome = {
        hiddenListActions: controls,
        ...definition.chrome,
        label: isPreview ? <em>{label}</em> : label,
        wrapTab: (tab: ReactElement) => wrapTab(key, tab),
      }
      return [{ ...definition, chrome }]
    }),
  )
  // Counts definitions and not keys, so tabs without one do not hold back the empty view.
  if (definitions.length === 0) return empty
  // The layout is stored and returned without being read here. On a drop, the index that the
  // layout reports is ignored: `placeDroppedTab` works out the place from the new order of tabs,
  // and the `move` action carries it.
  return (
    <GroupedTabLayout
      savedLayout={grid}
      onSaveLayout={(layout) => tabs.dispatch({ type: 'setGrid', grid: layout })}
      groups={groups.map((group) => ({
        id: group.id,
        activeId: group.activeKey,
        tabs: keysOf(group).map((id) => ({ id, pinned: group.pinned.includes(id) })),
      }))}
      activeGroupId={activeGroupId}
      tabs={definitions}
      onActivateTab={(_groupId, key) => tabs.activate(key)}
      onActivateGroup={(groupId) => tabs.dispatch({ type: 'activateGroup', groupId })}
      onMoveTab={(key, groupId, _index, order) =>
        tabs.dispatch({ type: 'move', key, groupId, ...placeDroppedTab(state, key, groupId, order) })
      }
      onCloseTab={onCloseTab}
    />
  )
}
