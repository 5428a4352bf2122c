/*
 * Takes git command lines apart without running them. `scanGlobalOptions` walks over the options
 * before the subcommand, `parseGitCommandLine` builds on it to find the verb and whether the
 * command only reads, and `parseCommandOptions` later sorts the remaining words into options and
 * positionals by the sets its caller gives. Only string arguments are looked at.
 */
import { posix } from 'node:path'
import { isAbsolutePath } from '../paths.ts'
import type { GitArgument, GitRunOptions } from './run-options.ts'

/** A set from words between blanks. */
export const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

export interface GlobalOptions {
  /** The folder given with `-C`. */
  pathOverride?: string
  gitDir?: string
  workTree?: string
  /** The values of `-c`. */
  configs?: string[]
  verbIndex?: number
}

const globalValueOptions = words('-C -c --git-dir --work-tree --namespace --super-prefix --config-env --attr-source')

/** Reads what stands before the subcommand. Empty when nothing is to be collected and no option names a folder. */
export function scanGlobalOptions(
  configs: readonly GitArgument[] | undefined,
  args: readonly GitArgument[],
  collectConfigs: boolean,
): GlobalOptions {
  // `verbIndex` counts in this filtered list, with the configs in front. Whoever slices by it has
  // to filter the same way.
  const line = [...(configs ?? []), ...args].filter((word) => typeof word === 'string')
  const found: GlobalOptions = collectConfigs ? { configs: [] } : {}
  let index = 0
  for (; line[index]?.startsWith('-'); index++) {
    const word = line[index]!
    // A value in the next word moves the index on, or that word would pass for the subcommand.
    // Options such as `--no-pager` match neither form and are stepped over.
    const [, name = word, value] = globalValueOptions.has(word)
      ? [word, word, line[++index]]
      : (/^(--git-dir|--work-tree)=(.*)$/s.exec(word) ?? [])
    if (value === undefined) continue
    if (name === '-c') found.configs?.push(value)
    else if (name === '--git-dir') found.gitDir = value
    else if (name === '--work-tree') found.workTree = value
    else if (name === '-C') {
      const before = found.pathOverride
      // Git resolves each `-C` against the one before: `a` then `b` gives `a/b`, while an absolute
      // folder starts anew.
      found.pathOverride = before === undefined || isAbsolutePath(value) ? value : posix.join(before, value)
    }
  }
  return Object.keys(found).length > 0 ? { ...found, verbIndex: index } : {}
}

export interface GitCommandLine extends Omit<GlobalOptions, 'verbIndex'> {
  /** Empty when there is none. */
  verb: string
  readOnly: boolean
  subcommand: string | undefined
  rest: string[]
  bringing?: GitRunOptions['bringing']
}

export function parseGitCommandLine(args: readonly GitArgument[]): GitCommandLine {
  // Collecting configs makes the scan return an index even when no folder is named. Without it,
  // `-c a=b status` would fall back to 0 and take `-c` for the verb.
  const { verbIndex = 0, ...globals } = scanGlobalOptions(undefined, args, true)
  const [verb = '', ...rest] = args.filter((word) => typeof word === 'string').slice(verbIndex)
  return { ...globals, verb, readOnly: isReadOnly(verb, rest), subcommand: rest[0], rest }
}

const readOnlyVerbs = words(`
  blame cat-file check-attr check-ignore check-mailmap check-ref-format cherry count-objects describe diff diff-files
  diff-index diff-tree fmt-merge-msg for-each-ref fsck grep hash-object help log ls-files ls-remote ls-tree merge-base merge-tree
  name-rev patch-id range-diff rev-list rev-parse shortlog show show-branch show-ref status var verify-commit
  verify-tag version`)

const readOnlySubcommands = new Map([
  ['stash', words('list show')],
  ['worktree', words('list')],
  ['remote', words('-v --verbose get-url show')],
  ['notes', words('list show')],
  ['submodule', words('status summary')],
  ['sparse-checkout', words('list')],
  ['config', words('get list')],
])

const readingConfigOptions = words('--get --get-all --get-regex --get-regexp --get-urlmatch --list -l')
const writingReflogSubcommands = words('expire delete drop write')
/** Each makes `branch` and `tag` list instead of write. */
const listingOption = /^(?:-l|--(?:list|show-current|format|contains|no-contains|merged|no-merged|points-at)(?:=.*)?)$/s

function isReadOnly(verb: string, rest: string[]): boolean {
  const first = rest[0] ?? ''
  // Has to come before the lookup, since `hash-object` is listed as reading and only `-w` stores
  // the object.
  if (verb === 'hash-object' && rest.includes('-w')) return false
  if (readOnlyVerbs.has(verb) || readOnlySubcommands.get(verb)?.has(first)) return true
  switch (verb) {
    case 'config':
      return rest.some((word) => readingConfigOptions.has(word))
    case 'reflog':
      return !writingReflogSubcommands.has(first)
    case 'symbolic-ref':
      // One name reads the ref, two set it: `symbolic-ref HEAD refs/heads/x` writes.
      return !rest.includes('-d') && !rest.includes('--delete') && rest.filter((word) => word[0] !== '-').length < 2
    case 'remote':
      return rest.length === 0
    case 'branch':
    case 'tag':
      // `-m` writes in both: it renames a branch or gives a tag its message.
      return rest.length === 0 || (!rest.includes('-m') && rest.some((word) => listingOption.test(word)))
    case 'apply':
      // `--check` only tests the patch, unless `--apply` asks for the change as well.
      return rest.includes('--check') && !rest.includes('--apply')
    default:
      return false
  }
}

const networkVerbs = words('clone fetch ls-remote pull push')

export const usesNetwork = ({ verb, subcommand, rest }: GitCommandLine): boolean =>
  networkVerbs.has(verb) ||
  (verb === 'remote' && (/^(?:show|update|prune)$/.test(subcommand ?? '') || rest.includes('--auto')))

export interface CommandOptions {
  options: [option: string, value?: string][]
  positionals: string[]
  /** How many positionals stand before `--`. */
  dashDash?: number
}

/** Nothing when an option is in neither set, or lacks its value. */
export function parseCommandOptions(
  rest: readonly string[],
  flags: ReadonlySet<string>,
  valueOptions: ReadonlySet<string>,
): CommandOptions | undefined {
  const parsed: CommandOptions = { options: [], positionals: [] }
  for (let index = 0; index < rest.length; index++) {
    const word = rest[index]!
    // What follows is positional even with a leading dash. Only `--` is recorded, as it alone
    // separates revisions from paths.
    if (word === '--' || word === '--end-of-options') {
      if (word === '--') parsed.dashDash = parsed.positionals.length
      parsed.positionals = parsed.positionals.concat(rest.slice(index + 1))
      break
    }
    // A lone `-` is a name, not an option; `checkout -` uses it for the previous branch.
    if (word === '-' || !word.startsWith('-')) parsed.positionals.push(word)
    else if (flags.has(word)) parsed.options.push([word])
    else {
      // Accepts `-m text`, `--message=text` and `-mtext`. Joined flags such as `-qf` read as `-q`
      // with the value `f`, and as `-q` takes none, the whole line is given up.
      const [, name, value] = valueOptions.has(word)
        ? [word, word, rest[++index]]
        : (/^(--[^=]+)=(.*)$/s.exec(word) ?? /^(-[^-])(.+)$/s.exec(word) ?? [])
      if (name === undefined || value === undefined || !valueOptions.has(name)) return undefined
      parsed.options.push([name, value])
    }
  }
  return parsed
}
