/*
 * Passes the flow's props on to `TabStrip` unchanged.
 */
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { TabStrip } from './tab-strip.tsx'

export default function DashboardTabStrip(props: FlowProps['dashboard-tab-strip']) {
  return <TabStrip {...props} />
}
