import { createHash } from 'node:crypto'

export interface BitbucketPerson {
  name: string
}

export interface Repository {
  workspace: string
  slug: string
  /** The name shown to people. */
  name: string
  parent?: Repository
  /** The account's role. With `none`, the repository and its workspace are public, and the account lists neither. */
  role: 'none' | 'member' | 'contributor' | 'admin'
  /** The author of each commit, by its id. */
  commits: Record<string, { raw: string; person?: BitbucketPerson }>
  tags: string[]
  /** Whether the pull requests of a commit can be looked up. */
  commitLinks: 'indexed' | 'indexing' | 'app-missing'
}

export interface PullRequest {
  id: number
  repository: Repository
  /** Null for a fork that was deleted. */
  fork?: Repository | null
  title: string
  description: string
  author: BitbucketPerson
  branch: string
  baseBranch: string
  headSha: string
  state: 'OPEN' | 'MERGED' | 'DECLINED' | 'SUPERSEDED'
  isDraft: boolean
  createdAt: string
  updatedAt: string
  /** The author among them has only taken part. */
  reviewers: { person: BitbucketPerson; review?: 'approved' | 'changes_requested' | 'commented' }[]
  /** How the pull request was merged. */
  mergeStrategy?: string
}

export interface Issue {
  id: number
  repository: Repository
  title: string
  state: 'new' | 'open' | 'on hold' | 'resolved' | 'invalid' | 'duplicate' | 'wontfix' | 'closed'
  reporter: BitbucketPerson
  assignee?: BitbucketPerson
  updatedAt: string
}

const hashOf = (text: string) => createHash('sha1').update(text).digest('hex')

export const uuidOf = (name: string) => hashOf(name).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '{$1-$2-$3-$4-$5}')

export const fullNameOf = ({ workspace, slug }: Repository) => `${workspace}/${slug}`

/** A repository is named `workspace/slug`, and made as needed. */
export function createBitbucketState() {
  const me: BitbucketPerson = { name: 'ada' }
  const token = 'ada@example.com:bitbucket-token-of-ada'
  const grants = new Map([[token, me]])
  const repositories: Repository[] = []
  const pullRequests: PullRequest[] = []
  const issues: Issue[] = []
  let minutes = 0
  const tick = () => new Date(Date.UTC(2026, 0, 1, 0, ++minutes)).toISOString().replace('Z', '000+00:00')

  function addRepository(path: string, changes: Partial<Repository> = {}): Repository {
    const [workspace = '', slug = ''] = path.split('/')
    let repository = repositories.find((each) => fullNameOf(each) === path)
    if (!repository) {
      repository = { workspace, slug, name: slug, role: 'contributor', commits: {}, tags: [], commitLinks: 'indexed' }
      repositories.push(repository)
    }
    return Object.assign(repository, changes)
  }

  return {
    me,
    /** Ada's personal token, as Orvane keeps it: `email:token`. */
    token,
    grants,
    repositories,
    pullRequests,
    issues,
    tick,
    addRepository,

    /** A text with a colon is accepted as Basic only, any other as Bearer only. */
    addToken(text: string, person = me): string {
      grants.set(text, person)
      return text
    },

    /** Open and by Ada, unless said otherwise. Change the answer to change what the host says. */
    addPullRequest(repositoryPath: string, changes: Partial<PullRequest> = {}): PullRequest {
      const repository = addRepository(repositoryPath)
      const id = changes.id ?? pullRequests.filter((each) => each.repository === repository).length + 1
      const createdAt = tick()
      pullRequests.push({
        id,
        repository,
        title: `Pull request ${id}`,
        description: '',
        author: me,
        branch: `feature-${id}`,
        baseBranch: 'main',
        headSha: hashOf(`${repositoryPath} ${id}`),
        state: 'OPEN',
        isDraft: false,
        createdAt,
        updatedAt: createdAt,
        reviewers: [],
        ...changes,
      })
      return pullRequests.at(-1)!
    },

    addIssue(repositoryPath: string, changes: Partial<Issue> = {}): Issue {
      const repository = addRepository(repositoryPath)
      const id = changes.id ?? issues.filter((each) => each.repository === repository).length + 1
      issues.push({ id, repository, title: `Issue ${id}`, state: 'open', reporter: me, updatedAt: tick(), ...changes })
      return issues.at(-1)!
    },
  }
}
