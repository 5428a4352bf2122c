/*
 * Keeps the language of provider error texts in step with the `locale` setting, once at the start
 * and then after each change of settings, until the returned function is called.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { loadLocale, readLocaleTag, type LocaleTag } from '#contract/messages/locales.ts'

/** Loads the texts of provider errors in the person's language. For English nothing needs loading. */
export function followMessageLanguage({
  db,
  events,
  logger,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
}): () => void {
  // An English start therefore returns from `follow` at once, while a later change back to English
  // is loaded like any other.
  let current: LocaleTag = 'en'

  async function load(tag: LocaleTag) {
    const { setMessageLocale } = await import('#backend/providers/clients/foundation/localize-message.ts')
    const locale = await loadLocale(tag)
    // Loads can overlap and end in any order. A language that was replaced while it loaded must
    // not overwrite the newer one.
    if (tag === current) setMessageLocale(locale)
  }

  function follow() {
    const tag = readLocaleTag(db.getSetting('locale'))
    if (tag === current) return
    current = tag
    load(tag).catch((err: unknown) => logger.warn('the texts of the language could not be loaded', { err }))
  }

  follow()
  events.on('settings-changed', follow)
  return () => void events.off('settings-changed', follow)
}
