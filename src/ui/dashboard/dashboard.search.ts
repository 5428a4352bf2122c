/*
 * Reads the dashboard's search values out of a raw JSON record and registers their type under
 * `dashboard` in `PageSearches`.
 */
import type { JsonRecord } from '#common/json/read.ts'
import { parseDashboardSearch, type DashboardSearch } from './page/dashboard-search.ts'

declare module '#ui/foundation/routes/page-directory.ts' {
  interface PageSearches {
    dashboard: DashboardSearch
  }
}

export default (raw: JsonRecord): DashboardSearch => parseDashboardSearch(raw)
