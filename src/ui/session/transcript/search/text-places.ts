/** The joined texts of several nodes, and the way back from a position to the node that holds it. */
export interface TextPlaces {
  text: string
  /**
   * Answers a static range, which doesn't follow changes of the page: thousands of live ranges would slow each change
   * down.
   */
  rangeOf: (start: number, end: number) => StaticRange
}

interface Piece {
  node: Text
  /** The position of the node's first character in the joined text. */
  start: number
}

/** Joins the texts of nodes. `gap` is put between two texts that don't belong together. */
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

/** Makes a live range, which can be measured. */
export function toLiveRange({ startContainer, startOffset, endContainer, endOffset }: StaticRange): Range {
  const range = new Range()
  range.setStart(startContainer, startOffset)
  range.setEnd(endContainer, endOffset)
  return range
}
