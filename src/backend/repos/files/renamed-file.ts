/*
 * Looks for the present name of a file that has left its path, from the surest evidence to the
 * weakest. A rename in git's status wins at once, then the chain of renames in commits is
 * followed, and last the added and untracked files are compared with the old lines.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { linesOf } from '#common/reviews/follow-lines.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { runGit } from '#backend/repos/facade/run-git.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'

/** As git does it. */
const leastAlike = 0.5
const maxCandidates = 50

/** What a file is called that is no longer where it was; undefined when it is gone. `lines`: what stood in it. */
export async function findRenamedFile(
  lib: GitLibrary,
  root: string,
  path: string,
  { lines, maxBytes }: { lines: readonly string[]; maxBytes: number },
): Promise<string | undefined> {
  const { stdout } = await runGit(lib, root, [
    'status',
    '--porcelain=v1',
    '--untracked-files=all',
    '--find-renames',
    '-z',
  ])
  // The loop and the `next()` in it share this iterator. With `-z` the old name of a rename
  // follows as a field of its own, and would otherwise be taken for an entry.
  const entries = stdout.split('\0').values()
  const added: string[] = []
  let isCommitted = false
  for (const entry of entries) {
    const name = entry.slice(3)
    // An entry such as ` D a.ts` names the path itself: the last commit still has it, so no commit
    // needs to be searched for its rename.
    isCommitted ||= name === path
    const isRenamed = /^[RC]/.test(entry)
    // Git tells what it was called in the last commit. It may have had other names since.
    if (isRenamed && entries.next().value === path) return name
    if (isRenamed || entry.startsWith('?? ') || entry.startsWith('A')) added.push(name)
  }

  // A rename that git has in a commit counts more than what looks alike.
  const committed = isCommitted ? undefined : await findCommittedName(lib, root, path)
  if (committed !== undefined) return committed
  let best: { name: string; alike: number } | undefined
  for (const name of added.slice(0, maxCandidates)) {
    const text = await readOutsideText(join(root, name), maxBytes).catch(() => '')
    const alike = similarityOf(lines, linesOf(text))
    // Of equally similar files the first stays, since a later one must be strictly better.
    if (alike >= leastAlike && alike > (best?.alike ?? 0)) best = { name, alike }
  }
  return best?.name
}

async function findCommittedName(lib: GitLibrary, root: string, path: string): Promise<string | undefined> {
  let name = path
  // Names can form a circle, as when a became b and b became a; a second visit ends the search.
  const passed = new Set<string>()
  while (!existsSync(join(root, name))) {
    if (passed.has(name)) return undefined
    passed.add(name)
    const { stdout: commit } = await runGit(lib, root, [
      'log',
      '-1',
      '--format=%H',
      'HEAD',
      '--',
      `:(top,literal)${name}`,
    ])
    if (!commit) return undefined
    const show = ['show', '--format=', '--name-status', '--find-renames', '--diff-filter=R', '-z', commit.trim(), '--']
    const fields = (await runGit(lib, root, show)).stdout.split('\0')
    // Each rename fills three fields: status, old name, new name. In `R100`, `a.ts`, `b.ts` the
    // old name is at 1, so the new one is at 2.
    const at = fields.findIndex((field, index) => index % 3 === 1 && field === name)
    if (at === -1) return undefined
    name = fields[at + 1]!
  }
  return name
}

/**
 * Counts shared lines whatever their order, each as often as both sides have it. Before a, a, b
 * and after a, b, c, d share 2 of 4 lines, which gives 0.5 and is just enough. Two empty lists
 * give NaN, which passes no comparison.
 */
function similarityOf(before: readonly string[], after: readonly string[]): number {
  const left = new Map<string, number>()
  for (const line of before) left.set(line, (left.get(line) ?? 0) + 1)
  let shared = 0
  for (const line of after) {
    const count = left.get(line) ?? 0
    if (count === 0) continue
    left.set(line, count - 1)
    shared += 1
  }
  return shared / Math.max(before.length, after.length)
}
