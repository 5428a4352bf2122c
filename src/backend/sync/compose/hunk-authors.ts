import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { CommitRecord } from './commits.ts'
import { parseDiffHunks, type CommitIdentity, type ComposeHunk } from './hunks.ts'

export const identityKey = ({ email, name }: CommitIdentity): string => (email || name).toLowerCase()

/** One for each person, the first that was met. */
export function uniqueIdentities(identities: readonly CommitIdentity[]): CommitIdentity[] {
  const byKey = new Map<string, CommitIdentity>()
  for (const identity of identities) byKey.getOrInsert(identityKey(identity), identity)
  return [...byKey.values()]
}

const readCoAuthors = (message: string): CommitIdentity[] =>
  [...message.matchAll(/^co-authored-by:[ \t]*([^<\n]*?)[ \t]*<([^>\n]+)>/gim)].map(([, name = '', email = '']) => ({
    name,
    email,
  }))

interface AuthoredHunk {
  hunk: ComposeHunk
  lines: ReadonlySet<string>
  author: CommitIdentity
  coAuthors: CommitIdentity[]
}

/** Gives each hunk the author who wrote most of its lines in the commits that it comes from. */
export async function attributeHunks(
  git: SyncGitPort,
  hunks: ComposeHunk[],
  commits: readonly CommitRecord[],
): Promise<ComposeHunk[]> {
  const authored = Map.groupBy(await readAuthoredHunks(git, commits), ({ hunk }) => hunk.fileName)
  return hunks.map((hunk) => {
    const candidates = (authored.get(hunk.fileName) ?? []).filter(
      (candidate) => !hunk.isRename || candidate.hunk.isRename,
    )
    if (candidates.length === 0) return hunk
    const lines = changedLines(hunk)
    const totals = new Map<string, number>()
    let best: { author: CommitIdentity; total: number } | undefined
    for (const candidate of candidates) {
      const key = identityKey(candidate.author)
      const total = (totals.get(key) ?? 0) + lines.intersection(candidate.lines).size
      totals.set(key, total)
      if (!best || total > best.total) best = { author: candidate.author, total }
    }
    const { author } = best!
    const others = candidates.flatMap((candidate) => [candidate.author, ...candidate.coAuthors])
    return {
      ...hunk,
      author,
      coAuthors: uniqueIdentities(others).filter((other) => identityKey(other) !== identityKey(author)),
    }
  })
}

const changedLines = ({ content }: ComposeHunk) => new Set(content.split('\n').filter((line) => /^[+-]/.test(line)))

async function readAuthoredHunks(git: SyncGitPort, commits: readonly CommitRecord[]): Promise<AuthoredHunk[]> {
  const log = await git.exec(
    ['diff-tree', '--stdin', '-r', '-p', '-U0', '--find-renames', '-l1000', '--no-ext-diff', '--no-textconv'],
    { encoding: 'latin1', stdin: commits.map(({ sha }) => `${sha}\n`).join(''), env: { GIT_DIFF_OPTS: undefined } },
  )
  const bySha = new Map(commits.map((commit) => [commit.sha, commit]))
  // Every other line of a diff begins with a word or a mark.
  return log.split(/(?:^|\n)(?=[0-9a-f]{40,64}\n)/).flatMap((part) => {
    const end = part.indexOf('\n')
    const commit = bySha.get(part.slice(0, end))
    if (!commit) return []
    const { authorName: name, authorEmail: email, authorDate: date, message } = commit
    const author = { name, email, ...(date && { date }) }
    const coAuthors = readCoAuthors(message)
    return parseDiffHunks(part.slice(end + 1)).map((hunk) => ({ hunk, lines: changedLines(hunk), author, coAuthors }))
  })
}
