/*
 * Applies a setting that an agent asked to change, answers the request and offers the person an
 * Undo. The value in force is read first, since it serves as the answer's previous value, as the
 * rollback when the answer comes too late, and as what Undo restores. The write comes before the
 * answer, so that a failed write can be reported; a refused answer therefore means writing the old
 * value back.
 */
import type { SettingApplyOutcome, SettingApplyRequest } from '#common/page-requests/page-requests.ts'
import { parseJson } from '#common/json/read.ts'
import { notificationSwitchInForce } from '#common/settings/notification-preferences.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { findSetting, settingLabel, type NamedAdapter } from '#contract/settings/catalog.ts'
import type { SettingDefinition } from '#contract/settings/definitions.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { readSettingsBeside, type StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { settingsEntriesForChannel } from '#ui/foundation/settings/settings-entries.ts'

export interface ApplyContext {
  app: BackendClient['app']
  t: Translator
  adapters: readonly NamedAdapter[]
  /** Stores JSON text where this window keeps the setting. */
  store: (setting: StoredSetting) => Promise<unknown>
  /** Brings the setting's default back there. */
  clear: (key: string) => Promise<unknown>
  /** Whether the back end took the answer. */
  answer: (outcome: SettingApplyOutcome) => Promise<boolean>
}

/**
 * Only entries of the kind "value" can be changed this way; an unknown id and any other kind get
 * the same refusal.
 */
export async function answerSettingApply(context: ApplyContext, request: SettingApplyRequest): Promise<void> {
  const entry = findSetting(settingsEntriesForChannel(context.adapters), request.settingId)
  if (entry?.kind === 'value') return applySettingWithUndo(context, entry, request)
  await context.answer({ applied: false, reason: `This window has no setting ${request.settingId} to change.` })
}

/**
 * A notification switch takes its value from the matrix, other settings from their own key.
 * Without a value the default counts, and null stands for a setting that has no default.
 */
function currentSettingValue({ key, followUp, defaultValue }: SettingDefinition, read: (key: string) => unknown) {
  const value = followUp === 'notification-matrix' ? notificationSwitchInForce(key, read) : read(key)
  return value === undefined ? (defaultValue ?? null) : value
}

async function applySettingWithUndo(context: ApplyContext, entry: SettingDefinition, request: { value: string }) {
  const { app, t, adapters, answer } = context
  const { key, type } = entry
  function write(value: string) {
    // Null asks for the default, unless it is one of the choices: a setting of plain text would keep the word.
    const isDefault = value === 'null' && !(type.kind === 'enum' && type.nullable)
    return isDefault ? context.clear(key) : context.store({ key, value })
  }

  const requested = parseJson(request.value)
  // When parseJson yields nothing, the request means the default. With a default of true, an
  // unreadable value gives true.
  const to = requested === undefined ? (entry.defaultValue ?? null) : requested
  let from: unknown
  try {
    from = currentSettingValue(entry, await readSettingsBeside(app, key))
    if (to !== from) await write(JSON.stringify(to))
  } catch (err) {
    // Covers a failed read as well as a failed write, and no toast follows.
    await answer({ applied: false, reason: errorMessage(err) })
    return
  }

  const previous = JSON.stringify(from)
  const isAccepted = await answer({ applied: true, previous })
  // Nothing was written, so there is nothing to roll back, announce or undo.
  if (to === from) return
  if (!isAccepted) {
    // The agent was told that nothing changed.
    await write(previous).catch(() => {})
    return
  }
  const label = settingLabel(entry, adapters, t)
  // Goes through the same write, so a previous value of "null" clears the key where null means the
  // default.
  const undo = () =>
    write(previous).catch((cause: unknown) => toast.error({ title: t('settings.undoFailed', { label }), cause }))
  toast.success({
    title: t('settings.applied', { label, from: formatValue(t, from), to: formatValue(t, to) }),
    actions: [{ label: t('common.undo'), effect: 'in-place', onClick: undo }],
  })
}

function formatValue(t: Translator, value: unknown): string {
  if (typeof value === 'boolean') return t(value ? 'approvals.value.settingOn' : 'approvals.value.settingOff')
  if (value === null) return t('approvals.value.settingDefault')
  // Only an empty string falls through to the last text: the number 0 has become "0" by then.
  return (typeof value === 'string' ? value : JSON.stringify(value)) || t('approvals.value.settingEmpty')
}
