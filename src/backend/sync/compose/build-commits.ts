import { errorMessage } from '#common/text/error-message.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createCommitFromTree, type CommitSigning } from './commits.ts'
import { ComposeError } from './compose-errors.ts'
import { identityKey, uniqueIdentities } from './hunk-authors.ts'
import { createPatchSequence, type CommitIdentity, type ComposeHunk } from './hunks.ts'
import { withScratchIndex } from './trees.ts'

export interface PlannedCommit {
  /** Unique within the plan. */
  id: string
  message: string
  hunkIndices: readonly number[]
}

export interface BuiltCommits {
  headSha: string
  /** The tree of the last commit. */
  treeSha: string
  /** The commits' ids, by their ids in the plan. */
  shaMap: Map<string, string>
}

/** Makes the planned commits one on another. No ref holds them yet, and no file of the repository is touched. */
export async function buildPlanCommits(
  git: SyncGitPort,
  {
    baseSha,
    commits,
    hunks,
    signing,
  }: { baseSha: string; commits: readonly PlannedCommit[]; hunks: readonly ComposeHunk[]; signing: CommitSigning },
): Promise<BuiltCommits> {
  const byIndex = new Map(hunks.map((hunk) => [hunk.index, hunk]))
  const patches = createPatchSequence(hunks)
  const shaMap = new Map<string, string>()
  let parent = baseSha
  let treeSha = baseSha
  await withScratchIndex(git, 'compose-idx', baseSha, async (index) => {
    for (const { id, message, hunkIndices } of commits) {
      const own = hunkIndices.map((hunkIndex) => {
        const hunk = byIndex.get(hunkIndex)
        if (!hunk) throw new ComposeError('OPERATION_FAILED', `Hunk index ${hunkIndex} not found`)
        return hunk
      })
      const patch = patches.assemblePatch(own)
      if (!patch) throw new ComposeError('OPERATION_FAILED', `Empty patch for commit: ${message}`)
      await index.applyPatch(patch).catch((err: unknown) => {
        const subject = message.split('\n', 1)[0]
        const text = `git apply failed for commit '${subject}': ${errorMessage(err)}`
        throw new ComposeError('OPERATION_FAILED', text, err)
      })
      treeSha = await index.writeTree()
      const { author, coAuthors } = attributeCommitAuthor(own)
      parent = await createCommitFromTree(git, treeSha, [parent], withCoAuthors(message, coAuthors), {
        author,
        signing,
      })
      shaMap.set(id, parent)
    }
  })
  return { headSha: parent, treeSha, shaMap }
}

/** The author of most of the hunks; the others are co-authors. Changes that nobody committed yet have none. */
export function attributeCommitAuthor(hunks: readonly ComposeHunk[]): {
  author?: CommitIdentity
  coAuthors: CommitIdentity[]
} {
  const authored = hunks.filter(({ author }) => author !== undefined)
  const counts = Map.groupBy(authored, ({ author }) => identityKey(author!))
  let author: CommitIdentity | undefined
  let most = 0
  for (const [first, ...others] of counts.values()) {
    if (others.length + 1 <= most) continue
    most = others.length + 1
    author = first!.author
  }
  if (!author) return { coAuthors: [] }
  const everybody = authored.flatMap((hunk) => [hunk.author!, ...(hunk.coAuthors ?? [])])
  const coAuthors = uniqueIdentities(everybody).filter((other) => identityKey(other) !== identityKey(author))
  return { author, coAuthors }
}

function withCoAuthors(message: string, coAuthors: readonly CommitIdentity[]): string {
  if (coAuthors.length === 0) return message
  const trailers = coAuthors.map(({ name, email }) => `Co-authored-by: ${name} <${email}>`)
  // Trailers that the message ends with stay one block with these.
  const hasTrailers = /\n\n(?:[A-Za-z-]+: [^\n]+\n?)+$/.test(message)
  return `${message.trimEnd()}${hasTrailers ? '\n' : '\n\n'}${trailers.join('\n')}`
}

/** What the hunks make of the base when all are applied at once. */
export const readTreeOfHunks = (
  git: SyncGitPort,
  baseSha: string,
  kept: readonly ComposeHunk[],
  all: readonly ComposeHunk[],
): Promise<string> =>
  withScratchIndex(git, 'compose-filtered-idx', baseSha, async (index) => {
    const patch = createPatchSequence(all).assemblePatch(kept)
    if (patch) await index.applyPatch(patch)
    return index.writeTree()
  })

/** New commits must carry exactly the captured changes before any ref may move to them. */
export function verifyComposed({ treeSha }: BuiltCommits, expectedTree: string): void {
  if (treeSha !== expectedTree)
    throw new ComposeError(
      'SAFETY_CHECK_FAILED',
      'Diff verification failed: the new commits do not add up to the captured changes',
    )
}
