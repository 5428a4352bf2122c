import { headerTexts } from './languages.ts'

export const asrTextMarker = '<asr_text>'
const endings = /<\|endoftext\|>|<\|im_end\|>/g

export interface SpokenAnswer {
  text: string
  /** The language as the model names it; empty when the request named one. */
  language: string
  noSpeech: boolean
}

const clean = (text: string): string => text.replaceAll(asrTextMarker, '').replace(/\s+/g, ' ').trim()

const answerWith = (text: string, language: string): SpokenAnswer => ({ text, language, noSpeech: text === '' })

/**
 * Parses the model's output: `language English<asr_text>Hello`, or the text alone when the request named the language.
 */
export function readAnswer(output: string, isForced: boolean): SpokenAnswer {
  const answer = output.replace(endings, '').trim()
  const marker = answer.indexOf(asrTextMarker)
  const header = marker < 0 ? '' : answer.slice(0, marker).trim()
  const rest = marker < 0 ? answer : answer.slice(marker + asrTextMarker.length)
  if (isForced) return answerWith(clean(headerTexts.has(header) ? rest : answer), '')
  if (marker < 0) return answerWith(headerTexts.has(answer) ? '' : clean(answer), '')
  const language = header.replace(/^language\s*/, '')
  if (language.toLowerCase() === 'none') return answerWith('', language)
  return answerWith(clean(rest), language)
}

const toWords = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []
const fewestEchoed = 4

/**
 * Whether the model only repeats the context that it was given, as it may do when nothing was said. A few equal words
 * can be meant.
 */
export function echoesContext(text: string, context: string): boolean {
  const words = toWords(text)
  return words.length >= fewestEchoed && ` ${toWords(context).join(' ')} `.includes(` ${words.join(' ')} `)
}

/** Whether the output so far is only the beginning of the header before the text. */
export const isPartOfHeader = (output: string): boolean => {
  const answer = output.replace(endings, '').trim()
  return answer === '' || [...headerTexts].some((header) => header.startsWith(answer))
}
