/** Ready groupings of pull requests, and how much one concerns a person. */
import type { ProviderAccountRecord, ProviderPullRequestRecord } from '../providers/provider-records.ts'
import { parseEntityUniqueId, type EntityUniqueId } from './entity-ids.ts'

export type GroupedPullRequest = Pick<
  ProviderPullRequestRecord,
  'assignees' | 'author' | 'reviews' | 'repository' | 'mergeableState'
> & {
  /**
   * Must be a list that `parseEntityUniqueId` accepts when grouping by workspace, which reads the
   * provider from it.
   */
  uuid: EntityUniqueId
  /**
   * A stacked row without a position sorts as if it were at 0.
   */
  stack?: { number: number; position?: number }
}

export interface Team {
  id: string
  name: string
  members: readonly { id: string }[]
}

export interface PullRequestGroup<Row> {
  id: string
  name: string
  /** -1 for the group of all that fit no other. */
  priority: number
  pullRequests: Row[]
  faIconName?: string
  accountData?: ProviderAccountRecord
  teamData?: Team
}

type Groups<Row> = Record<string, PullRequestGroup<Row>>
type Heading = Omit<PullRequestGroup<never>, 'priority' | 'pullRequests'>

/** `headingsOf` is told how many groups exist when its heading would begin a new one. */
function groupBy<Row>(
  rows: readonly Row[],
  rest: Heading,
  headingsOf: (row: Row) => ((groupCount: number) => Heading)[],
  compare = (a: PullRequestGroup<Row>, b: PullRequestGroup<Row>) => a.name.localeCompare(b.name),
): Groups<Row> {
  // The group for the rest goes in first and exists even when it stays empty. The numbering of
  // unknown accounts and the `slice(1)` below both rely on this.
  const groups = new Map<string, PullRequestGroup<Row>>([[rest.id, { ...rest, priority: -1, pullRequests: [] }]])
  for (const row of rows) {
    const headings = headingsOf(row)
    for (const headingAt of headings.length > 0 ? headings : [() => rest]) {
      const heading = headingAt(groups.size)
      // The first heading with an id sets the group's name and data; later ones with that id only
      // add rows.
      const group = groups.get(heading.id) ?? { ...heading, priority: 0, pullRequests: [] }
      // One row can name the same group twice, as when a person reviewed it twice. Rows are
      // handled one after another, so looking at the last entry is enough to keep it single.
      if (group.pullRequests.at(-1) !== row) group.pullRequests.push(row)
      groups.set(heading.id, group)
    }
  }
  const named = [...groups.values()].slice(1).sort(compare)
  for (const [priority, group] of named.entries()) group.priority = priority
  // Keys that look like whole numbers come first in an object whatever the insertion order, so
  // callers must order groups by `priority`.
  return Object.fromEntries(groups)
}

const reviewersOf = ({ reviews }: GroupedPullRequest) => reviews?.map(({ reviewer }) => reviewer) ?? []
const authorsOf = ({ author }: GroupedPullRequest) => (author ? [author] : [])
const assigneesOf = ({ assignees }: GroupedPullRequest) => assignees ?? []

/**
 * The number in an unknown name is how many groups exist so far, the one for the rest included. It
 * depends on the order of the rows: after the group for the rest and `ada`, a nameless assignee
 * becomes `Unknown Assignee 2`.
 */
const groupByAccount =
  (id: string, name: string, role: string, accountsOf: (row: GroupedPullRequest) => ProviderAccountRecord[]) =>
  <Row extends GroupedPullRequest>(rows: readonly Row[]): Groups<Row> =>
    groupBy(rows, { id, name, faIconName: 'user-slash' }, (row) =>
      accountsOf(row).map((account) => (count) => ({
        id: account.id,
        name: account.name || account.username || `Unknown ${role} ${count}`,
        accountData: account,
      })),
    )

export const groupPullRequestsByAssignee = groupByAccount(
  'internal-no-assignees',
  'No assignees',
  'Assignee',
  assigneesOf,
)
export const groupPullRequestsByAuthor = groupByAccount('internal-no-author', 'No author', 'Author', authorsOf)
/**
 * A row appears under each of its reviewers, whatever the state of their reviews.
 */
export const groupPullRequestsByReviewer = groupByAccount(
  'internal-no-reviewer',
  'No reviewers',
  'Reviewer',
  reviewersOf,
)

export function groupPullRequestsByStack<Row extends GroupedPullRequest>(rows: readonly Row[]): Groups<Row> {
  const pathOf = ({ repository }: Row) => `${repository.owner.login}/${repository.name}`
  // Sorting the rows beforehand puts each stack in order of position, because groups keep the
  // order in which rows arrive. The groups themselves go by repository path, then repository id,
  // then the higher stack number first.
  return groupBy(
    rows.toSorted((a, b) => (a.stack?.position ?? 0) - (b.stack?.position ?? 0)),
    { id: 'internal-not-stacked', name: 'Not stacked', faIconName: 'code-branch' },
    (row) => {
      const number = row.stack?.number
      const heading = {
        id: `${row.repository.id}:${number}`,
        name: `${pathOf(row)} Stack #${number}`,
        faIconName: 'layer-group',
      }
      // Stack numbers are only unique with the repository id, hence the joined key; a row without
      // a number goes to the rest.
      return number === undefined ? [] : [() => heading]
    },
    ({ pullRequests: [a] }, { pullRequests: [b] }) =>
      a?.stack && b?.stack
        ? pathOf(a).localeCompare(pathOf(b)) ||
          a.repository.id.localeCompare(b.repository.id) ||
          b.stack.number - a.stack.number
        : 0,
  )
}

/** A repository's key is its provider, a hyphen and its id; on Azure DevOps also its project, a hyphen and its owner. */
export function groupPullRequestsByWorkspace<Row extends GroupedPullRequest>(
  rows: readonly Row[],
  workspaces: readonly { id: string; name: string; repositoryKeys: readonly string[] }[],
): Groups<Row> {
  const held = workspaces.flatMap(({ id, name, repositoryKeys }) => repositoryKeys.map((key) => ({ key, id, name })))
  // Several workspaces may hold the same repository, so a key leads to a list and the row appears
  // in each of them.
  const byKey = Map.groupBy(held, ({ key }) => key)
  return groupBy(
    rows,
    { id: 'internal-no-workspace', name: 'No workspace', faIconName: 'folder-xmark' },
    ({ uuid, repository }) => {
      // Without workspaces every row goes to the rest, and no `uuid` has to be parsed.
      if (workspaces.length === 0) return []
      const { provider } = parseEntityUniqueId(uuid)
      const keys = [`${provider}-${provider === 'github' ? repository.graphQLId : repository.id}`]
      // Azure DevOps rows are looked up under two keys. A workspace that holds both still gets the
      // row once, because `groupBy` skips the repeat.
      if (provider === 'azure') keys.push(`${repository.project}-${repository.owner.login}`)
      return keys
        .flatMap((key) => byKey.get(key) ?? [])
        .map(({ id, name }) => () => ({ id, name, faIconName: 'folder' }))
    },
  )
}

/** `users` holds each team member's accounts by provider key. */
export function groupPullRequestsByTeam<Row extends GroupedPullRequest>(
  rows: readonly Row[],
  users: Partial<Record<string, Partial<Record<string, readonly { providerID: string }[]>>>>,
  providerKey: string,
  teams: readonly Team[],
): Groups<Row> {
  return groupBy(rows, { id: 'internal-no-team', name: 'No team' }, (row) => {
    // Author, assignees and reviewers count alike; the set holds the provider's account ids, not
    // the ids of team members.
    const people = new Set([...authorsOf(row), ...assigneesOf(row), ...reviewersOf(row)].map(({ id }) => id))
    // A member with no entry in `users`, or none for this provider, matches nobody. A row can
    // belong to several teams.
    return teams
      .filter(({ members }) =>
        members.some(({ id }) => users[id]?.[providerKey]?.some(({ providerID }) => people.has(providerID))),
      )
      .map((team) => () => ({ id: team.id, name: team.name, teamData: team }))
  })
}

/** Higher for a pull request that concerns the user more. `isInvolved` counts when they have no role in it. */
export function scorePullRequestForUser(
  row: Omit<GroupedPullRequest, 'uuid' | 'repository'>,
  userId: string,
  isInvolved: boolean,
): number {
  const reviews = row.reviews ?? []
  // Ordered from the highest score down, since only the first role that holds counts: an author
  // who is also an assignee gets 1000, not 1900. For reviews the user's last entry decides, so an
  // earlier request that was answered no longer gives 800.
  const roles: [boolean | undefined, number][] = [
    [row.author?.id === userId, 1000],
    [row.assignees?.some(({ id }) => id === userId), 900],
    [reviews.findLast(({ reviewer }) => reviewer.id === userId)?.state === 'REVIEW_REQUESTED', 800],
    [isInvolved, 700],
  ]
  const has = (wanted: string) => reviews.some(({ state }) => state === wanted)
  // Wanted changes by anyone outrank an approval and give 70. At most 100 is added, so a role can
  // tie with the next one up but not pass it: an assignee's 900 and 100 equal an author's bare
  // 1000.
  const whenApproved = row.mergeableState === 'MERGEABLE' ? 100 : row.mergeableState === 'CONFLICTS' ? 90 : 80
  return (
    (roles.find(([holds]) => holds)?.[1] ?? 0) + (has('CHANGES_REQUESTED') ? 70 : has('APPROVED') ? whenApproved : 0)
  )
}

interface KeyedPullRequest {
  id: string
  url?: string | null
  repository?: {
    id?: string | number
    name?: string
    repo?: string
    namespace?: string
    project?: string
    owner?: string | { login: string }
  }
}

/** The key of a pull request, whether it is a record of an API class or a model. */
export function pullRequestModelKey({ id, url, repository }: KeyedPullRequest): string | undefined {
  const { owner, project = '' } = repository ?? {}
  // Blank texts count as absent after trimming, so spaces alone never form a key.
  const name = (repository?.name ?? repository?.repo ?? '').trim()
  const namespace = (repository?.namespace ?? (typeof owner === 'object' ? owner.login : owner) ?? '').trim()
  // The project's place is kept when empty, as in `acme//app`. A name alone is not enough, since
  // other owners may use it too.
  const byName = name && (namespace || project.trim()) ? `${namespace}/${project.trim()}/${name}` : ''
  // The id wins over the name. It becomes text before the test, so an id of 0 still counts.
  const place = String(repository?.id ?? '').trim() || byName
  if (place) return `repository:${place}:pull-request:${id}`
  // The url is tested trimmed but written as given. With no repository and no url there is no key.
  return url?.trim() ? `url:${url}` : undefined
}
