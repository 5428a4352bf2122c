/*
 * Lets agent tools look up settings, test a proposed change and store it. Lookups go through the
 * catalog entries for the listed adapters, minus those that count as unread, so an id outside that
 * set is unknown to search, check and write alike. `write` runs `checkChange` itself and goes on
 * only when the answer is `ready`, so an earlier check is never relied on. The change then goes
 * either to the person's window or straight to the settings writer, and a follow-up runs once it
 * is in place.
 */
import { parseJson } from '#common/json/read.ts'
import type { SettingApplyOutcome } from '#common/page-requests/page-requests.ts'
import type { RepositoriesScan } from '#common/repositories/catalog.ts'
import { notificationSwitchInForce } from '#common/settings/notification-preferences.ts'
import { searchTerms } from '#common/task-query/search-terms.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { findSetting, listSettings, settingLabel, settingScope, type NamedAdapter } from '#contract/settings/catalog.ts'
import type { SettingDefinition, SettingPlace, SettingsCatalogEntry } from '#contract/settings/definitions.ts'
import { isPlainTextSetting } from '#contract/settings/plain-text.ts'
import { isUnreadSetting } from '#contract/settings/unread-settings.ts'
import { validateSettingValue } from '#contract/settings/validate.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { describeSettingValueType } from './setting-types.ts'

export type SettingRefusal =
  | { status: 'not-applied'; reason: string; url: string }
  | { status: 'unknown'; id: string }
  | { status: 'place'; id: string; notChangeable: SettingPlace['notChangeable']; url: string }
  | { status: 'invalid'; id: string; reason: string; allowed: string; url: string }

interface SettingAddress {
  id: string
  /**
   * Set when the value is stored on the device of the window from which the person asks. Only that window can read it.
   */
  savedOn?: 'this device'
  url: string
}

type UnchangedSetting = SettingAddress & { status: 'unchanged'; value: unknown }

/**
 * With `ready`, `stored` is the raw stored text and `fromText` the value in force in words. The
 * two can differ: with nothing stored, `stored` is null while `fromText` shows the default.
 */
export type SettingCheck =
  | SettingRefusal
  | UnchangedSetting
  | (SettingAddress & { status: 'ready'; key: string; stored: string | null; fromText: string; needsApproval: boolean })

export type SettingFollowUpResult =
  | { kind: 'repositories-scan'; result: RepositoriesScan }
  | { kind: 'notification-matrix' }

export type SettingWrite =
  | SettingRefusal
  | UnchangedSetting
  | (SettingAddress & { status: 'changed'; from: unknown; to: unknown; followUp?: SettingFollowUpResult })

export interface SettingsToolsPort {
  /** The entries that hold the most words of the query, best first. An empty query finds all of them. */
  search(query: string): object[]
  /**
   * Answers the id as the catalog has it, or undefined when no entry fits.
   */
  findId(id: string): string | undefined
  checkChange(callerSessionId: string, id: string, value: unknown): SettingCheck
  write(callerSessionId: string, id: string, value: unknown): Promise<SettingWrite>
}

interface SettingsPortParts {
  db: Pick<AppDatabase, 'getSetting' | 'getSettingParsed'>
  settingsWriter: SettingsWriter
  listAdapters: () => NamedAdapter[]
  production: boolean
  scanRepositories: () => Promise<RepositoriesScan>
  /** The window in which the person talks to a chat of the side panel. */
  windowOf: (sessionId: string) => string | undefined
  applyInWindow: (request: {
    callerId: string
    settingId: string
    value: string
  }) => Promise<SettingApplyOutcome | null>
}

export const settingLink = (id: string): string => `orvane://settings/${id}`

/** The value as the person is shown it. */
export function settingValueText(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  if (value == null) return 'default'
  // JSON text is never blank, so 0 reads `0` and an empty list reads `[]`. Of the values that JSON
  // can hold, only an empty string falls through to `empty`.
  return (typeof value === 'string' ? value : JSON.stringify(value)) || 'empty'
}

export function createSettingsToolsPort(parts: SettingsPortParts): SettingsToolsPort {
  const { db, settingsWriter, listAdapters, production, windowOf } = parts
  // Built anew on each call, so a change in the listed adapters shows in the next lookup.
  const entries = () =>
    listSettings({ adapterIds: listAdapters().map(({ id }) => id), production }).filter(
      ({ id }) => !isUnreadSetting(id),
    )

  /** The value in force. Null when nothing is stored and the code that reads the setting brings its own default. */
  function valueInForce({ key, type, defaultValue, followUp }: SettingDefinition): unknown {
    // The helper gets a reader rather than one value, so it can look up further keys while it
    // decides.
    if (followUp === 'notification-matrix') return notificationSwitchInForce(key, (each) => db.getSettingParsed(each))
    // Must mirror how `write` stores: plain-text settings hold the bare string, all others hold
    // JSON.
    const stored = isPlainTextSetting(key) ? db.getSetting(key) : db.getSettingParsed(key)
    // A stored value that doesn't fit the type is passed over as if nothing were stored. `??`
    // replaces only a missing default, so a default of false or 0 stays.
    return stored !== undefined && validateSettingValue(type, stored) === null ? stored : (defaultValue ?? null)
  }

  // Writes nothing. The order matters: a place has no type to validate against, and only a valid
  // value is worth comparing with the current one.
  function checkChange(callerSessionId: string, askedId: string, value: unknown): SettingCheck {
    const entry = findSetting(entries(), askedId.trim())
    if (!entry) return { status: 'unknown', id: askedId }
    const { id } = entry
    const url = settingLink(id)
    if (entry.kind === 'place') return { status: 'place', id, notChangeable: entry.notChangeable, url }
    const reason = validateSettingValue(entry.type, value)
    if (reason) return { status: 'invalid', id, reason, allowed: describeSettingValueType(entry.type), url }

    // True only when the asking session has a window. Without one, a device preference is treated
    // like any other setting.
    const isOnDevice = settingScope(entry) === 'device-preferences' && windowOf(callerSessionId) !== undefined
    const current = valueInForce(entry)
    // For a device setting the backend can't tell what the window holds, so it never answers
    // `unchanged` here. `write` finds that out from the window's own answer.
    if (!isOnDevice && current === value) return { status: 'unchanged', id, value, url }
    return {
      status: 'ready',
      id,
      url,
      ...(isOnDevice && { savedOn: 'this device' }),
      key: entry.key,
      stored: db.getSetting(entry.key) ?? null,
      fromText: settingValueText(current),
      needsApproval: entry.risk === 'ask',
    }
  }

  // A repositories scan is awaited, so its result is part of the answer. Other kinds are only
  // named, and a setting without a follow-up gives undefined.
  async function followUpOf({ followUp: kind }: SettingDefinition): Promise<SettingFollowUpResult | undefined> {
    return kind === 'repositories-scan' ? { kind, result: await parts.scanRepositories() } : kind && { kind }
  }

  function describe(entry: SettingsCatalogEntry, adapters: NamedAdapter[]) {
    const { id, descriptionKey } = entry
    const label = settingLabel(entry, adapters, translateToEnglish)
    return { id, label, description: descriptionKey && translateToEnglish(descriptionKey) }
  }

  return {
    checkChange,
    findId: (id) => findSetting(entries(), id.trim())?.id,

    search(query) {
      const terms = searchTerms(query)
      const adapters = listAdapters()
      const scored = entries().map((entry) => {
        const described = describe(entry, adapters)
        // Kept apart from the description and synonyms, so that a hit in a name can rank higher.
        // Folded as a whole, since the terms are looked up as substrings.
        const names = foldLetters([entry.id, described.label, ...(entry.aliases ?? [])].join(' '))
        const synonyms = entry.synonymsKey && translateToEnglish(entry.synonymsKey)
        const words = foldLetters([names, described.description, synonyms].join(' '))
        // Counts how many different terms occur, not how often: a term found three times adds one.
        const count = (text: string) => terms.filter((term) => text.includes(term)).length
        return { entry, described, matched: count(words), named: count(names) }
      })
      // The floor is 1 once there is a term, so a query that matches nothing finds nothing instead
      // of every entry with a count of 0. With counts 2, 2 and 1, `most` is 2 and two entries
      // stay. An empty query has floor 0 and keeps all.
      const most = Math.max(...scored.map(({ matched }) => matched), Math.min(terms.length, 1))
      // Entries with equal name hits keep the catalog's order, since the sort is stable.
      return scored
        .filter(({ matched }) => matched === most)
        .sort((one, other) => other.named - one.named)
        .map(({ entry, described }) => ({
          ...described,
          ...(entry.kind === 'place'
            ? { notChangeable: entry.notChangeable }
            : {
                value: valueInForce(entry),
                default: entry.defaultValue,
                allowed: describeSettingValueType(entry.type),
                needsApproval: entry.risk === 'ask' || undefined,
              }),
          url: settingLink(entry.id),
        }))
    },

    async write(callerSessionId, askedId, value) {
      const check = checkChange(callerSessionId, askedId, value)
      if (check.status !== 'ready') return check
      const { id, key, url, savedOn } = check
      // The cast holds because `ready` is never given for a place or an unknown id, and nothing is
      // awaited since the check.
      const entry = findSetting(entries(), id) as SettingDefinition
      const callerId = windowOf(callerSessionId)
      let from = valueInForce(entry)
      // A device value has to go this way, as only the window can store it. A setting of risk
      // `auto` does so whenever there is a window; the rest are written below.
      if (callerId && (savedOn || entry.risk === 'auto')) {
        // The window applies it, and offers the person to undo it.
        const outcome = await parts.applyInWindow({ callerId, settingId: id, value: JSON.stringify(value) })
        // Covers both a window that gave no answer (null) and one that declined, whose own reason
        // is passed on if it has one.
        if (!outcome?.applied) {
          const reason = outcome?.reason ?? "The user's window did not answer, so nothing was changed. Tell the user."
          return { status: 'not-applied', reason, url }
        }
        // The window's report replaces the backend's idea of the old value. Where parsing gives
        // undefined, the text itself is kept.
        const previous = parseJson(outcome.previous)
        from = previous === undefined ? outcome.previous : previous
        // Returns before the follow-up, since nothing changed.
        if (from === value) return { status: 'unchanged', id, value, savedOn, url }
      } else if (value === null && entry.type.kind === 'path') {
        // Null clears a path: with no stored row, `valueInForce` falls back to the default.
        settingsWriter.delete(key)
      } else {
        // A plain-text value is stored without quotes, so `main` stays `main` and doesn't become
        // `"main"`.
        settingsWriter.set(key, isPlainTextSetting(key) && typeof value === 'string' ? value : JSON.stringify(value))
      }
      return { status: 'changed', id, from, to: value, savedOn, url, followUp: await followUpOf(entry) }
    },
  }
}
