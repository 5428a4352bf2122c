/** The name of each letter, as a word of the dictionary. */
const letterNames: Readonly<Record<string, string>> = {
  A: 'ay',
  B: 'bee',
  C: 'see',
  D: 'dee',
  E: 'ee',
  F: 'ef',
  G: 'gee',
  H: 'aitch',
  I: 'eye',
  J: 'jay',
  K: 'kay',
  L: 'ell',
  M: 'em',
  N: 'en',
  O: 'oh',
  P: 'pee',
  Q: 'cue',
  R: 'ar',
  S: 'ess',
  T: 'tee',
  U: 'yoo',
  V: 'vee',
  W: 'doubleyoo',
  X: 'ex',
  Y: 'wye',
  Z: 'zee',
}

export const spellWord = (word: string): string =>
  Array.from(word.toUpperCase(), (letter) => letterNames[letter] ?? letter).join(' ')

/** Abbreviations that are read letter by letter, although the dictionary has a word of the same spelling. */
export const alwaysSpelled: ReadonlySet<string> = new Set(
  'AI API APIS CD CI CLI ID IDS IT OS PR PRS QA SSH UI UK US UX VM'.split(' '),
)

/** Abbreviations, with the words as which they are read. */
export const abbreviations: Readonly<Record<string, string>> = {
  APPROX: 'approximately',
  ETC: 'et cetera',
  GB: 'gigabytes',
  KB: 'kilobytes',
  MB: 'megabytes',
  MS: 'milliseconds',
  README: 'reed me',
  VS: 'versus',
}

/** The sounds of words that the dictionary lacks, in its own notation. */
export const ownWords: Readonly<Record<string, string>> = {
  AITCH: 'EY1 CH',
  ASYNC: 'EY1 S IH0 NG K',
  AUTH: 'AO1 TH',
  AWAIT: 'AH0 W EY1 T',
  BACKEND: 'B AE1 K EH2 N D',
  BOOL: 'B UW1 L',
  CONFIG: 'K AA1 N F IH0 G',
  DOUBLEYOO: 'D AH1 B AH0 L Y UW2',
  EF: 'EH1 F',
  ENUM: 'IY1 N AH0 M',
  ENV: 'EH1 N V',
  FRONTEND: 'F R AH1 N T EH2 N D',
  GITHUB: 'G IH1 T HH AH2 B',
  GITLAB: 'G IH1 T L AE2 B',
  JSON: 'JH EY1 S AH0 N',
  KUBERNETES: 'K UW2 B ER0 N EH1 T IY0 Z',
  LOCALHOST: 'L OW1 K AH0 L HH OW2 S T',
  METADATA: 'M EH1 T AH0 D EY2 T AH0',
  NAMESPACE: 'N EY1 M S P EY2 S',
  ORVANE: 'AO1 R V EY2 N',
  REFACTOR: 'R IY0 F AE1 K T ER0',
  REGEX: 'R EH1 JH EH2 K S',
  REPO: 'R IY1 P OW0',
  SRC: 'S AO1 R S',
  STDERR: 'S T AE1 N D ER0 D EH1 R ER0',
  STDOUT: 'S T AE1 N D ER0 D AW1 T',
  SUBMODULE: 'S AH1 B M AA2 JH UW0 L',
  SUDO: 'S UW1 D OW0',
  UNICODE: 'Y UW1 N IH0 K OW2 D',
  // The dictionary has the noun, and agents use things.
  USE: 'Y UW1 Z',
  WYE: 'W AY1',
  YAML: 'Y AE1 M AH0 L',
  YOO: 'Y UW1',
}

/** Words that have no stress in the middle of a sentence. */
export const destressed: ReadonlySet<string> = new Set(
  'BE BY HE HER HIS IF IN IS IT ITS ME MY ON OR OUR SHE THEIR THEY WE WITH YOU YOUR'.split(' '),
)

/** Short words that sound different at the end of a sentence. */
export const functionWords: Readonly<Record<string, { strong: string; weak: string }>> = {
  A: { strong: 'ˈA', weak: 'ɐ' },
  AN: { strong: 'ˈæn', weak: 'ən' },
  AND: { strong: 'ˈænd', weak: 'ænd' },
  ARE: { strong: 'ˈɑɹ', weak: 'ɑɹ' },
  AS: { strong: 'ˈæz', weak: 'əz' },
  AT: { strong: 'ˈæt', weak: 'æt' },
  CAN: { strong: 'kˈæn', weak: 'kən' },
  FOR: { strong: 'fˈɔɹ', weak: 'fəɹ' },
  FROM: { strong: 'fɹˈʌm', weak: 'fɹəm' },
  HAS: { strong: 'hˈæz', weak: 'hæz' },
  HAVE: { strong: 'hˈæv', weak: 'hæv' },
  OF: { strong: 'ˈʌv', weak: 'əv' },
  THE: { strong: 'ðˈi', weak: 'ðə' },
  TO: { strong: 'tˈu', weak: 'tə' },
  WAS: { strong: 'wˈʌz', weak: 'wəz' },
  WERE: { strong: 'wˈɜɹ', weak: 'wəɹ' },
}
