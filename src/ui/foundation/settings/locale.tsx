import { createContext, useContext, useEffect, useMemo, useReducer, useState, type ReactNode } from 'react'
import type { MessageCatalog } from '#contract/messages/catalog.ts'
import { loadLocale, readLocaleTag, type LocaleTag } from '#contract/messages/locales.ts'
import { createTranslator, translateToEnglish, type Translator } from '#contract/messages/translator.ts'
import { settings } from '#contract/settings/values.ts'
import { useBackendClient } from '../client/backend-client.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import { rememberStartingLine } from '../start/starting-line.ts'
import { useSetSetting, useSettingWithLocal } from './app-settings.ts'
import { preferredLocale } from './preferred-locale.ts'

interface Locale {
  locale: LocaleTag
  /** The texts that replace the English ones. */
  translations: MessageCatalog
  setLocale(locale: LocaleTag): void
  translate: Translator
}

const LocaleContext = createContext<Locale>({
  locale: 'en',
  translations: {},
  setLocale: () => {},
  translate: translateToEnglish,
})

let pageTranslator = translateToEnglish

/** Texts for code outside of components, which ask for each text when they show it. Components use `useTranslation`. */
export const translate: Translator = Object.defineProperty(
  ((key, ...values) => pageTranslator(key, ...values)) as Translator,
  'locale',
  { get: () => pageTranslator.locale },
)

/** `const t = useTranslation()`, then `t('common.close')`; `t.locale` goes to the formatting of numbers and dates. */
export const useTranslation = (): Translator => useContext(LocaleContext).translate

export const useLocale = (): Omit<Locale, 'translate'> => useContext(LocaleContext)

/** Keeps the page in the person's language. English until another one's texts are there. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const { key } = settings['general.language']
  const { value, loaded, error } = useSettingWithLocal(key)
  // Who isn't signed in is told so, and the setting can't be read.
  const stored = error && !loaded ? preferredLocale?.tag : value
  const { mutate } = useSetSetting()
  const [{ overrides, translate }, setActive] = useState({ overrides: {} as MessageCatalog, translate: pageTranslator })

  const { events } = useBackendClient()
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0)

  useEffect(() => {
    let isCurrent = true
    const stopWaiting = events.onReconnect?.(() => {
      if (readLocaleTag(stored) !== pageTranslator.locale) tryAgain()
    })
    const load = async () => {
      const active = await loadLocale(stored)
      if (!isCurrent) return
      pageTranslator = createTranslator(active)
      document.documentElement.lang = active.locale
      setActive({ overrides: active.overrides, translate: pageTranslator })
      if (loaded) rememberStartingLine(pageTranslator)
    }
    logFailure('loading texts', load())
    return () => {
      isCurrent = false
      stopWaiting?.()
    }
  }, [stored, loaded, attempt, events])

  const context = useMemo<Locale>(
    () => ({
      locale: translate.locale,
      translations: overrides,
      setLocale(locale) {
        mutate({ key, value: JSON.stringify(locale) })
        // Its texts may have failed to load, and the setting be this language already.
        if (locale !== translate.locale) tryAgain()
      },
      translate,
    }),
    [overrides, translate, key, mutate],
  )
  return <LocaleContext value={context}>{children}</LocaleContext>
}
