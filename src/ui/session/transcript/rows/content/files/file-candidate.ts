import { fileUrlToPath, percentDecode } from '#common/links/file-url.ts'

export interface FileCandidate {
  path: string
  line?: number
  column?: number
}

/**
 * Matches a path with an optional line: `src/app.ts`, `./app.ts:12`, `C:\code\app.ts:12:5`, `app.ts#L12`, `Makefile:3`.
 */
const pathWithPlace =
  /^(?<path>(?:[a-z]:)?[^\n:#*?"<>|`]+?)(?:(?::|#L)(?<line>\d+)(?:(?::|C)(?<column>\d+))?(?:-L?\d+)?)?$/i
/** A path has a folder or an extension; a single word isn't taken for one. */
const looksLikePath = /[\\/]|[^.\s]\.[a-z][\w-]{0,9}$/i

/** The file that inline code may name; undefined when it can't be a path. Code with spaces is probably a command. */
export const parseFileCandidate = (text: string): FileCandidate | undefined =>
  /\s/.test(text) ? undefined : parsePlace(text)

/** The file that a markdown link names, as in `[the cart](src/cart.ts#L12)` or `[notes](/home/ada/My%20notes.md)`. */
export const parseLinkedFile = (address: string): FileCandidate | undefined =>
  parsePlace((/^file:/i.test(address) ? fileUrlToPath(address) : percentDecode(address)) ?? '')

function parsePlace(text: string): FileCandidate | undefined {
  const groups = pathWithPlace.exec(text)?.groups
  const path = groups?.path
  if (!path || path.endsWith('/') || (!looksLikePath.test(path) && groups.line === undefined)) return undefined
  return {
    path,
    ...(groups.line && { line: Number(groups.line) }),
    ...(groups.column && { column: Number(groups.column) }),
  }
}
