/*
 * Loads the locale that the `locale` setting names and puts a translator for it into the shared
 * shell state. One load starts at once and another after every settings change, and a failed load
 * is logged while the old texts stay.
 */
import { loadLocale } from '#contract/messages/locales.ts'
import { createTranslator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { Events } from '#platform/events.ts'
import type { DesktopShellState } from '../windows/shell-state.ts'

export interface FollowedLanguageOptions {
  root: Pick<BackendRoot, 'db' | 'events'>
  state: DesktopShellState
  logger: ScopedLogger
}

/** Keeps the desktop's texts in the language of the settings. Answers how to hear that they are in another one now. */
export function followLanguage({ root, state, logger }: FollowedLanguageOptions): (listener: () => void) => () => void {
  const events = new Events<{ changed: [] }>()
  const read = async () => {
    const locale = await loadLocale(root.db.getSetting('locale'))
    // Any setting may have changed, so listeners are told only when the locale itself differs.
    if (locale.locale === state.appMenuTranslation.locale) return
    state.appMenuTranslation = createTranslator(locale)
    events.emit('changed')
  }
  const follow = () =>
    void read().catch((err: unknown) => logger.warn('the texts of the language could not be loaded', { err }))
  // The load is awaited, so a listener added directly after `followLanguage` returns still hears
  // of the first swap.
  follow()
  root.events.on('settings-changed', follow)
  return (listener) => events.on('changed', listener)
}
