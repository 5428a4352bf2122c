import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

export interface ActionsSettingsSearch {
  /** The action that is edited; `new` for one that is to be added. */
  action?: string
}

const readActionsSettingsSearch = (raw: JsonRecord): ActionsSettingsSearch => pickTexts(raw, 'action')
export default readActionsSettingsSearch
