/*
 * Turns the outcome of a setting change into what an agent reads: a record, or a ToolError whose
 * sentence says why the change was refused and, where known, where the user finds the setting.
 */
import type { SettingFollowUpResult, SettingRefusal, SettingWrite } from '../ports/settings/settings-port.ts'
import { ToolError } from '../tool-error.ts'

const whyNotChangeable = {
  action: 'it offers actions and holds no value',
  secret: 'it holds secrets, which only the user enters',
  complex: 'its value is edited on a page of its own',
}

export function settingRefusalText(refusal: SettingRefusal): string {
  // Not each refusal has a url. The link starts with a space so that it can be appended to a
  // sentence, and is empty otherwise.
  const link = 'url' in refusal ? ` The user finds it at ${refusal.url}` : ''
  switch (refusal.status) {
    case 'not-applied':
      return `${refusal.reason}${link}`
    case 'unknown':
      return `No setting has the id ${refusal.id}. Find it with settings_search (query: "…"), then pass the id it lists.`
    case 'place':
      return `${refusal.id} can be opened but not set here: ${whyNotChangeable[refusal.notChangeable]}.${link}`
    case 'invalid':
      return `${refusal.id} ${refusal.reason}. Allowed: ${refusal.allowed}.${link}`
  }
}

/** The record of a changed setting. A refused change is thrown as an error. */
export function settingChangeRecord(write: SettingWrite): object {
  // Has to come before the throw below, which takes a status other than changed for a refusal.
  if (write.status === 'not-applied') return write
  if (write.status === 'unchanged') {
    const { id, value, savedOn, url } = write
    return { id, unchanged: true, value, savedOn, url }
  }
  if (write.status !== 'changed') throw new ToolError(settingRefusalText(write), 'badValue')
  const { id, from, to, savedOn, url, followUp } = write
  return { id, changed: { [id]: { from, to } }, savedOn, url, followUp: followUp && followUpRecord(followUp) }
}

function followUpRecord(followUp: SettingFollowUpResult): object {
  if (followUp.kind !== 'repositories-scan') return followUp
  const { added, scannedFolder, nothingToScan } = followUp.result
  const count = added === 1 ? '1 repository' : `${added} repositories`
  // Optional fields are spread in only when they say something: added 0 gives no hint, 1 gives "1
  // repository", 3 gives "3 repositories".
  return {
    kind: followUp.kind,
    added,
    ...(scannedFolder !== null && { scannedFolder }),
    ...(nothingToScan && { nothingToScan }),
    ...(added > 0 && { hint: `Orvane added ${count} found in the folder. Tell the user.` }),
  }
}
