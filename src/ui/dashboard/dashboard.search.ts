import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

declare module '#ui/foundation/routes/page-directory.ts' {
  interface PageSearches {
    /** A session that belongs to no task. */
    dashboard: { session?: string }
  }
}

export default (raw: JsonRecord) => pickTexts(raw, 'session')
