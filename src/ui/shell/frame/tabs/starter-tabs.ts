import { useEffect, useState } from 'react'
import type { JsonRecord } from '#common/json/read.ts'
import type { DashboardViewSeeds } from '#common/tasks/organising.ts'
import { readLocaleTag } from '#contract/messages/locales.ts'
import { settings } from '#contract/settings/values.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** The dashboard's share of the starter tabs. */
interface StarterTabs {
  /** What the person had set before there were tabs. */
  readEarlierStates: () => { todo?: JsonRecord; tasks?: JsonRecord }
  agentGraph: DashboardViewSeeds[string]
}

let wasAsked = false

/** Makes the first tabs once per page, when their names can be given in the person's language. */
export function useSeedStarterDashboardTabs({ readEarlierStates, agentGraph }: StarterTabs): void {
  const t = useTranslation()
  const { app } = useBackendClient()
  const [{ todo, tasks }] = useState(readEarlierStates)
  const stored = useSettingWithLocal(settings['general.language'].key)
  const speaksLocale = stored.loaded && t.locale === readLocaleTag(stored.value)
  useEffect(() => {
    if (wasAsked || !speaksLocale) return
    wasAsked = true
    const seeds = {
      todo: { name: t('dashboard.tabs.starterTodo'), state: todo ?? {} },
      tasks: { name: t('dashboard.tabs.starterTasks'), state: tasks ?? {} },
      agentGraph,
    }
    // The next page tries again.
    app.ensureDashboardViews(seeds).catch(() => {})
  }, [speaksLocale, app, t, todo, tasks, agentGraph])
}
