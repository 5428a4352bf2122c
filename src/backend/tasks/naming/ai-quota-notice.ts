/*
 * Watches the failures of model calls and stores a notice in the settings when one carries a
 * quota. `observe` returns at once, while the lookup of organization and credits goes on behind
 * it. A key for the credit period, kept in memory and in the stored notice, prevents a second
 * notice for the same period.
 */
import { areCreditsUsedUp } from '#common/account/account.ts'
import { recordOf } from '#common/json/read.ts'
import type { AiCreditsService } from '#backend/account/ai-credits.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { QuillmereApiError } from '#backend/sync/ai/model-session.ts'
import type { TaskParts } from '../service/task-parts.ts'

const noticeKey = 'ai.quotaNotice'

interface NoticeParts extends Pick<TaskParts, 'db' | 'events' | 'logger'> {
  settings: SettingsWriter
  aiCredits: Pick<AiCreditsService, 'getAiCredits' | 'invalidate'>
  getOrgId: () => Promise<string | null | undefined>
}

/** Tells the person that the maker's models refuse their calls, once for each period of their credits. */
export function recordAiQuotaNotice({ db, events, logger, settings, aiCredits, getOrgId }: NoticeParts) {
  // Refusals that arrive during a check start no second one, which could otherwise pass the key
  // comparison before the first has written.
  let isChecking = false
  let lastCycleKey: string | undefined

  async function raiseNotice(quota: NonNullable<QuillmereApiError['quota']>): Promise<void> {
    const orgId = await getOrgId()
    if (!orgId) return logger.debug('no active organization; cannot raise ai quota notice')
    const credits = await aiCredits.getAiCredits(orgId)
    if (credits && !areCreditsUsedUp(credits)) {
      logger.warn('denied while credits remain', { quotaId: quota.id, own: credits.own, shared: credits.shared })
    }
    const observedAt = new Date().toISOString()
    // The key is a day: a reset at 2027-02-01T00:00:00Z gives 2027-02-01. Without a reset time the
    // current UTC day serves, so the next day counts as a new period.
    const cycleKey = (credits?.resetsOn ?? observedAt).slice(0, 10)
    // The stored key is compared too, because `lastCycleKey` is empty after a restart.
    if (cycleKey !== lastCycleKey && recordOf(db.getSettingParsed(noticeKey))?.cycleKey !== cycleKey) {
      settings.set(noticeKey, JSON.stringify({ cycleKey, observedAt, acknowledged: false }))
      const { used, limit } = credits?.own ?? quota
      logger.info('ai quota exhausted', { cycleKey, used, limit })
    }
    lastCycleKey = cycleKey
  }

  return {
    /** Checks the failure of a model call. Never fails. */
    observe(this: void, outcome: unknown): void {
      if (!(outcome instanceof QuillmereApiError) || !outcome.quota) return
      // Drops the credits first, so that `raiseNotice` doesn't judge by figures from before the
      // refusal.
      aiCredits.invalidate()
      events.emit('ai-credits-changed', {})
      if (isChecking) return
      isChecking = true
      void raiseNotice(outcome.quota)
        .catch((err: unknown) => logger.warn('ai quota notice processing failed', { err }))
        .finally(() => (isChecking = false))
    },
  }
}
