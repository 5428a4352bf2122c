import { destressed, functionWords } from './speech-words.ts'

/** A part of an utterance: a word, or what stands between words. */
export interface SpokenEntry {
  /** The word in upper case; missing for marks and spaces. */
  word?: string
  phonemes: string
}

const stress = /ˈ/g
const startsWithVowel = (phonemes: string) => /^[ˈˌ]?[AIOQWYaiuæɐɑɔəɛɜɪʊʌᵻ]/.test(phonemes)

/** Gives short words such as "the" their weak form, without stress, unless they stand alone or at the end. */
export function applyFunctionWordForms(entries: readonly SpokenEntry[]): SpokenEntry[] {
  const words = entries.filter(({ word }) => word !== undefined)
  const following = new Map(words.map((entry, index) => [entry, words[index + 1]]))
  return entries.map((entry) => {
    const { word } = entry
    if (word === undefined) return entry
    if (words.length > 1 && destressed.has(word)) return { word, phonemes: entry.phonemes.replace(stress, '') }
    const forms = Object.hasOwn(functionWords, word) ? functionWords[word] : undefined
    if (!forms) return entry
    const next = following.get(entry)
    if (!next) return { word, phonemes: forms.strong }
    return { word, phonemes: word === 'THE' && startsWithVowel(next.phonemes) ? 'ði' : forms.weak }
  })
}
