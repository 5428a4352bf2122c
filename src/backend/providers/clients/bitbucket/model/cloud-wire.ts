/** Types for what Bitbucket Cloud sends, as far as Orvane reads it. */

interface Link {
  href: string
}

export interface BitbucketPage<T> {
  values: T[]
  page?: number
  /** The address of the next page. */
  next?: string
}

export interface BitbucketUser {
  uuid: string
  account_id?: string
  display_name?: string
  nickname?: string
  username?: string
  links?: { avatar?: Link; html?: Link }
}

export interface BitbucketWorkspace {
  uuid: string
  slug: string
  name?: string
}

export interface BitbucketRepository {
  uuid: string
  /** The name shown to people. Addresses hold the slug, which is the second half of `full_name`. */
  name: string
  full_name: string
  project?: { uuid: string; name: string }
  parent?: BitbucketRepository | null
  mainbranch?: { name: string } | null
  links?: { html?: Link; clone?: (Link & { name: string })[] }
}

export interface BitbucketParticipant {
  user: BitbucketUser
  role?: 'PARTICIPANT' | 'REVIEWER'
  approved?: boolean
  state?: 'approved' | 'changes_requested' | null
  participated_on?: string | null
}

export interface BitbucketPullRequestEnd {
  branch: { name: string }
  commit?: { hash: string } | null
  /** Null once a fork is deleted. */
  repository?: BitbucketRepository | null
}

export type BitbucketPullRequestState = 'OPEN' | 'MERGED' | 'DECLINED' | 'SUPERSEDED'

export interface BitbucketPullRequest {
  id: number
  title: string
  description?: string
  state: BitbucketPullRequestState
  draft?: boolean
  comment_count?: number
  author?: BitbucketUser | null
  closed_by?: BitbucketUser | null
  created_on: string
  updated_on: string
  source: BitbucketPullRequestEnd
  destination: BitbucketPullRequestEnd & { repository: BitbucketRepository }
  participants?: BitbucketParticipant[]
  reviewers?: BitbucketUser[]
  links: { html: Link }
}

export interface BitbucketIssue {
  id: number
  title: string
  state: string
  created_on: string
  updated_on?: string | null
  reporter?: BitbucketUser | null
  assignee?: BitbucketUser | null
  repository: BitbucketRepository
  votes?: number
  content?: { html?: string }
  links: { html: Link }
}

export interface BitbucketCommit {
  hash: string
  /** The author; `raw` is their name as git has it: `Name <address>`. */
  author?: { raw?: string; user?: BitbucketUser }
}

export interface BitbucketRef {
  name: string
  target: { hash: string; date?: string }
}
