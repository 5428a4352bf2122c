import { ChunkByStringLengthIterator } from '#common/collections/iterators.ts'
import { invalidRequest } from '#common/server/coded-error.ts'

/** Windows allows 32,767 characters, and the program and its global options count too. */
const commandLineLimit = 30_000
/** Two quotes and a blank. */
const lengthPerArgument = 3

/**
 * For every name, revision and address that follows a subcommand bare. With a leading dash git would take it for an
 * option, and `--upload-pack=` runs a program, `--output=` writes a file.
 */
export function refuseOptionLike(...values: (string | null | undefined)[]): void {
  const option = values.find((value) => value?.startsWith('-'))
  if (option) throw invalidRequest(`"${option}" is not a name that git can take: it begins with a dash.`)
}

/**
 * Whether a name that git printed is no UTF-8. No file can be opened by such a name, and git doesn't know it again.
 * Somebody's file may really be called that, too.
 */
export const isUnreadableName = (path: string): boolean => path.includes('\uFFFD')

/** As a pattern, `app/[x].ts` would also mean `app/x.ts`. Unlike `--literal-pathspecs`, this does not reach hooks. */
export const literalPathspec = (path: string): string => `:(literal)${path}`

/** Literal pathspecs, in batches that fit one command line behind the given arguments. */
export function pathspecBatches(paths: readonly string[], baseArguments: readonly string[] = []): string[][] {
  const taken = baseArguments.reduce((length, arg) => length + arg.length + lengthPerArgument, 0)
  return [...new ChunkByStringLengthIterator(paths.map(literalPathspec), commandLineLimit - taken, lengthPerArgument)]
}

/** Git compares each file with each name. To look up more, take one list of all files. */
export const mostNamedPaths = 100

/** For lists of which only these paths count: as `pathspecBatches`, or one batch without a name where that is quicker. */
export const lookupBatches = (paths: readonly string[], baseArguments: readonly string[]): string[][] =>
  paths.length > mostNamedPaths || paths.some(isUnreadableName) ? [[]] : pathspecBatches(paths, baseArguments)

/** The options and input that name literal pathspecs, however many, where git supports `git:pathspec-from-file`. */
export const pathspecInput = (paths: readonly string[]) => ({
  args: ['--pathspec-from-file=-', '--pathspec-file-nul'],
  stdin: paths.map(literalPathspec).join('\0'),
})
