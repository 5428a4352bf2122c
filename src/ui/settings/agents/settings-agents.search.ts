import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

/** What the page shows in place of its lists: at most one of them. */
export interface AgentsSettingsSearch {
  /** An agent that Orvane knows. */
  agent?: string
  /** An agent of the person's own, by the id of its server; `new` for one that is to be added. */
  custom?: string
  /** `new` for one that is to be made. */
  preset?: string
}

export default function readAgentsSettingsSearch(raw: JsonRecord): AgentsSettingsSearch {
  const [first] = Object.entries(pickTexts(raw, 'agent', 'custom', 'preset'))
  return Object.fromEntries(first ? [first] : [])
}
