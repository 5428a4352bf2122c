import { textsOf, type JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

declare module '#ui/foundation/routes/page-directory.ts' {
  interface PageSearches {
    dashboard: {
      /** A session that belongs to no task. */
      session?: string
      /** A view that takes the whole page. */
      seg?: 'automations' | 'insights'
      period?: string
      insightsFilters?: string[]
    }
  }
}

const segments = ['automations', 'insights'] as const

export default (raw: JsonRecord) => {
  const seg = segments.find((name) => name === raw.seg)
  const insightsFilters = textsOf(raw.insightsFilters)
  return {
    ...pickTexts(raw, 'session', 'period'),
    ...(seg && { seg }),
    ...(insightsFilters.length > 0 && { insightsFilters }),
  }
}
