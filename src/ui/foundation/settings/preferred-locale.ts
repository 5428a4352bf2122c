import { locales } from '#contract/messages/locales.ts'

/** The offered language that the person's browser prefers. */
export const [preferredLocale] = navigator.languages.flatMap(
  (language) => locales.find(({ tag }) => tag === language.split('-', 1)[0]) ?? [],
)
