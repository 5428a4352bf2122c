import { translateToEnglish, type Translator } from '#contract/messages/translator.ts'

const keys = [
  'dashboard.insights.coverage.contextUnknown',
  'dashboard.insights.coverage.costUnknown',
  'dashboard.insights.coverage.endInferred',
  'dashboard.insights.coverage.incomplete',
  'dashboard.insights.coverage.lengthUnknown',
  'dashboard.insights.coverage.startUnknown',
  'dashboard.insights.coverage.tokensUnknown',
  'dashboard.insights.coverage.toolAnswersUnknown',
] as const

const keysByPattern = new Map(keys.map((key) => [translateToEnglish(key, { part: '#', whole: '#' }), key]))

/** The back end says in English what is missing, as agents read it too. Here it is said in the language of the page. */
export function translateCoverage(t: Translator, text: string): string {
  const key = keysByPattern.get(text.replaceAll(/\d+/g, '#'))
  const [part = '', whole = ''] = text.match(/\d+/g) ?? []
  return key ? t(key, { part, whole }) : text
}
