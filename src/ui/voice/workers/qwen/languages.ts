/** The names that the model gives to languages in its answers, by code. */
const languageNames: Readonly<Record<string, string>> = {
  ar: 'Arabic',
  cs: 'Czech',
  da: 'Danish',
  de: 'German',
  el: 'Greek',
  en: 'English',
  es: 'Spanish',
  fa: 'Persian',
  fi: 'Finnish',
  fil: 'Filipino',
  fr: 'French',
  hi: 'Hindi',
  hu: 'Hungarian',
  id: 'Indonesian',
  it: 'Italian',
  ja: 'Japanese',
  ko: 'Korean',
  mk: 'Macedonian',
  ms: 'Malay',
  nl: 'Dutch',
  pl: 'Polish',
  pt: 'Portuguese',
  ro: 'Romanian',
  ru: 'Russian',
  sv: 'Swedish',
  th: 'Thai',
  tr: 'Turkish',
  vi: 'Vietnamese',
  yue: 'Cantonese',
  zh: 'Chinese',
}

export const nameLanguage = (code: string): string | undefined =>
  Object.hasOwn(languageNames, code) ? languageNames[code] : undefined

/** All headers that the model writes before the text, for telling an unfinished header from text. */
export const headerTexts: ReadonlySet<string> = new Set([
  'language',
  'language None',
  ...Object.values(languageNames).map((name) => `language ${name}`),
])
