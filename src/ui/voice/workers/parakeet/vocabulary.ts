export interface ParakeetVocabulary {
  /** The tokens' texts by their id. A leading space begins a word. */
  tokens: string[]
  /** The token that says that nothing more is heard in a frame. */
  blankId: number
  size: number
}

const wordStart = /▁/g

export function parseVocabulary(text: string): ParakeetVocabulary {
  const tokens: string[] = []
  let [blankId, size] = [-1, 0]
  for (const line of text.split(/\r?\n/).filter(Boolean)) {
    const space = line.lastIndexOf(' ')
    const [token, id] = [line.slice(0, space), line.slice(space + 1)]
    if (space < 0 || !/^\d+$/.test(id)) throw new Error(`Bad vocab line: ${line}`)
    tokens[Number(id)] = token.replace(wordStart, ' ')
    if (token === '<blk>') blankId = Number(id)
    size++
  }
  if (blankId < 0) throw new Error('The vocab has no <blk> token')
  return { tokens, blankId, size }
}
