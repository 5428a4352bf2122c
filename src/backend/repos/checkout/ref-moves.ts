import { GitError } from '#backend/git/process/errors.ts'

/** Git run in the checkout. */
export type RunGit = (
  args: readonly string[],
  options?: { stdin?: string | Uint8Array; env?: NodeJS.ProcessEnv },
) => Promise<string>

export interface RefMove {
  /** The ref's full name. */
  ref: string
  /** Null for one that is new. */
  from: string | null
  /** Null for one that goes. */
  to: string | null
}

const isInWayOf = (one: string, other: string) => other.startsWith(`${one}/`) || one.startsWith(`${other}/`)

export const reversed = ({ ref, from, to }: RefMove): RefMove => ({ ref, from: to, to: from })

/** Moves all refs, or none: each only while it is where it was seen. */
export async function moveRefs(git: RunGit, moves: readonly RefMove[], reason: string): Promise<void> {
  const moveTogether = async (some: readonly RefMove[]) => {
    const lines = some.map(({ ref, from, to }) => {
      if (to === null) return `delete ${ref} ${from}\n`
      return from === null ? `create ${ref} ${to}\n` : `update ${ref} ${to} ${from}\n`
    })
    if (lines.length > 0) await git(['update-ref', '-m', reason, '--stdin'], { stdin: lines.join('') })
  }
  const gone = moves.filter(({ to }) => to === null)
  const kept = moves.filter(({ to }) => to !== null)
  // Git doesn't take `a` away and make `a/b` in one go.
  const isInTheWay = gone.some((one) => kept.some((other) => isInWayOf(one.ref, other.ref)))
  if (!isInTheWay) return moveTogether(moves)
  await moveTogether(gone)
  try {
    await moveTogether(kept)
  } catch (err) {
    await moveTogether(gone.map(reversed))
    throw err
  }
}

/** Where the refs are now, by their full names. */
export async function readRefs(git: RunGit, refs: readonly string[]): Promise<Map<string, string>> {
  if (refs.length === 0) return new Map()
  const listed = await git(['for-each-ref', '--format=%(refname) %(objectname)', ...refs])
  return new Map(
    listed
      .split('\n')
      .filter(Boolean)
      .map((line) => line.split(' ', 2) as [string, string]),
  )
}

/** The first ref that is not where its move leads. */
export async function findElsewhere(git: RunGit, moves: readonly RefMove[]): Promise<string | undefined> {
  const now = await readRefs(
    git,
    moves.map(({ ref }) => ref),
  )
  return moves.find(({ ref, to }) => (now.get(ref) ?? null) !== to)?.ref
}

/** For refs that stay where they are: fails when one is elsewhere by now. */
export async function assertUnmoved(git: RunGit, refs: readonly RefMove[]): Promise<void> {
  const moved = await findElsewhere(
    git,
    refs.filter(({ from, to }) => from === to),
  )
  if (moved !== undefined) throw new Error(`${moved} has moved meanwhile`)
}

/** What is checked out: a branch by its full name, or a commit. */
export async function readHead(git: RunGit): Promise<string> {
  const branch = await git(['symbolic-ref', '--quiet', 'HEAD']).catch((err: unknown) => {
    if (err instanceof GitError && err.exitCode === 1) return ''
    throw err
  })
  return (branch || (await git(['rev-parse', 'HEAD']))).trim()
}

export const isBranch = (head: string) => head.startsWith('refs/')

/** Makes something else what is checked out. Fails where somebody has committed on no branch since it was `from`. */
export async function checkOut(git: RunGit, head: string, reason: string, from?: string): Promise<void> {
  const seen = from === undefined || isBranch(from) ? [] : [from]
  const findCommit = async () => (seen.length > 0 ? (await readRefs(git, [head])).get(head) : undefined)
  const to = isBranch(head) ? await findCommit() : head
  if (to !== undefined) await git(['update-ref', '--no-deref', '-m', reason, 'HEAD', to, ...seen])
  if (isBranch(head)) await git(['symbolic-ref', '-m', reason, 'HEAD', head])
}
