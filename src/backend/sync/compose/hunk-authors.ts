/*
 * Works out who wrote each hunk of a regrouped change by comparing its lines with the diffs of the
 * commits it comes from. `attributeHunks` reads those diffs in one git call, groups their hunks by
 * file, and then looks up each given hunk among the candidates for its file. The input hunks stay
 * as they are: copies come back in the same order.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { CommitRecord } from './commits.ts'
import { parseDiffHunks, type CommitIdentity, type ComposeHunk } from './hunks.ts'

/**
 * The email decides and the name serves only when the email is empty, so `Ann <A@x>` and `ann b
 * <a@x>` count as one person.
 */
export const identityKey = ({ email, name }: CommitIdentity): string => (email || name).toLowerCase()

/** One for each person, the first that was met. */
export function uniqueIdentities(identities: readonly CommitIdentity[]): CommitIdentity[] {
  const byKey = new Map<string, CommitIdentity>()
  for (const identity of identities) byKey.getOrInsert(identityKey(identity), identity)
  return [...byKey.values()]
}

/**
 * Matches on any line of the message, in any letter case. The name may be empty, the email may
 * not.
 */
const readCoAuthors = (message: string): CommitIdentity[] =>
  [...message.matchAll(/^co-authored-by:[ \t]*([^<\n]*?)[ \t]*<([^>\n]+)>/gim)].map(([, name = '', email = '']) => ({
    name,
    email,
  }))

interface AuthoredHunk {
  hunk: ComposeHunk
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
  const files = new Map([...authored].map(([fileName, candidates]) => [fileName, createFileAuthors(candidates)]))
  const attributed: ComposeHunk[] = []
  for (const hunk of hunks) {
    // A pure rename has no changed lines to compare, so only commits that also purely renamed to
    // this path are candidates, and the first of them wins.
    const moves = hunk.isRename && authored.get(hunk.fileName)?.filter((candidate) => candidate.hunk.isRename)
    const file = moves ? createFileAuthors(moves) : files.get(hunk.fileName)
    // Without candidates nothing is spread here, and the hunk keeps the author fields it came
    // with.
    attributed.push({ ...hunk, ...file?.authorsOf(hunk) })
    // A generated file can have thousands of hunks.
    await yieldToEventLoop()
  }
  return attributed
}

function createFileAuthors(candidates: readonly AuthoredHunk[]) {
  const keys = candidates.map(({ author }) => identityKey(author))
  const people = uniqueIdentities(candidates.flatMap(({ author, coAuthors }) => [author, ...coAuthors]))
  // Built on the first hunk that needs it, then reused for the rest of the file.
  let holders: Map<string, number[]> | undefined

  /** Finds the candidates that changed each line. */
  function findHolders() {
    const found = new Map<string, number[]>()
    for (const [at, { hunk }] of candidates.entries())
      for (const line of changedLines(hunk)) found.getOrInsert(line, []).push(at)
    return found
  }

  function findAuthor(hunk: ComposeHunk): CommitIdentity | undefined {
    // The first candidate stands when no line matches, as with binary changes.
    let author = candidates[0]?.author
    if (candidates.length < 2) return author
    holders ??= findHolders()
    const shared = new Uint32Array(candidates.length)
    for (const line of changedLines(hunk)) for (const at of holders.get(line) ?? []) shared[at]!++
    const totals = new Map<string, number>()
    let most = 0
    // Counts add up per person: shared counts 2, 3, 2 for Ann, Bob, Ann end with Ann at 4. A tie
    // keeps whoever got there first.
    for (const [at, count] of shared.entries()) {
      if (count === 0) continue
      const total = (totals.get(keys[at]!) ?? 0) + count
      totals.set(keys[at]!, total)
      if (total > most) [most, author] = [total, candidates[at]!.author]
    }
    return author
  }

  return {
    authorsOf(hunk: ComposeHunk): Pick<ComposeHunk, 'author' | 'coAuthors'> {
      const author = findAuthor(hunk)
      if (!author) return {}
      // Everyone else met in the candidates is credited, even without a line in this hunk.
      return { author, coAuthors: people.filter((other) => identityKey(other) !== identityKey(author)) }
    },
  }
}

/**
 * The leading mark stays, so adding and removing the same text differ. Repeated lines count once.
 */
const changedLines = ({ content }: ComposeHunk) => new Set(content.split('\n').filter((line) => /^[+-]/.test(line)))

async function readAuthoredHunks(git: SyncGitPort, commits: readonly CommitRecord[]): Promise<AuthoredHunk[]> {
  const log = await git.exec(
    ['diff-tree', '--stdin', '-r', '-p', '-U0', '--find-renames', '-l1000', '--no-ext-diff', '--no-textconv'],
    { encoding: 'latin1', stdin: commits.map(({ sha }) => `${sha}\n`).join(''), env: { GIT_DIFF_OPTS: undefined } },
  )
  const bySha = new Map(commits.map((commit) => [commit.sha, commit]))
  // Every other line of a diff begins with a word or a mark.
  return log.split(/(?:^|\n)(?=[0-9a-f]{40,64}\n)/).flatMap((part) => {
    // An empty log gives one empty part, which matches no commit and is dropped.
    const end = part.indexOf('\n')
    const commit = bySha.get(part.slice(0, end))
    if (!commit) return []
    const { authorName: name, authorEmail: email, authorDate: date, message } = commit
    const author = { name, email, ...(date && { date }) }
    const coAuthors = readCoAuthors(message)
    return parseDiffHunks(part.slice(end + 1)).map((hunk) => ({ hunk, author, coAuthors }))
  })
}
