/*
 * Serves the reading, writing and clearing of stored settings. Reads go straight to the database,
 * while changes go through settingsWriter. A write is checked first and throws an invalid_setting
 * error before anything is stored.
 */
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { parseJson } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { listSettings } from '#contract/settings/catalog.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { validateSettingValue } from '#contract/settings/validate.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

const maxKeyLength = 256
/**
 * Compared with String.length, so this counts UTF-16 units and not bytes.
 */
const maxTextLength = 4 * 1024 * 1024

export const createSettingsHandlers = ({
  db,
  settingsWriter,
  launching,
}: Pick<BackendServices, 'db' | 'settingsWriter' | 'launching'>) =>
  ({
    getSettings: () => db.getSettings(),
    setSetting(key, value) {
      // The adapter ids are collected anew for each write, so the catalogue is built for the
      // adapters known at that moment.
      checkSetting(key, value, [...launching.getAdapterMap().keys()])
      settingsWriter.set(key, key === customAgentsKey ? launching.customAgents.prepareWrite(value) : value)
    },
    // A key that isn't a string is ignored without an error.
    clearSetting(key) {
      if (typeof key === 'string') settingsWriter.delete(key)
    },
  }) satisfies HandlerSet<'app'>

/**
 * Checks a setting. Pages also store things that the catalogue of settings doesn't know; for those only the form is
 * checked.
 */
function checkSetting(key: string, text: string, adapterIds: string[]): void {
  const isText = typeof key === 'string' && key !== '' && typeof text === 'string'
  if (!isText || key.length > maxKeyLength || text.length > maxTextLength) throw refuse('A setting is a key and a text')
  // Plain text settings skip JSON parsing, so their text needs no quotes.
  const value = isPlainTextSetting(key) ? text : parseJson(text)
  if (value === undefined) throw refuse(`${key} must be JSON text`)
  const setting = listSettings({ adapterIds, production: false }).find(
    (entry) => entry.kind === 'value' && entry.key === key,
  )
  // A key without a catalogue entry gets no reason, and so passes whatever its parsed value is.
  const reason = setting?.kind === 'value' ? validateSettingValue(setting.type, value) : null
  if (reason) throw refuse(`${setting?.id} ${reason}`)
}

const refuse = (message: string) => new CodedError('invalid_setting', message, { kind: 'invalid' })
