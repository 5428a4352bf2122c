import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

export interface RemoteEnvironmentsSearch {
  /** The saved connection that is shown in place of the lists. */
  host?: string
  /** The kind of connection that is added. */
  add?: string
}

const readRemoteEnvironmentsSearch = (raw: JsonRecord): RemoteEnvironmentsSearch => {
  const { host, add } = pickTexts(raw, 'host', 'add')
  return host ? { host } : add ? { add } : {}
}
export default readRemoteEnvironmentsSearch
