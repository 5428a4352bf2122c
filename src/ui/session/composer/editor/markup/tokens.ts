import { linesOf, type TextRange } from './text-range.ts'

export interface TokenRange extends TextRange {
  kind: 'quote' | 'path' | 'command'
}

/** What may stand before and after a token: `(@src/a.ts),` contains `@src/a.ts`, and `@src/a.tsx` doesn't. */
const endsBefore = /[\s([{"'“‘]$/
const startsAfter = /^(?:[\s)\]}"'”’,;:!?]|\.(?:\s|$))/

/** Finds quoted lines, and the known tokens that stand as words of their own. */
export function scanTokenRanges(text: string, known: Iterable<string>): TokenRange[] {
  const ranges: TokenRange[] = []
  for (const { from, to, text: line } of linesOf(text)) {
    if (line.startsWith('>')) ranges.push({ from, to, kind: 'quote' })
  }
  for (const token of known) {
    const kind = token.startsWith('@') ? 'path' : 'command'
    for (let from = text.indexOf(token); from !== -1; from = text.indexOf(token, from + token.length)) {
      const to = from + token.length
      const isAlone =
        (from === 0 || endsBefore.test(text[from - 1]!)) &&
        (to === text.length || startsAfter.test(text.slice(to, to + 2)))
      if (isAlone) ranges.push({ from, to, kind })
    }
  }
  return ranges.toSorted((one, other) => one.from - other.from)
}

/** Writes a path as a mention. */
export const pathToken = (path: string): string => (/\s/.test(path) ? `@"${path}"` : `@${path}`)
export const pathOfToken = (token: string): string => token.slice(1).replace(/^"(.*)"$/, '$1')

/** Names each path by its file name, and by its folder too when another path has the same file name. */
export function disambiguatePathLabels(paths: Iterable<string>): Map<string, string> {
  const files = [...new Set(paths)].map((path) => {
    const segments = path.split(/[\\/]/).filter(Boolean)
    return { path, name: segments.at(-1) ?? path, folder: segments.at(-2) }
  })
  const namesakes = Map.groupBy(files, ({ name }) => name)
  return new Map(
    files.map(({ path, name, folder }) => [
      path,
      folder && namesakes.get(name)!.length > 1 ? `${folder}/${name}` : name,
    ]),
  )
}
