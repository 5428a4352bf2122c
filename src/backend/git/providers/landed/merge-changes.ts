import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { CodedError } from '#common/server/coded-error.ts'
import { gitFeatures } from '#backend/git/process/features.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import { runReads, type HistoryReads } from './histories.ts'
import { mergeTrees } from './merge-trees.ts'

/** What a rebase would lose: it replays no merge commit, and so nothing that somebody has changed in one. */
export interface MergeChanges {
  /** One for each such merge commit. */
  commits: readonly string[]
  /** The merges and the branch's other commits, in the order in which they are replayed. */
  replayed: readonly string[]
  /** An interactive rebase with this editor, and `steps` as its input, replays them where the merge commits stood. */
  editor: string
  steps: string
}

/**
 * Reads the branch's own history, with our steps behind their merge commits, and then git's list. That has the merge commits
 * too where the rebase keeps them, but with the branches that they join in another order.
 */
const editorScript = `
function put(to) { while (at < to) if ((++at) in steps) print steps[at] }
NR == FNR { if (/^pick/) steps[NR] = $0; else places[$1] = NR; last = NR; next }
/^label/ { keepsMerges = 1 }
/^pick/ && !keepsMerges && $2 in places { put(places[$2]) }
{ print }
/^merge/ && (places[$3] + 1) in steps { print steps[places[$3] + 1]; delete steps[places[$3] + 1] }
END { put(last) }
`
// By bytes, since the awk of macOS ends at what is no text in the person's language.
const editor = `edit() { LC_ALL=C awk '${editorScript}' - "$1" >"$1.new" && mv "$1.new" "$1"; }; edit`

const subject = 'Keep what was changed in a merge commit'

const writtenMergesNeed = 'git:merge-tree:write-tree'

/** Nothing for a branch without such merge commits. Refuses where this git would lose what they hold. */
export async function readMergeChanges(
  reads: HistoryReads,
  { upstream, tip }: { upstream: string; tip: string },
): Promise<MergeChanges | undefined> {
  const { git, cwd, signal, env } = reads
  if (!(await git.supports(writtenMergesNeed))) {
    await refuseLostChanges(reads, { upstream, tip })
    return undefined
  }
  const log = async (...args: string[]) =>
    (await git.run({ cwd, cancellation: signal, env, configs: logReadConfigs, timeout: 0 }, 'log', ...args, '--'))
      .stdout
  // Names follow only where somebody changed what git had merged. Git can't tell that of more than two branches.
  const changes = ['--merges', '--max-parents=2', '--remerge-diff', '--name-only', '--format=%x01%H']
  const merges = await log(...changes, `${upstream}..${tip}`)
  const changed = new Set([...merges.matchAll(/^\u0001(\w+)\n+(?!\u0001)./gm)].map(([, sha]) => sha))
  if (changed.size === 0) return undefined

  /** In bytes, whatever names and messages are encoded in. */
  const run: ExecBytes = async (args, stdin, more) => {
    const options = { cwd, cancellation: signal, configs: logReadConfigs, timeout: 0, encoding: 'latin1' } as const
    const isMerge = args[0] === 'merge-tree'
    const input = stdin === undefined ? undefined : Buffer.from(stdin, 'latin1')
    const run = { ...options, env: { ...env, ...more }, stdin: input, ...(isMerge && { expectedExitCodes: [1] }) }
    return (await git.run(run, ...args)).stdout
  }
  const commits: string[] = []
  const steps: string[] = []
  const replayed: string[] = []
  const range = ['--cherry-pick', '--right-only', `${upstream}...${tip}`]
  for (const line of (await log('--topo-order', '--reverse', '--format=%h %H %P', ...range)).trim().split('\n')) {
    const [place = '', sha = '', ...parents] = line.split(' ')
    steps.push(place)
    if (parents.length < 2) replayed.push(sha)
    const commit = changed.has(sha) && (await commitChange(run, sha))
    if (!commit) continue
    commits.push(commit)
    replayed.push(commit)
    steps.push(`pick ${commit} ${subject}`)
  }
  return commits.length > 0 ? { commits, replayed, editor, steps: `${steps.join('\n')}\n` } : undefined
}

/** An old git shows what neither side of a merge had, and that may also be how somebody has resolved its conflicts. */
async function refuseLostChanges(reads: HistoryReads, { upstream, tip }: { upstream: string; tip: string }) {
  const { git } = reads
  const format = ['--merges', '--max-parents=2', '--cc', '-M', '--no-color', '--format=/%H %P']
  const { stdout } = await git.run(
    { ...runReads(reads), configs: logReadConfigs },
    'log',
    ...format,
    `${upstream}..${tip}`,
    '--',
  )
  for (const part of stdout.split(/^(?=\/\w+ )/m)) {
    const [, sha, ours, theirs] = /^\/(\w+) (\w+) (\w+)/.exec(part) ?? []
    if (!sha || !ours || !theirs) continue
    const changed = Array.from(part.matchAll(/^diff --(?:cc|combined) "?(.+?)"?$/gm), ([, path]) => path!)
    if (changed.length === 0) continue
    const { conflicts } = await mergeTrees(reads, { ours, theirs })
    if (changed.every((path) => conflicts.includes(path))) continue
    const [needed, installed] = [gitFeatures[writtenMergesNeed], await git.version()]
    throw new CodedError(
      'MERGE_CHANGES_LOST',
      `Somebody has changed files in the merge commit ${sha.slice(0, 7)}, and a rebase with Git ${installed} would lose that. Merge instead, or install Git ${needed} or later.`,
      { kind: 'conflict' },
    )
  }
}

type ExecBytes = (args: readonly string[], stdin?: string, env?: NodeJS.ProcessEnv) => Promise<string>

/** A commit with what somebody has changed in a merge commit, apart from its conflicts: a rebase asks for those anew. */
async function commitChange(run: ExecBytes, merge: string): Promise<string | undefined> {
  const mergeTree = ['merge-tree', '--write-tree', '-z', '--name-only', '--no-messages', '--allow-unrelated-histories']
  const [tree = '', ...conflicted] = splitNul(await run([...mergeTree, `${merge}^1`, `${merge}^2`]))
  const base = conflicted.length > 0 ? await resolveConflicts(run, { tree, conflicted, merge }) : tree
  const commit = await run(['cat-file', 'commit', merge])
  const [, own] = /^tree (.*)/.exec(commit) ?? []
  if (own === base) return undefined
  const [people = ''] = /^author .*\ncommitter .*(?:\nencoding .*)?/m.exec(commit) ?? []
  const message = `${subject}\n${commit.slice(commit.indexOf('\n\n') + 1)}`
  const write = async (header: string) =>
    (await run(['hash-object', '-t', 'commit', '-w', '--stdin'], `${header}\n${people}\n\n${message}`)).trim()
  return write(`tree ${own}\nparent ${await write(`tree ${base}`)}`)
}

const changesOnly = ['--unified=0', '--inter-hunk-context=0', '--no-ext-diff', '--no-textconv', '--no-color']

/** What git makes of a merge, with its conflicts resolved as the merge commit has them. */
async function resolveConflicts(
  run: ExecBytes,
  { tree, conflicted, merge }: { tree: string; conflicted: readonly string[]; merge: string },
): Promise<string> {
  const index = join(tmpdir(), `orvane-merge-${randomUUID()}`)
  const env = { GIT_INDEX_FILE: index }
  try {
    await run(['read-tree', merge], undefined, env)
    const differing = splitNul(await run(['diff-tree', '-r', '-z', '--no-renames', merge, tree]))
    const entries: string[] = []
    for (let at = 0; at < differing.length; at += 2) {
      const [ownMode = '', mode = '', ownBlob = '', blob = ''] = differing[at]!.slice(1).split(' ')
      const path = differing[at + 1]!
      if (!conflicted.includes(path)) entries.push(`${mode} ${blob}\t${path}\0`)
      else if (ownMode.startsWith('100') && mode.startsWith('100')) {
        const diff = await run(['diff', ...changesOnly, blob, ownBlob])
        const text = takeBackEdits(await run(['cat-file', 'blob', ownBlob]), diff)
        const resolved = await run(['hash-object', '-w', '--stdin'], text)
        entries.push(`${ownMode} ${resolved.trim()}\t${path}\0`)
      }
    }
    // First those without a mode, which are deleted: another may come in the place of their folder.
    await run(['update-index', '--add', '-z', '--index-info'], entries.sort().join(''), env)
    return (await run(['write-tree'], undefined, env)).trim()
  } finally {
    await rm(index, { force: true })
  }
}

const linesOf = (text: string): string[] => text.split(/(?<=\n)/)

/** Takes back what a diff has changed, but for git's conflicts. Without their markers, all of it may belong to one. */
function takeBackEdits(text: string, diff: string): string {
  const edits: string[][] = []
  let hasConflicts = false
  let isInConflict = false
  for (const hunk of diff.split(/(?<=\n)(?=@@ )/).slice(1)) {
    const changes = linesOf(hunk)
    const marker = changes.findLast((line) => /^-[<>]{7,} /.test(line))
    if (!isInConflict && !marker) edits.push(changes)
    hasConflicts ||= marker !== undefined
    if (marker) isInConflict = marker.startsWith('-<')
  }
  if (!hasConflicts) return text
  const lines = linesOf(text)
  for (const [head = '', ...changes] of edits.toReversed()) {
    const [, start, count = '1'] = /\+(\d+)(?:,(\d+))?/.exec(head) ?? []
    const before = changes.flatMap((line, at) => {
      if (!line.startsWith('-')) return []
      // Git says below a last line that nothing ends it.
      return line.slice(1, changes[at + 1]?.startsWith('\\') ? -1 : undefined)
    })
    lines.splice(Number(start) - (count === '0' ? 0 : 1), Number(count), ...before)
  }
  return lines.join('')
}
