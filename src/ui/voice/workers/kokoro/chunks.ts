const breakMarks = /[.!?;:,—…]/

/**
 * Cuts phonemes where a speaker would breathe. Only characters that the model knows count, because it gets no others.
 * A cut at a space leaves the space out.
 */
export function splitPhonemes(phonemes: string, isToken: (character: string) => boolean, maxTokens: number): string[] {
  if (maxTokens < 1) throw new RangeError(`maxTokens must be at least 1, got ${maxTokens}`)
  const characters = Array.from(phonemes)
  const chunks: string[] = []
  let start = 0
  let [count, afterBreak, lastSpace] = [0, 0, 0]
  const cut = (end: number) => {
    chunks.push(characters.slice(start, end).join('').trimEnd())
    start = end
    while (characters[start] === ' ') start++
    ;[count, afterBreak, lastSpace] = [0, 0, 0]
  }

  for (let index = 0; index < characters.length; index++) {
    const character = characters[index]!
    if (isToken(character) && ++count > maxTokens) {
      cut(afterBreak || lastSpace || index)
      index = start - 1
      continue
    }
    if (breakMarks.test(character)) afterBreak = index + 1
    else if (character === ' ' && index > start) lastSpace = index
  }
  cut(characters.length)
  return chunks.filter(Boolean)
}
