/*
 * Holds the people, tokens, repositories and pull requests that the server answers from, with
 * functions to seed them. Adding a person or repository that exists returns the same object, which
 * matters because other code compares them by identity. Ids and times come from counters, so the
 * same seeding gives the same data in each run.
 */
import { createHash } from 'node:crypto'

export interface ServerPerson {
  id: number
  name: string
}

export interface Repository {
  id: number
  /** `~ADA` is a personal project. */
  project: string
  slug: string
  parent?: Repository
  isArchived: boolean
  /** The author of each commit, by its id. */
  commits: Record<string, ServerPerson | { name: string; emailAddress: string }>
  /** The right of each user, by name. Only who has `REPO_ADMIN` may read them. */
  permissions: Record<string, 'REPO_READ' | 'REPO_WRITE' | 'REPO_ADMIN'>
}

export interface Participant {
  person: ServerPerson
  status?: 'APPROVED' | 'NEEDS_WORK' | 'UNAPPROVED'
  lastReviewedCommit?: string
}

export interface PullRequest {
  id: number
  version: number
  repository: Repository
  /**
   * Set when the source branch lies in another repository than the target.
   */
  fork?: Repository
  title: string
  description?: string
  author: ServerPerson
  branch: string
  baseBranch: string
  headSha: string
  state: 'OPEN' | 'MERGED' | 'DECLINED'
  isDraft: boolean
  /**
   * Milliseconds, so lists can sort by plain subtraction.
   */
  createdAt: number
  updatedAt: number
  reviewers: Participant[]
  participants: Participant[]
  /** How the pull request was merged. */
  mergeStrategy?: string
}

/** A repository is named `PROJECT/slug`, and made as needed. */
export function createBitbucketServerState() {
  const people: ServerPerson[] = []
  const repositories: Repository[] = []
  const pullRequests: PullRequest[] = []
  let minutes = 0
  // Each call is a minute later than the last, so things seeded in turn have distinct times. Past
  // 59 the minutes roll over into the next hour.
  const tick = () => Date.UTC(2026, 0, 1, 0, ++minutes)

  function addPerson(name: string): ServerPerson {
    // Ids count up from 101 in the order of adding: the first person, Ada, gets 101 and the next
    // 102.
    if (!people.some((person) => person.name === name)) people.push({ id: people.length + 101, name })
    return people.find((person) => person.name === name)!
  }

  function addRepository(path: string, changes: Partial<Repository> = {}): Repository {
    const [project = '', slug = ''] = path.split('/')
    let repository = repositories.find((each) => each.project === project && each.slug === slug)
    if (!repository) {
      repository = { id: repositories.length + 1, project, slug, isArchived: false, commits: {}, permissions: {} }
      repositories.push(repository)
    }
    // Changes go onto the existing object too, so pull requests that already hold it see them.
    return Object.assign(repository, changes)
  }

  const me = addPerson('ada')
  const token = 'bitbucket-server-token-of-ada'
  const grants = new Map([[token, me]])

  return {
    me,
    /** Ada's token. */
    token,
    grants,
    people,
    repositories,
    pullRequests,
    tick,
    addPerson,
    addRepository,

    addToken(text: string, person = me): string {
      // Granting a text again replaces the person behind it.
      grants.set(text, person)
      return text
    },

    /** Open and by Ada, unless said otherwise. Change the answer to change what the host says. */
    addPullRequest(repositoryPath: string, changes: Partial<PullRequest> = {}): PullRequest {
      const repository = addRepository(repositoryPath)
      // Counts within the repository, so the first pull request of each is 1. An id in `changes`
      // is used as given.
      const id = changes.id ?? pullRequests.filter((each) => each.repository === repository).length + 1
      const createdAt = tick()
      // The changes are spread last and win over each default. The version starts at 0 and grows
      // with each write through the API. The commit is hashed from path and id, so it differs
      // between pull requests yet stays the same between runs.
      pullRequests.push({
        id,
        version: 0,
        repository,
        title: `Pull request ${id}`,
        author: me,
        branch: `feature-${id}`,
        baseBranch: 'main',
        headSha: createHash('sha1').update(`${repositoryPath} ${id}`).digest('hex'),
        state: 'OPEN',
        isDraft: false,
        createdAt,
        updatedAt: createdAt,
        reviewers: [],
        participants: [],
        ...changes,
      })
      return pullRequests.at(-1)!
    },
  }
}
