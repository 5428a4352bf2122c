import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CheckoutChange } from '#backend/repos/checkout/checkout-change.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { copyIndex } from '#backend/git/process/copy-index.ts'

/** An index beside the repository's own, for building trees. */
export interface ScratchIndex {
  /** Git with this index, and no other. */
  exec: SyncGitPort['exec']
  applyPatch(patch: string): Promise<void>
  writeTree(): Promise<string>
}

/** Starts from a tree, or without one from a copy of the repository's index. */
export async function withScratchIndex<Result>(
  git: SyncGitPort,
  name: 'compose-idx' | 'compose-workdir' | 'compose-filtered-idx',
  startTree: string | undefined,
  work: (index: ScratchIndex) => Promise<Result>,
): Promise<Result> {
  const path = join(tmpdir(), `${name}-${randomUUID()}`)
  const env = { GIT_INDEX_FILE: path }
  const exec: SyncGitPort['exec'] = (args, options) => git.exec(args, { ...options, env: { ...options?.env, ...env } })
  try {
    if (startTree === undefined) await copyIndex(await readIndexPath(git), path)
    else await exec(['read-tree', startTree])
    return await work({
      exec,
      async applyPatch(patch) {
        await exec([...plainApply, 'apply', '--cached', '--whitespace=nowarn', '-'], {
          stdin: Buffer.from(patch, 'latin1'),
        })
      },
      writeTree: async () => (await exec(['write-tree'])).trim(),
    })
  } finally {
    await rm(path, { force: true }).catch(() => {})
  }
}

const readIndexPath = async (git: SyncGitPort): Promise<string> =>
  join((await git.exec(['rev-parse', '--absolute-git-dir'])).trim(), 'index')

/** A patch of ours fits to the byte, so nothing may be bent to make it fit. */
export const plainApply = ['-c', 'apply.ignoreWhitespace=no', '-c', 'apply.whitespace=nowarn']

const plainDiff = [
  'diff-tree',
  '-r',
  '-p',
  '-U3',
  '--inter-hunk-context=0',
  '--binary',
  '--full-index',
  '--find-renames',
  '-l1000',
  '--no-ext-diff',
  '--no-textconv',
  '--no-color',
]

/** The patch from one tree to another, with one character for each byte. The person's settings don't change it. */
export const diffTrees = (git: SyncGitPort, from: string, to: string): Promise<string> =>
  git.exec([...plainDiff, from, to], { encoding: 'latin1', env: { GIT_DIFF_OPTS: undefined } })

/** Each entry as `:MODE MODE SHA SHA STATUS`, NUL, path, NUL; with one character for each byte. */
export const listTreeChanges = (git: SyncGitPort, from: string, to: string): Promise<string> =>
  git.exec(['diff-tree', '-r', '-z', '--raw', '--no-renames', '--no-abbrev', from, to], { encoding: 'latin1' })

/**
 * For `prepare`: makes the index fit a branch that moves. Files are not touched: what the new commit lacks shows as a change
 * that is not staged, and whatever else the person has staged stays so.
 */
export const adoptInIndex =
  (git: SyncGitPort, from: string, to: string): CheckoutChange['prepare'] =>
  async ({ inPlace }) => {
    const changes = await listTreeChanges(git, from, to)
    const entries = [...changes.matchAll(/:\d+ (\d+) [0-9a-f]+ ([0-9a-f]+) [^\0]*\0([^\0]+)\0/gy)]
    const lines = entries.map(([, mode, sha, path]) => `${Number(mode) === 0 ? '0' : mode} ${sha}\t${path}\0`)
    if (lines.length === 0) return []
    await inPlace(['update-index', '-z', '--index-info'], { stdin: Buffer.from(lines.join(''), 'latin1') })
    // It "fails" when files differ from the index.
    await inPlace(['update-index', '-q', '--refresh']).catch(() => {})
    return []
  }
