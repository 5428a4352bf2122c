/*
 * Pins down what a command line is said to change. Each row is split into arguments, classified
 * and pressed into one string of changes, refs and marks, so a row shows at once whether a rule
 * answered exactly or the wide default stepped in. A second test covers how global options before
 * the subcommand are scanned.
 */
import { expect, test } from 'vitest'
import { classifyGitCommand } from './classify.ts'
import { scanGlobalOptions } from './command-line.ts'

const sha = 'a'.repeat(40)

/** The changes, then the refs, then the marks. */
function summarize(line: string): string {
  // Words are split at each blank, so no row can hold an argument with a blank in it.
  const found = classifyGitCommand(line.split(' '))
  if (!found) return 'nothing'
  const marks = [
    found.configConfinedToRefs && 'confined',
    found.movesHeadBranch && 'moves',
    ...(found.worktreePaths ?? []),
  ]
  // Changes are sorted, so rows list them alphabetically, whatever order the tables have.
  return [...found.changes.toSorted(), ...(found.refs ?? []), ...marks].filter(Boolean).join(' ')
}

test.each([
  ['-c a=b status', 'nothing'],
  ['config --null --get a.b', 'nothing'],
  ['stash list', 'nothing'],
  ['symbolic-ref -q HEAD', 'nothing'],
  ['branch --format=%(refname)', 'nothing'],
  [`update-ref refs/custom/x ${sha}`, 'nothing'],
  [`update-ref refs/tags/v1 ${sha}`, 'tags refs/tags/v1'],
  [`update-ref refs/notes/x ${sha}`, 'heads'],
  ['update-ref -d --no-deref refs/remotes/origin/HEAD', 'remotes refs/remotes/origin/HEAD'],
  ['branch -D a b', 'config heads refs/heads/a refs/heads/b confined'],
  ['branch -d -r origin/a', 'remotes refs/remotes/origin/a'],
  ['branch -d -m x y', 'config heads'],
  ['branch a origin/a', 'config heads refs/heads/a confined'],
  ['branch --no-track a origin/a', 'heads refs/heads/a'],
  [`worktree add -ba /w ${sha}`, 'heads worktreeHead worktrees refs/heads/a /w'],
  ['worktree add --detach /w', 'worktreeHead worktrees /w'],
  ['worktree lock --reason why /w', 'worktrees /w'],
  ['checkout -- file.txt', 'index'],
  ['checkout topic', 'config head heads index worktreeHead worktrees refs/heads/topic confined'],
  ['checkout -', 'config head heads index worktreeHead worktrees'],
  [`switch --detach ${sha}`, 'head index worktreeHead worktrees'],
  ['stash -u', 'index stash refs/stash'],
  ['reset -q -- a', 'index'],
  ['reset --hard HEAD~', 'head heads index pausedOp moves'],
  ['-c rebase.updaterefs=OFF rebase main', 'head heads index pausedOp rebase worktreeHead worktrees moves'],
  ['rebase --no-update-refs --update-refs main', 'head heads index pausedOp rebase worktreeHead worktrees'],
  ['tag -a -m text v1 HEAD', 'tags refs/tags/v1'],
  ['bisect start', 'unknown'],
])('git %s changes %s', (line, expected) => {
  expect(summarize(line)).toBe(expected)
})

test('folder overrides combine', () => {
  // The index counts through both lists joined: `-C a -C b` puts `log` at 4.
  expect(scanGlobalOptions(['-C', 'a'], ['-C', 'b', 'log'], false)).toEqual({ pathOverride: 'a/b', verbIndex: 4 })
  expect(scanGlobalOptions(['-C', 'a'], ['-C', '/b', 'log'], false).pathOverride).toBe('/b')
  // Here `-C` is the value of `-c`, and the scan ends at `log`, so the later `-C` belongs to the
  // subcommand.
  expect(scanGlobalOptions([], ['-c', '-C', 'log', '-C', 'x'], false)).toEqual({})
})
