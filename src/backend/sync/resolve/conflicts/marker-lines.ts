/** The lines that git writes around a conflict. They are seven characters long, unless a file's attributes ask for more. */

const markerLine = (character: string) => new RegExp(`^[${character}]{7,}(?: .*)?\\r?$`)

const patterns = {
  opening: markerLine('<'),
  base: markerLine('|'),
  separator: markerLine('='),
  closing: markerLine('>'),
}

export type MarkerKind = keyof typeof patterns

export const isMarkerLine = (kind: MarkerKind, line: string): boolean => patterns[kind].test(line)

/** How often the line's first character repeats there. The markers of one conflict all have the same length. */
export const markerLength = (line: string): number => /^(.)\1*/.exec(line)?.[0].length ?? 0
