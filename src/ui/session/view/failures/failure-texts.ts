/*
 * Turns failures into sentences for the person. For a prompt that wasn't sent, the specific causes
 * are tried before the general ones and the first match gives the text, so the order of the checks
 * matters. A refused change between chat and terminal is looked up by its reason, and yields null
 * when the reason has no text.
 */
import { finiteNumberOf, textOf } from '#common/json/read.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'
import { byteSize } from '#ui/session/byte-size.ts'
import { failureData, isFailure, isWordedForPeople } from '#ui/work/agents/error-kinds.ts'
import { orgBlockedTitles } from '#ui/work/agents/organisation.ts'

/** The message for a prompt that could not be sent. `restored`: the prompt is in the composer again. */
export function sendFailureMessage(error: unknown, t: Translator, name: string, restored: boolean): string {
  const blocked = orgBlockedTitles(t, error)
  if (blocked) return blocked
  if (isFailure(error, 'accountLocked')) return t('agentAccounts.locked.sendBlocked', { name })
  if (isFailure(error, 'accountRemoving')) return t('agent.error.accountRemoving')
  // Without a name in the failure's data this is empty, and the later checks decide.
  const attachment = textOf(failureData(error, 'attachmentMissing')?.name)
  if (attachment) return t('composer.attachment.missing', { name: attachment })
  const refused = errorDataOf(error)
  if (refused.reason === 'too_large') {
    // A size that isn't a finite number counts as 0, so the sentence still has both figures.
    const [size, limit] = [refused.bytes, refused.limit].map((bytes) => byteSize(t, finiteNumberOf(bytes) ?? 0))
    return t('chat.sendFailed.tooLarge', { size: size!, limit: limit! })
  }
  if (isWordedForPeople(error)) return error.message
  return t(restored ? 'chat.sendFailed.message' : 'chat.sendFailed.messageKept')
}

/** Why a session can't change between chat and terminal. */
export interface StrategySwitchReason {
  reason?: 'history-missing' | 'no-task' | 'unsupported' | 'launch-failed' | (string & {})
  /** The session was stopped during the change. */
  stopped?: boolean
  detail?: string
}

export function strategySwitchUnavailableText(given: StrategySwitchReason | undefined, t: Translator): string | null {
  // With nothing given, the reason is launch-failed and the session counts as not stopped.
  const { reason = 'launch-failed', stopped = false, detail } = given ?? {}
  if (reason === 'launch-failed') {
    const key = stopped ? 'stopped' : 'launchFailed'
    return detail
      ? t(`session.strategySwitchUnavailable.${key}Detail`, { detail })
      : t(`session.strategySwitchUnavailable.${key}`)
  }
  const keys: Record<string, PlainMessageKey> = {
    'history-missing': stopped
      ? 'session.strategySwitchUnavailable.historyMissingStopped'
      : 'session.strategySwitchUnavailable.historyMissing',
    'no-task': 'session.strategySwitchUnavailable.noTask',
    unsupported: 'session.strategySwitchUnavailable.unsupported',
  }
  // The reason can be any string, so only own keys count: a plain lookup of toString would find an
  // inherited function. An unlisted reason gives null.
  return Object.hasOwn(keys, reason) ? t(keys[reason]!) : null
}
