/*
 * Turns the graph options kept in a tab's state into settings for drawing, and sends changes of
 * them back as edits of that tab.
 */
import { useMemo } from 'react'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { GraphSettings } from '#ui/session/graph/graph-settings.ts'
import type { TabEdits } from './tab-edits.ts'
import { readAgentGraphOptions } from './tab-state.ts'

type Tab = Pick<DashboardView, 'id' | 'state'>

/** Each tab of tasks keeps how it draws its graph. */
export function useDashboardGraphSettings(tab: Tab | undefined, { edit }: TabEdits): GraphSettings {
  return useMemo(() => {
    const kept = readAgentGraphOptions(tab?.state.graph)
    // Without a kept choice only active sessions are shown. 'all' leaves both flags false.
    const { sessions = 'active', ...values } = kept
    return {
      values: { ...values, liveOnly: sessions === 'active', endedOnly: sessions === 'ended' },
      onChange(changes) {
        const options = readAgentGraphOptions(changes)
        // Compares with what is kept, not with the default, so naming 'active' for the first time
        // still counts as a change.
        const isChange = Object.entries(options).some(([name, value]) => kept[name as keyof typeof kept] !== value)
        if (tab && isChange) edit(tab, { graph: options })
      },
    }
  }, [tab, edit])
}
