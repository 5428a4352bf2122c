interface NormalisedText {
  text: string
  /** For each character of `text`, where it begins and ends in the source. */
  starts: number[]
  ends: number[]
}

/**
 * Whether a character is compared. Only letters and digits are the same in a text and in what a terminal shows of it.
 */
const isKept = (character: string) => /[\p{L}\p{N}]/u.test(character)

function normalise(source: string): NormalisedText {
  const normalised: NormalisedText = { text: '', starts: [], ends: [] }
  let place = 0
  for (const character of source) {
    const end = place + character.length
    if (isKept(character)) {
      for (const unit of character.toLowerCase().split('')) {
        normalised.text += unit
        normalised.starts.push(place)
        normalised.ends.push(end)
      }
    }
    place = end
  }
  return normalised
}

export interface TextSpan {
  start: number
  end: number
}

/**
 * How many characters at each end of a line have to match, when its middle doesn't: a terminal may cut the line, or
 * leave out a link's address.
 */
const edgeLength = 12

/** Finds a text in a rendered form of it; null when it isn't there from `startOffset` on. */
export function locateTextInRendered(rendered: string, text: string, startOffset = 0): TextSpan | null {
  const needle = normalise(text).text
  const source = normalise(rendered)
  const from = source.starts.findIndex((start) => start >= startOffset)
  if (needle === '' || from === -1) return null

  let first = source.text.indexOf(needle, from)
  let last = first + needle.length - 1
  if (first === -1) {
    if (needle.length < 2 * edgeLength) return null
    first = source.text.indexOf(needle.slice(0, edgeLength), from)
    const tail = source.text.indexOf(needle.slice(-edgeLength), first + edgeLength)
    const isNear = tail !== -1 && tail - first <= 2 * needle.length
    if (first === -1) return null
    last = (isNear ? tail : first) + edgeLength - 1
  }
  const [start, lastEnd] = [source.starts[first], source.ends[last]]
  if (start === undefined || lastEnd === undefined) return null
  // The range includes what closes the last word, such as a full stop or a bracket.
  const closing = /^[^\p{L}\p{N}\s]*/u.exec(rendered.slice(lastEnd))![0]
  return { start, end: lastEnd + closing.length }
}
