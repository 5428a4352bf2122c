/*
 * Translates a search as the user typed it into arguments for git. The parsed operators are sorted
 * by who can use them: `args` suits both log and rev-list, `diffArgs` only log, while files and
 * shas are returned apart for the caller to place. Values that stand bare among the arguments are
 * checked first, so that none is read as an option.
 */
import type { GitUser } from '#backend/git/config/types.ts'
import { parseSearchQuery, type SearchOperator } from '#backend/git/parsers/search-query.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'

export interface GraphSearch {
  query: string
  /** Every message term must match, not just one. */
  matchAll?: boolean
  /**
   * Off by default, which makes git ignore case.
   */
  matchCase?: boolean
  /** On by default. */
  matchRegex?: boolean
  matchWholeWord?: boolean
  /** Only merges. */
  type?: 'merge'
}

export interface SearchArguments {
  /** For `git log` and `git rev-list` alike. */
  args: string[]
  /** The arguments that only `git log` knows. */
  diffArgs: string[]
  files: string[]
  shas: string[]
}

const escapeRegex = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

export function translateSearch(search: GraphSearch, user: GitUser | undefined): SearchArguments {
  const { matchAll = false, matchCase = false, matchRegex = true, matchWholeWord = false } = search
  const { operations } = parseSearchQuery(search)
  // Strips one quote from either end and drops what is then empty, so `author:""` adds no filter.
  const valuesOf = (operator: SearchOperator) =>
    Array.from(operations.get(operator) ?? [], (value) => value.replace(/^"|"$/g, '')).filter(Boolean)
  function toPattern(value: string): string {
    const pattern = matchRegex ? value : escapeRegex(value)
    // Not `\b`, which the system's regular expressions lack on some platforms.
    return matchWholeWord ? `(^|[^[:alnum:]_])(${pattern})([^[:alnum:]_]|$)` : pattern
  }
  // Git matches authors as `Name <email>`, so the brackets or the anchor demand the complete
  // value. It is escaped even when the query is a regular expression. Without a known user, `^$`
  // fits no such line.
  const me = user?.email ? `<${escapeRegex(user.email)}>` : user?.name ? `^${escapeRegex(user.name)} <` : '^$'

  const [refs, shas, wanted] = [valuesOf('ref:'), valuesOf('commit:'), valuesOf('message:')]
  refuseOptionLike(...refs, ...shas)
  // Excluded terms count only where no wanted ones exist. The list is then longer than `wanted`,
  // which is what switches on `--invert-grep` below.
  const messages = wanted.length > 0 ? wanted : valuesOf('-message:')
  const args = [
    '--extended-regexp',
    ...(matchCase ? [] : ['--regexp-ignore-case']),
    ...(matchAll ? ['--all-match'] : []),
    ...(messages.length > wanted.length ? ['--invert-grep'] : []),
    ...messages.map((value) => `--grep=${toPattern(value)}`),
    ...valuesOf('author:').map((value) => `--author=${value === '@me' ? me : toPattern(value)}`),
    ...valuesOf('after:').map((value) => `--since=${value}`),
    ...valuesOf('before:').map((value) => `--until=${value}`),
    // To git, a stash is a merge.
    ...(search.type === 'merge' ? ['--merges', ...(refs.length > 0 ? [] : ['--exclude=refs/stash'])] : []),
    ...(refs.length > 0 ? refs : ['--all']),
  ]
  // The parentheses keep each value whole when they are joined: `a` and `b` become `-G(a)|(b)`.
  const changes = valuesOf('change:').map((value) => `(${toPattern(value)})`)
  // With a wildcard, `*.ts` becomes `:(top)*.ts` and is matched from the repository's root; other
  // names are taken literally.
  const files = valuesOf('file:').map((file) => (/[*?]/.test(file) ? `:(top)${file}` : literalPathspec(file)))
  return { args, diffArgs: changes.length > 0 ? [`-G${changes.join('|')}`] : [], files, shas }
}
