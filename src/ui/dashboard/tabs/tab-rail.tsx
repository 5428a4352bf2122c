import { railSizes } from '#contract/settings/choices.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { DashboardSegmentButtons } from '#ui/shell/frame/tabs/segment-buttons.tsx'
import { TabStrip } from './tab-strip.tsx'
import styles from './tabs.module.css'

/** The tabs at the side of the dashboard, for those who would rather have them there than in the top bar. */
export function TabRail() {
  const [size] = useChoiceSetting('dashboard.railSize', railSizes, 'large')
  return (
    <div data-size={size} className={styles.rail}>
      <TabStrip orientation="vertical" rail={size} />
      <DashboardSegmentButtons tabStyle="plain" />
    </div>
  )
}
