import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

declare module '#ui/foundation/routes/page-directory.ts' {
  interface PageSearches {
    /**
     * `from`: the session whose agent and folder the form begins with. With an `agent`, the new session goes on from that
     * conversation, with this agent and `account`.
     */
    dashboard: { session?: string; from?: string; agent?: string; account?: string }
  }
}

export default (raw: JsonRecord) => pickTexts(raw, 'session', 'from', 'agent', 'account')
