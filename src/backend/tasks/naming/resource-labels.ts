/*
 * Collects short texts about a task's surroundings, without blanks or repetitions, in the order
 * repositories, issue, links.
 */
import type { AppDatabase } from '#backend/storage/app-database.ts'

interface LabelledLink {
  kind: string
  identifier?: string | null
  title?: string | null
}

const kindNames: Record<string, string> = { issue: 'Issue', pr: 'Pull request' }

/**
 * With both parts this gives "12: Fix the cart", with one of them just that part, and with neither
 * an empty text.
 */
const describe = ({ identifier, title }: Omit<LabelledLink, 'kind'>) =>
  [identifier?.trim(), title?.trim()].filter(Boolean).join(': ')

/** Describes a task to the model that names it: its repositories, the issue it came from, and its links. */
export function collectResourceLabels(
  db: Pick<AppDatabase, 'getRepos'>,
  places: readonly { repoId: string }[],
  sourceIssue?: Omit<LabelledLink, 'kind'>,
  links: readonly LabelledLink[] = [],
): string[] {
  const repos = db.getRepos()
  // Takes the last part that isn't empty, so `/work/shop/` gives `shop`. An unknown repository
  // gives undefined, which is filtered out below.
  const ofRepos = places.map(({ repoId }) => {
    const repo = repos.find(({ id }) => id === repoId)
    return (repo?.name || repo?.path)?.split(/[\\/]/).findLast(Boolean)
  })
  // An issue without an identifier is left out, even if it has a title.
  const ofIssue = sourceIssue?.identifier?.trim() && describe(sourceIssue)
  const ofLinks = links.map((link) => describe(link) && `${kindNames[link.kind] ?? 'Link'} ${describe(link)}`)
  return [...new Set([...ofRepos, ofIssue, ...ofLinks])].filter((label): label is string => Boolean(label))
}
