/*
 * Works out from a git command line alone which cached parts of a repository the command may
 * change. `classifyGitCommand` drops reading commands, then lets the rule for the verb answer
 * through `applyRule`. A rule answers only when it understands every option and name it needs;
 * otherwise it returns undefined and the broad list from `changesByDefault` applies. An empty list
 * is a real answer, namely that nothing cached changes, so the two must not be mixed up.
 */
import { isFullSha } from '#common/git/revisions.ts'
import { getSharedChanges, refChangeKind, type RepositoryChange } from '../cache/changes.ts'
import { parseGitBoolean } from '../config/config-output.ts'
import { parseCommandOptions, parseGitCommandLine, words, type GitCommandLine } from './command-line.ts'
import type { GitArgument } from './run-options.ts'

type Changes = readonly RepositoryChange[]

interface Answer {
  changes: Changes
  refs?: readonly string[]
  movesHeadBranch?: true
  configConfinedToRefs?: true
}

/** What a writing command changes, as far as its command line tells. */
export interface GitCommandClassification extends Answer {
  sharedChanges: Changes
  pathOverride?: string
  worktreePaths?: readonly string[]
}

const headUpdateChanges: Changes = ['head', 'heads', 'worktreeHead']
const branchWriteChanges: Changes = ['heads']
const branchConfigChanges: Changes = ['config', 'heads']
const branchOptionChanges: Changes = ['config', 'heads', 'remotes']
const remoteBranchDeleteChanges: Changes = ['remotes']
const worktreeAdminChanges: Changes = ['worktrees']
const worktreeDetachChanges: Changes = ['worktrees', 'worktreeHead']
const worktreeAddChanges: Changes = [...worktreeDetachChanges, 'heads']
const worktreeTrackingAddChanges: Changes = [...worktreeAddChanges, 'config']
/**
 * These lists grow step by step: detaching touches no branch, a new branch adds `heads`, and
 * switching adds `config`, since git may set up tracking on the way.
 */
const detachChanges: Changes = ['head', 'index', ...worktreeDetachChanges]
const newBranchChanges: Changes = [...detachChanges, 'heads']
const switchBranchChanges: Changes = [...newBranchChanges, 'config']
const workingTreeChanges: Changes = ['index']
const stashWriteChanges: Changes = ['stash', 'index']
const stashDropChanges: Changes = ['stash']
const stashBranchChanges: Changes = [...newBranchChanges, 'stash']
const headMoveChanges: Changes = ['head', 'heads', 'index', 'pausedOp']
const fetchChanges: Changes = ['remotes', 'heads', 'tags', 'lastFetched']
/**
 * For verbs that no table knows, such as `bisect`.
 */
const fallbackChanges: Changes = ['unknown']
const stashRefs = ['refs/stash']

/**
 * Used when a verb has no rule or its rule gave up, so each list has to cover every form of the
 * command. The two lists of `pull` both hold `heads`, which the set keeps once.
 */
const defaultChanges = new Map<string, Changes>([
  ...[...words('add apply checkout-index clean mv read-tree restore rm update-index')].map(
    (verb) => [verb, workingTreeChanges] as const,
  ),
  ['am', headMoveChanges],
  ['branch', branchConfigChanges],
  ['checkout', switchBranchChanges],
  ['cherry-pick', [...headMoveChanges, 'cherryPick']],
  ['commit', headMoveChanges],
  ['config', ['config', 'remotes']],
  ['fetch', fetchChanges],
  ['merge', [...headMoveChanges, 'merge']],
  ['pull', [...new Set([...headMoveChanges, ...fetchChanges])]],
  ['push', ['remotes', 'config']],
  ['rebase', [...headMoveChanges, 'rebase', ...worktreeDetachChanges]],
  ['remote', ['config', 'remotes']],
  ['reset', headMoveChanges],
  ['revert', [...headMoveChanges, 'revert']],
  ['stash', stashBranchChanges],
  ['switch', switchBranchChanges],
  ['symbolic-ref', [...headUpdateChanges, 'remotes']],
  ['tag', ['tags']],
  ['update-ref', [...headUpdateChanges, 'remotes', 'tags', 'stash']],
  ['worktree', worktreeAddChanges],
])

/** Commands that write, but nothing that a cache holds. */
const ignoredVerbs = words(`
  clone commit-graph commit-tree credential gc hash-object maintenance merge-file mktag mktree multi-pack-index
  pack-objects pack-refs prune prune-packed repack write-tree`)
/**
 * These move the branch that HEAD is on, whose name the command line does not tell. The answer
 * therefore carries a mark in place of refs.
 */
const headMovingVerbs = words('am cherry-pick commit merge revert')
const branchOptions = words('-r --remotes -a --all')
const none: ReadonlySet<string> = new Set()

/** Nothing for a command that changes nothing that the caches hold. */
export function classifyGitCommand(args: readonly GitArgument[]): GitCommandClassification | undefined {
  const line = parseGitCommandLine(args)
  if (line.readOnly || ignoredVerbs.has(line.verb)) return undefined
  const answer = applyRule(line) ?? { changes: changesByDefault(line) }
  // `update-ref refs/custom/x` ends here: its rule answered with an empty list.
  if (answer.changes.length === 0) return undefined
  const worktreePaths = line.verb === 'worktree' ? readWorktreePaths(line) : undefined
  return {
    ...answer,
    sharedChanges: getSharedChanges(answer.changes),
    ...(line.pathOverride !== undefined && { pathOverride: line.pathOverride }),
    ...(worktreePaths?.length && { worktreePaths }),
  }
}

function changesByDefault({ verb, rest }: GitCommandLine): Changes {
  // Reached when the branch rule gave up. With `-r` or `-a` in the line, remote branches may be
  // touched as well.
  if (verb === 'branch' && rest.some((word) => branchOptions.has(word))) return branchOptionChanges
  return defaultChanges.get(verb) ?? fallbackChanges
}

function applyRule(line: GitCommandLine): Answer | undefined {
  // Built for every verb, but returned only where the branch under HEAD is what moves.
  const movingHead: Answer = { changes: changesByDefault(line), movesHeadBranch: true }
  switch (line.verb) {
    case 'update-ref':
      return classifyUpdateRef(line)
    case 'branch':
      return classifyBranch(line)
    case 'worktree':
      return classifyWorktree(line)
    case 'checkout':
    case 'switch':
      return classifyCheckout(line)
    case 'stash':
      return classifyStash(line)
    case 'tag':
      return classifyTag(line)
    case 'reset':
      return resetsPaths(line) ? { changes: workingTreeChanges } : movingHead
    case 'rebase':
      // The changes are the same either way. Only the mark depends on whether other branches may
      // move along.
      return rebaseMovesOnlyHeadBranch(line) ? movingHead : undefined
    default:
      return headMovingVerbs.has(line.verb) ? movingHead : undefined
  }
}

/** Git's rules for the name of a branch or a tag. */
export const isValidRefName = (name: string | undefined): boolean =>
  !!name &&
  name !== 'HEAD' &&
  name !== '@' &&
  !/^[-/.]|[/.]$|\/[/.]|\.\.|@\{|\.lock(?:\/|$)|[\p{Cc} ~^:?*[\\]/u.test(name)

/** Whether git may write tracking configuration for a branch that starts here. Settings decide, so any name may. */
export const startPointMayTrack = (startPoint: string | undefined): boolean =>
  startPoint !== undefined && startPoint !== 'HEAD' && !isFullSha(startPoint) && !/[~^:]/.test(startPoint)

/**
 * Passes on the undefined of `parseCommandOptions`, so one check in a rule covers every unknown
 * option. When an option is repeated, `valueOf` gives its first value.
 */
function readOptions(rest: readonly string[], flags: ReadonlySet<string>, valueOptions: ReadonlySet<string>) {
  const parsed = parseCommandOptions(rest, flags, valueOptions)
  if (!parsed) return undefined
  const find = (names: string[]) => parsed.options.find(([option]) => names.includes(option))
  const has = (...names: string[]) => find(names) !== undefined
  return {
    ...parsed,
    has,
    valueOf: (...names: string[]) => find(names)?.[1],
    // `--track` wins over `--no-track`. With neither, the start point decides: `origin/a` may
    // track, a full commit id or no start point may not.
    tracks: (start: string | undefined) => has('--track', '-t') || (!has('--no-track') && startPointMayTrack(start)),
  }
}

/**
 * When `config` is among the changes, the mark tells that only the settings of the named branches
 * are meant.
 */
const withBranches = (changes: Changes, ...names: string[]): Answer => ({
  changes,
  refs: names.map((name) => `refs/heads/${name}`),
  ...(changes.includes('config') && { configConfinedToRefs: true }),
})

const updateRefFlags = words('-d --no-deref --create-reflog')

function classifyUpdateRef({ rest }: GitCommandLine): Answer | undefined {
  const read = readOptions(rest, updateRefFlags, words('-m'))
  const ref = read?.positionals[0]
  if (ref === 'HEAD') return { changes: headUpdateChanges }
  // A ref that ends in `/HEAD` usually points to another one, and without `--no-deref` the write
  // lands there, so the name given would be the wrong one to report.
  if (!read || !ref?.startsWith('refs/') || (ref.endsWith('/HEAD') && !read.has('--no-deref'))) return undefined
  const kind = refChangeKind(ref)
  if (kind) return { changes: [kind], refs: [ref] }
  // Replacements and notes are reported as `heads`; other refs without a kind change nothing that
  // is cached.
  return { changes: /^refs\/(?:replace|notes)\//.test(ref) ? branchWriteChanges : [] }
}

const branchFlags = words('-d -D --delete -m -M --move -c -C --copy -r --remotes --no-track -t --track -f --force -q')

function classifyBranch({ rest }: GitCommandLine): Answer | undefined {
  const read = readOptions(rest, branchFlags, none)
  if (!read) return undefined
  const { positionals: names, has } = read
  const [deletes, moves] = [has('-d', '-D', '--delete'), has('-m', '-M', '--move', '-c', '-C', '--copy')]
  const remote = has('-r', '--remotes')
  // Gives up on deleting and moving at once, on `-r` without a deletion, and when no valid name
  // comes first.
  if ((deletes && moves) || (remote && !deletes) || !isValidRefName(names[0])) return undefined
  if (!deletes && !moves) {
    // Creating takes a name and at most a start point.
    if (names.length > 2) return undefined
    return withBranches(read.tracks(names[1]) ? branchConfigChanges : branchWriteChanges, names[0]!)
  }
  // A deletion may name many branches. A move needs both names, because with one the source is the
  // current branch, which the line does not tell.
  if (!names.every(isValidRefName) || (moves && names.length !== 2)) return undefined
  if (remote) return { changes: remoteBranchDeleteChanges, refs: names.map((name) => `refs/remotes/${name}`) }
  // The settings of a branch go or move with it, so `config` is always included here.
  return withBranches(branchConfigChanges, ...names)
}

const worktreeFlags = words(
  '-d --detach --orphan --track --no-track -f --force -q --quiet --checkout --no-checkout --lock',
)
const worktreeValueOptions = words('-b -B --reason')
/**
 * Cuts off the subcommand, so that for `add` the first positional is the folder.
 */
const readWorktreeOptions = ({ rest }: GitCommandLine) =>
  readOptions(rest.slice(1), worktreeFlags, worktreeValueOptions)

function classifyWorktree(line: GitCommandLine): Answer | undefined {
  const { subcommand = '' } = line
  if (/^(?:lock|unlock)$/.test(subcommand)) return { changes: worktreeAdminChanges }
  if (/^(?:move|prune|remove|repair)$/.test(subcommand)) return { changes: worktreeDetachChanges }
  const read = subcommand === 'add' ? readWorktreeOptions(line) : undefined
  if (!read) return undefined
  const [path, commitish, surplus] = read.positionals
  const branch = read.valueOf('-b', '-B')
  // `worktree add -ba /w` with a full commit id reads as branch `a` in folder `/w`. A commit id
  // cannot be tracked, so `config` stays out.
  if (branch !== undefined) {
    if (!isValidRefName(branch) || path === undefined || surplus !== undefined || read.has('--orphan')) return undefined
    return withBranches(read.tracks(commitish) ? worktreeTrackingAddChanges : worktreeAddChanges, branch)
  }
  // Without `-b`, only a detached worktree is certain to leave branches alone. In the other cases
  // git may create a branch named after the folder, so the default with `heads` applies.
  return read.has('-d', '--detach') || isFullSha(commitish ?? '') ? { changes: worktreeDetachChanges } : undefined
}

/**
 * For `add` the second positional is a commit, not a folder. Other subcommands give all of theirs,
 * so `move` reports both the old and the new place. An unknown option leaves the paths out
 * altogether.
 */
function readWorktreePaths(line: GitCommandLine): string[] | undefined {
  const positionals = readWorktreeOptions(line)?.positionals
  return line.subcommand === 'add' ? positionals?.slice(0, 1) : positionals
}

const checkoutFlags = words(
  '-d --detach --no-track --no-overwrite-ignore -f --force -q --quiet -m --merge --ours --theirs --discard-changes',
)
const newBranchOptions = { checkout: words('-b -B'), switch: words('-c -C --create --force-create') }

function classifyCheckout({ verb, rest }: GitCommandLine): Answer | undefined {
  const read = readOptions(rest, checkoutFlags, newBranchOptions[verb === 'switch' ? verb : 'checkout'])
  if (!read) return undefined
  // Without `--` the count falls back to all positionals, so `hasPaths` is false. In `checkout --
  // file.txt` it is 0 of 1, and the word is a path.
  const { positionals, dashDash = positionals.length } = read
  const [target] = positionals
  const hasPaths = dashDash < positionals.length
  // Only the options that create a branch take a value here, so the first value found is the new
  // name.
  const branch = read.options.find(([, value]) => value !== undefined)?.[1]
  if (branch !== undefined) {
    if (!isValidRefName(branch) || positionals.length > 1 || hasPaths) return undefined
    return withBranches(read.tracks(target) ? switchBranchChanges : newBranchChanges, branch)
  }
  if (hasPaths) return verb === 'checkout' ? { changes: workingTreeChanges } : undefined
  if (read.has('-d', '--detach')) return { changes: detachChanges }
  // `-` and `@{-1}` mean an earlier branch that the line does not name. A second word without `--`
  // may be a path.
  if (target === undefined || positionals.length > 1 || target === '-' || target.startsWith('@{-')) return undefined
  // `checkout topic` may create `topic` from a remote branch and write its tracking settings,
  // hence `heads` and `config` in the list.
  return isFullSha(target) ? { changes: detachChanges } : withBranches(switchBranchChanges, target)
}

/**
 * A bare `git stash` is a push, and so is one that starts with an option, like `stash -u`.
 */
function classifyStash({ subcommand = 'push', rest: [, name] }: GitCommandLine): Answer | undefined {
  if (subcommand === 'branch' && isValidRefName(name)) {
    // Git creates the branch, applies the entry there and then drops it, so both refs are named.
    return { changes: stashBranchChanges, refs: [`refs/heads/${name}`, ...stashRefs] }
  }
  if (/^(?:push$|save$|pop$|-)/.test(subcommand)) return { changes: stashWriteChanges, refs: stashRefs }
  if (/^(?:drop|clear|store)$/.test(subcommand)) return { changes: stashDropChanges, refs: stashRefs }
  // Applying leaves the stash list as it was.
  return subcommand === 'apply' ? { changes: workingTreeChanges } : undefined
}

const tagFlags = words('-a --annotate -s --sign --no-sign -f --force -d --delete')
const tagValueOptions = words('-m --message -F --file -u --local-user --cleanup')

function classifyTag({ rest }: GitCommandLine): Answer | undefined {
  const read = readOptions(rest, tagFlags, tagValueOptions)
  // A deletion may name several tags. When creating, only the first word is the tag: in `tag -a -m
  // text v1 HEAD`, `HEAD` is its target.
  const names = read?.has('-d', '--delete') ? read.positionals : read?.positionals.slice(0, 1)
  if (!names?.length || !names.every(isValidRefName)) return undefined
  return { changes: ['tags'], refs: names.map((name) => `refs/tags/${name}`) }
}

/**
 * A `--` in last place has no paths after it, so it still means a reset of the whole tree.
 */
const resetsPaths = ({ rest }: GitCommandLine): boolean =>
  rest.slice(0, -1).includes('--') || rest.some((word) => word.startsWith('--pathspec-from-file'))

/** With these a rebase follows a list of steps that may name other branches. */
const rebaseStepOptions = /^(?:-i|--interactive|-x|--exec(?:=.*)?|--continue|--skip|--edit-todo)$/s

function rebaseMovesOnlyHeadBranch({ rest, configs = [] }: GitCommandLine): boolean {
  // Stays undefined until one of the two options is seen; the later one wins.
  let onlyHead: boolean | undefined
  for (const word of rest) {
    if (word === '--' || word === '--end-of-options') break
    if (word === '--abort' || word === '--quit') return true
    if (rebaseStepOptions.test(word)) return false
    if (word === '--update-refs' || word === '--no-update-refs') onlyHead = word === '--no-update-refs'
  }
  // The last `-c` counts, and its name is compared without regard to case, as git does.
  const value = configs.findLast((config) => /^rebase\.updateRefs(?:=|$)/i.test(config))?.split('=')[1]
  // An option beats the setting. With neither, the answer is false, because configuration outside
  // the command line may turn the feature on.
  return onlyHead ?? (value !== undefined && parseGitBoolean(value) === false)
}
