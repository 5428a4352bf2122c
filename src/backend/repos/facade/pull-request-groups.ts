/**
 * Sorts a newest-first list of commits into groups: one for each pull request number found in the
 * commits' text, and one for each commit that names none. The finder looks only at summary and
 * message, and the grouping asks it once per commit unless the caller passes its own function. A
 * group takes its title and date from its first member, the newest, while its files are gathered
 * from all members.
 */
interface GroupedFile {
  path: string
  oldPath?: string
}

export interface GroupableCommit<File extends GroupedFile = GroupedFile> {
  sha: string
  summary: string
  message: string
  author: string
  date: number
  parents: readonly string[]
  files: readonly File[]
  stats?: { additions: number; deletions: number; files: number }
}

export interface CommitGroup<File extends GroupedFile = GroupedFile> {
  pullRequest: number | null
  title: string
  date: number
  commits: Omit<GroupableCommit, 'parents' | 'files'>[]
  merge: boolean
  files: File[]
  /** Null when other commits lie between the group's. */
  range: { from: string; to: string } | null
}

/**
 * Finds the pull request that a commit came from, by the words that git hosts write into the commits of a merged one.
 */
export function findPullRequestOfCommit(summary: string, message: string): { number: number; title: string } | null {
  // The summary of a merge names branches; the title follows in the body.
  const bodyTitle = message
    .split('\n')
    .slice(1)
    .map((line) => line.trim())
    .find((line) => line && !line.startsWith('See merge request'))
  // The first match wins, so the words of the summary go before a line of the body. `Fix login
  // (#42)` matches the fourth pattern and gives 42, with the text before the match, trimmed to
  // `Fix login`, as title.
  const patterns: [pattern: RegExp, text: string, title: (match: RegExpExecArray) => string | undefined][] = [
    [/^Merge pull request #(\d+)\b/, summary, () => bodyTitle],
    [/^Merged PR (\d+):(.*)$/, summary, (match) => match[2]],
    [/^Merged in .*\(pull request #(\d+)\)/, summary, () => bodyTitle],
    [/\((?:pull request )?[#!](\d+)\)\s*$/, summary, (match) => summary.slice(0, match.index)],
    [/^See merge request \S*!(\d+)\s*$/m, message, () => bodyTitle],
  ]
  for (const [pattern, text, title] of patterns) {
    const match = pattern.exec(text)
    // An empty title falls back to the summary: `(#42)` alone leaves nothing before its match.
    if (match) return { number: Number(match[1]), title: title(match)?.trim() || summary }
  }
  return null
}

/** The commits come newest first, and so do the groups. */
export function groupCommitsByPullRequest<File extends GroupedFile>(
  commits: readonly GroupableCommit<File>[],
  pullRequestFor = ({ summary, message }: GroupableCommit<File>) => findPullRequestOfCommit(summary, message),
): CommitGroup<File>[] {
  const listed = commits.map((commit, position) => ({ commit, position, pullRequest: pullRequestFor(commit) }))
  // A commit without a number is its own key, compared by identity, so two such commits stay apart
  // even with equal text.
  const groups = Map.groupBy(listed, ({ commit, pullRequest }) => pullRequest?.number ?? commit)

  return Array.from(groups.values(), (members) => {
    const [first, last] = [members[0]!, members.at(-1)!]
    const files = new Map<string, File>()
    // An older member's entry replaces a newer one until an entry has `oldPath`, so a rename isn't
    // lost to a later edit of the same file.
    for (const file of members.flatMap(({ commit }) => commit.files))
      if (!files.get(file.path)?.oldPath) files.set(file.path, file)
    // Positions 3, 4, 5 give 5 - 3 = 3 - 1, a run without gaps; 3 and 5 don't. A root commit has
    // no parent to start from, so its range is null too.
    const from = last.position - first.position === members.length - 1 ? last.commit.parents[0] : undefined
    return {
      pullRequest: first.pullRequest?.number ?? null,
      title: first.pullRequest?.title || first.commit.summary,
      date: first.commit.date,
      commits: members.map(({ commit: { sha, summary, message, author, date, stats } }) => ({
        sha,
        summary,
        message,
        author,
        date,
        ...(stats && { stats }),
      })),
      merge: members.some(({ commit }) => commit.parents.length > 1),
      files: [...files.values()].sort((a, b) => (a.path < b.path ? -1 : 1)),
      range: from ? { from, to: first.commit.sha } : null,
    }
  })
}
