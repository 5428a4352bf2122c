/*
 * Turns text into the phoneme signs of the voice model. The text is normalized and cut into
 * tokens; each token becomes words or a mark; each word is looked up, or built from parts or
 * letters if the lookup fails. The weak forms of function words come after that, because they
 * depend on the next word, and joining comes last. The lookup is passed in, so the rules here
 * don't depend on where the dictionary comes from.
 */
import { applyFunctionWordForms, type SpokenEntry } from './function-words.ts'
import { readDecade, readNumber, readOrdinal } from './numbers.ts'
import { normalizeSpeechText } from './speech-text.ts'
import { ownWords, spellWord } from './speech-words.ts'

/** Looks an upper-case word up in the dictionary. */
export type FindSounds = (word: string) => string | undefined

const consonants: Readonly<Record<string, string>> = {
  B: 'b',
  CH: 'ʧ',
  D: 'd',
  DH: 'ð',
  F: 'f',
  G: 'ɡ',
  HH: 'h',
  JH: 'ʤ',
  K: 'k',
  L: 'l',
  M: 'm',
  N: 'n',
  NG: 'ŋ',
  P: 'p',
  R: 'ɹ',
  S: 's',
  SH: 'ʃ',
  T: 't',
  TH: 'θ',
  V: 'v',
  W: 'w',
  Y: 'j',
  Z: 'z',
  ZH: 'ʒ',
}
/** The dictionary's diphthongs, for each of which the voice model has one sign. */
const vowels: Readonly<Record<string, string>> = {
  AA: 'ɑ',
  AE: 'æ',
  AH: 'ʌ',
  AO: 'ɔ',
  AW: 'W',
  AY: 'I',
  EH: 'ɛ',
  ER: 'ɜɹ',
  EY: 'A',
  IH: 'ɪ',
  IY: 'i',
  OW: 'O',
  OY: 'Y',
  UH: 'ʊ',
  UW: 'u',
}
/**
 * AH and ER sound different without stress; other vowels keep their sign.
 */
const unstressedVowels: Readonly<Record<string, string>> = { AH: 'ə', ER: 'əɹ' }
const stressMarks: Readonly<Record<string, string>> = { 1: 'ˈ', 2: 'ˌ' }

const soundToPhonemes = (sound: string): string => {
  const [, name = '', stress = ''] = /^([A-Z]+)(\d?)$/.exec(sound) ?? []
  // Only vowels carry a stress digit in the dictionary's notation. AH0 gives ə, AH1 gives ˈʌ, and
  // a sound of unknown name gives nothing.
  if (stress === '') return consonants[name] ?? ''
  return (stressMarks[stress] ?? '') + ((stress === '0' && unstressedVowels[name]) || vowels[name] || '')
}

/**
 * HH AH0 L OW1 becomes həlˈO.
 */
const toPhonemes = (sounds: string): string => sounds.split(' ').map(soundToPhonemes).join('')

/** The shortest part by which an unknown word is read: shorter ones would be found in any word. */
const shortestPart = 3

export interface Pronunciation {
  /** @uncalled */
  isKnownWord(word: string): boolean
  /** The sounds of a text, as the voice model writes them. */
  phonemize(text: string): string
}

export function createPronunciation(findInDictionary: FindSounds): Pronunciation {
  // Own words come first, so they override the dictionary.
  const find = (word: string) => (Object.hasOwn(ownWords, word) ? ownWords[word] : findInDictionary(word))
  const isKnownWord = (word: string) => find(word) !== undefined

  /**
   * The sounds of a word. One that the dictionary lacks is read by its parts, or letter by letter, but never left out.
   */
  function pronounce(word: string): string {
    const sounds = find(word)
    if (sounds !== undefined) return toPhonemes(sounds)
    return (
      pronounceInflected(word) ?? pronounceCompound(word) ?? spellWord(word).split(' ').map(pronounceLetter).join(' ')
    )
  }

  function pronounceLetter(name: string): string {
    const sounds = find(name.toUpperCase())
    return sounds === undefined ? '' : toPhonemes(sounds)
  }

  function pronounceInflected(word: string): string | undefined {
    // The shortest stem wins, so DOG'S splits into DOG and 'S, not into DOG' and S.
    const [, stem = '', ending = ''] = /^(.+?)('S|S|ED|ING)$/.exec(word) ?? []
    // A stem that lost its E is tried with it again: CACHED gives CACH, then CACHE. Short stems
    // are allowed before 'S, since the apostrophe marks the ending clearly.
    const sounds = stem.length < shortestPart && ending !== "'S" ? undefined : (find(stem) ?? find(`${stem}E`))
    if (!sounds) return undefined
    const last = sounds.split(' ').at(-1)!
    const isVoiceless = /^(F|K|P|S|SH|CH|T|TH)$/.test(last)
    if (ending === 'ING') return `${toPhonemes(sounds)}ɪŋ`
    // After T or D the ending is a syllable of its own, as in WANTED. This is asked first because
    // T is voiceless too.
    if (ending === 'ED') return toPhonemes(sounds) + (/^[TD]$/.test(last) ? 'ᵻd' : isVoiceless ? 't' : 'd')
    // The same order matters here: S, SH and CH are in both lists and need the full syllable, as
    // in BOXES.
    return toPhonemes(sounds) + (/^(S|Z|SH|ZH|CH|JH)$/.test(last) ? 'ᵻz' : isVoiceless ? 's' : 'z')
  }

  function pronounceCompound(word: string): string | undefined {
    // Tries the longest first part first; words under six letters can't be cut. DATABASE is tried
    // as DATAB and ASE, then as DATA and BASE.
    for (let cut = word.length - shortestPart; cut >= shortestPart; cut--) {
      const [first, second] = [find(word.slice(0, cut)), find(word.slice(cut))]
      // The second part's main stress becomes a secondary one, so that the compound is stressed on
      // its first part.
      if (first && second) return toPhonemes(first) + toPhonemes(second).replace(/ˈ/g, 'ˌ')
    }
    return undefined
  }

  function readToken(token: string): SpokenEntry[] {
    // Comes before the test for numbers, which 21st would also pass.
    if (/^\d+[a-z]{2}$/i.test(token)) return readWords(readOrdinal(token.slice(0, -2)))
    if (/^-?\d/.test(token)) {
      const digits = token.replace(/s$/i, '')
      // 1990s becomes NINETEEN NINETIES. If readDecade hands the digits back, they are read as a
      // plain number.
      const plural = digits === token ? digits : readDecade(digits)
      return readWords(plural === digits ? readNumber(digits) : plural)
    }
    // Dotted letters such as e.g become separate words, E and G.
    if (/^[a-z]/i.test(token)) return readWords(token.replaceAll('.', ' ').toUpperCase())
    return [{ phonemes: token }]
  }

  // A number can give several words, and each gets an entry, so that the function-word rules see
  // them one by one.
  const readWords = (words: string): SpokenEntry[] =>
    words
      .split(' ')
      .filter(Boolean)
      .map((word) => ({ word, phonemes: pronounce(word) }))

  return {
    isKnownWord,
    phonemize(text) {
      // Splits accents from their letters and drops them: café becomes cafe, which the pattern for
      // a to z can match whole.
      const plain = normalizeSpeechText(text, isKnownWord).normalize('NFD').replace(/\p{M}/gu, '')
      // The order of the alternatives matters: whole numbers and ordinals come before bare digits,
      // which catch the 3 of 3D. A minus after a letter, as in GPT-4, is a hyphen and not a sign.
      // Characters that match nothing are left out.
      const tokens =
        plain.match(
          /(?<!\w)-?\d+(?:\.\d+)?s?\b|[1-9]\d*(?:st|nd|rd|th)\b|\d+|[a-z](?:\.[a-z])+\b|[a-z]+(?:'[a-z]+)*|[;:,.!?—…"()“”]/gi,
        ) ?? []
      return joinEntries(applyFunctionWordForms(tokens.flatMap(readToken)))
    },
  }
}

/** Joins the sounds. Punctuation stands right after the word before it, as in the model's training data. */
function joinEntries(entries: readonly SpokenEntry[]): string {
  let text = ''
  for (const { word, phonemes } of entries) {
    const isOpening = phonemes === '(' || phonemes === '“'
    // Words and opening marks get a space before them, except at the start or right after an
    // opening mark. Other marks attach to what precedes them.
    text += (word !== undefined || isOpening) && text !== '' && !/[(“]$/.test(text) ? ` ${phonemes}` : phonemes
  }
  return text
}
