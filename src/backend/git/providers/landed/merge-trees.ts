import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runReads, type HistoryReads } from './histories.ts'

export interface TreeMerge {
  /** With conflict markers where there are conflicts. An old git gives none then. */
  tree: string | undefined
  conflicts: readonly string[]
}

export interface MergeSides {
  /** An ancestor of `ours`. Without one, git finds what the two have in common. */
  base?: string | undefined
  ours: string
  /** A commit, but with a base the id of a tree. */
  theirs: string
}

/** What a merge gives, without a working tree. Names are in Latin-1, one character for each byte. */
export async function mergeTrees(reads: HistoryReads, { base, ours, theirs }: MergeSides): Promise<TreeMerge> {
  const { git } = reads
  if (!(await git.supports('git:merge-tree:write-tree'))) return mergeByIndex(reads, { base, ours, theirs })
  const takesTrees = await git.supports('git:merge-tree:trees')
  const other = base && !takesTrees ? await writeCommit(reads, { tree: theirs, parents: [base] }) : theirs
  const { stdout, stderr } = await git.run(
    { ...runReads(reads), expectedExitCodes: [1] },
    'merge-tree',
    '--write-tree',
    '-z',
    '--name-only',
    '--no-messages',
    base && takesTrees ? `--merge-base=${base}` : undefined,
    ours,
    other,
  )
  const [tree, ...conflicts] = stdout.split('\0').filter(Boolean)
  if (!tree) throw new Error(stderr || 'git merge-tree wrote no tree')
  return { tree, conflicts }
}

/** A commit of the tree with that id, which no ref holds. The same content gives the same commit, so asking again leaves nothing more behind. */
export async function writeCommit(
  reads: HistoryReads,
  { tree, parents }: { tree: string; parents: readonly string[] },
): Promise<string> {
  const people = ['author', 'committer'].map((role) => `${role} Orvane <orvane> 0 +0000`)
  const stdin = [`tree ${tree}`, ...parents.map((parent) => `parent ${parent}`), ...people, '', ''].join('\n')
  const run = { ...runReads(reads), stdin }
  return (await reads.git.run(run, 'hash-object', '-t', 'commit', '-w', '--stdin')).stdout.trim()
}

export const readTreeId = async (reads: HistoryReads, revision: string): Promise<string> =>
  (await reads.git.run(runReads(reads), 'rev-parse', '--verify', `${revision}^{tree}`)).stdout.trim()

/** As git merged before it could do so without an index. It follows no renames, so more ends in a conflict. */
async function mergeByIndex(reads: HistoryReads, { base, ours, theirs }: MergeSides): Promise<TreeMerge> {
  const { git } = reads
  const folder = join(tmpdir(), `orvane-merge-${randomUUID()}`)
  const files = join(folder, 'files')
  const run = {
    ...runReads(reads),
    env: { ...reads.env, GIT_INDEX_FILE: join(folder, 'index'), GIT_WORK_TREE: files },
  }
  await mkdir(files, { recursive: true })
  try {
    const common = base ?? (await git.run(runReads(reads), 'merge-base', ours, theirs)).stdout.trim()
    await git.run(run, 'read-tree', '-i', '-m', '--aggressive', common, ours, theirs)
    await git.run({ ...run, errors: 'ignore' }, 'merge-index', '-o', '-q', 'git-merge-one-file', '-a')
    const { stdout } = await git.run(run, 'ls-files', '--unmerged', '-z')
    const conflicts = new Set([...stdout.matchAll(/\t([^\0]+)\0/g)].map(([, path]) => path!))
    const tree = conflicts.size > 0 ? undefined : (await git.run(run, 'write-tree')).stdout.trim()
    return { tree, conflicts: [...conflicts] }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
