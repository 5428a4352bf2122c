/*
 * Brings the tabs of a docking layout in line with the page's definitions, changing only what
 * differs, so that tabs already in place are left alone.
 */
import type { DockviewApi, DockviewGroupPanel } from 'dockview-react'
import { tabComponentName } from './dock-tabs.tsx'
import type { TabDefinition } from './tab-definition.ts'

export function removeStrayTabs(layout: DockviewApi, known: ReadonlySet<string>): void {
  for (const panel of layout.panels) if (!known.has(panel.id)) layout.removePanel(panel)
}

/** Gives a group of the layout these tabs in this order, without selecting one. */
export function arrangeTabs(layout: DockviewApi, group: DockviewGroupPanel, tabs: readonly TabDefinition[]): void {
  // Going upwards, each step leaves the places before it settled. From a, b, c to c, a, b, only c
  // is moved; a and b then already fit.
  for (const [index, { id, name, keepAlive }] of tabs.entries()) {
    const panel = layout.getPanel(id)
    if (!panel) {
      const renderer = keepAlive ? 'always' : 'onlyWhenVisible'
      const position = { referenceGroup: group, index }
      layout.addPanel({ id, title: name, component: tabComponentName, renderer, inactive: true, position })
      continue
    }
    if (panel.title !== name) panel.api.setTitle(name)
    if (panel.group !== group || group.panels.indexOf(panel) !== index) {
      panel.api.moveTo({ group, index, skipSetActive: true })
    }
  }
}
