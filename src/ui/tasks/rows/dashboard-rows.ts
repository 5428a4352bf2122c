import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { DashboardTaskRow } from './task-rows.ts'

/** All tasks of this window, written in one place. Missing until tasks and sessions were read. */
export const dashboardRows = createPageValue<readonly DashboardTaskRow[] | undefined>(undefined)

export const useDashboardRows = (): readonly DashboardTaskRow[] | undefined => usePageValue(dashboardRows)
