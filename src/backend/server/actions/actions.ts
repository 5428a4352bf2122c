/*
 * Reads, edits and writes the actions setting, and reports what changed. Both editing methods pass
 * a function to `edit`, which applies it to a fresh read, stores the result and then tracks each
 * change. No copy is kept between calls, so the stored setting is the only state.
 */
import { isDeepStrictEqual } from 'node:util'
import {
  actionsSettingKey,
  listActions,
  parseActionsSetting,
  type ActionChange,
  type ActionsSetting,
} from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { applyActionEdit, applyActionSave, type ActionEditResult, type UncheckedActionEdit } from './action-edits.ts'
import { summarizeActionEdit } from './action-summary.ts'

/**
 * Manages the saved prompts. Each edit begins with the stored setting, so that two windows don't undo each other's
 * changes.
 */
export interface Actions {
  list(): PromptPreset[]
  /**
   * Takes unchecked input and throws when it is no valid action.
   */
  save(definition: unknown): { changes: ActionChange[] }
  mutate: (edit: UncheckedActionEdit) => { changes: ActionChange[] }
}

interface ActionsOptions {
  db: Pick<AppDatabase, 'getSettingParsed'>
  settingsWriter: Pick<SettingsWriter, 'set'>
  telemetry: Telemetry | undefined
}

export function createActions({ db, settingsWriter, telemetry }: ActionsOptions): Actions {
  const read = () => parseActionsSetting(db.getSettingParsed(actionsSettingKey))

  function edit(apply: (setting: ActionsSetting) => ActionEditResult) {
    const before = read()
    // A refused edit throws here, before anything is written or tracked.
    const { next, changes } = apply(before)
    // An edit without effect, such as restoring a default that was never overridden, isn't
    // written. Its changes are still returned and tracked.
    if (!isDeepStrictEqual(next, before)) settingsWriter.set(actionsSettingKey, JSON.stringify(next))
    for (const change of telemetry ? changes : []) {
      const isWritten = change.operation === 'created' || change.operation === 'updated'
      // Looks in `next`, because a created action doesn't exist in `before`. Deleted and restored
      // actions are reported without a definition.
      const definition = isWritten ? listActions(next).find(({ id }) => id === change.id) : undefined
      telemetry?.track('actionEdited', summarizeActionEdit(change, definition, next))
    }
    return { changes }
  }

  return {
    list: () => listActions(read()),
    save: (definition) => edit((setting) => applyActionSave(setting, definition)),
    mutate: (mutation) => edit((setting) => applyActionEdit(setting, mutation)),
  }
}
