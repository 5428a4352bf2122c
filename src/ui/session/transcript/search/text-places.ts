/** Texts of the page put together, with the way back from a character to where it stands. */
export interface TextPlaces {
  text: string
  /** It doesn't follow changes of the page: thousands of them would slow each one down. */
  rangeOf: (start: number, end: number) => StaticRange
}

interface Piece {
  node: Text
  /** Of its first character in the whole text. */
  start: number
}

/** A text in a place of its own may be parted from the others by characters that belong to none of them. */
export function createTextPlaces(nodes: readonly { node: Text; text: string; gap: string }[]): TextPlaces {
  const pieces: Piece[] = []
  let text = ''
  for (const { node, text: own, gap } of nodes) {
    text += gap
    pieces.push({ node, start: text.length })
    text += own
  }
  const pieceAt = (place: number) => {
    let [low, high] = [0, pieces.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (pieces[middle]!.start <= place) low = middle
      else high = middle - 1
    }
    return pieces[low]!
  }
  return {
    text,
    rangeOf(start, end) {
      const [first, last] = [pieceAt(start), pieceAt(end - 1)]
      return new StaticRange({
        startContainer: first.node,
        startOffset: start - first.start,
        endContainer: last.node,
        endOffset: end - last.start,
      })
    },
  }
}

/** A range that can tell where it stands on screen. */
export function toLiveRange({ startContainer, startOffset, endContainer, endOffset }: StaticRange): Range {
  const range = new Range()
  range.setStart(startContainer, startOffset)
  range.setEnd(endContainer, endOffset)
  return range
}
