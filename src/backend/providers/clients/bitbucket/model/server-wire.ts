/**
 * Types for what Bitbucket Server and Data Center send, as far as Orvane reads it. Times are milliseconds since the
 * epoch.
 */

export interface ServerPage<T> {
  values: T[]
  start: number
  isLastPage: boolean
  nextPageStart?: number | null
}

interface Links {
  self?: { href: string }[]
  clone?: { href: string; name: string }[]
}

export interface ServerUser {
  id: number
  /** The user name. */
  name: string
  slug?: string
  displayName?: string
  emailAddress?: string
  avatarUrl?: string
  links?: Links
}

export interface ServerProject {
  id?: number
  /** A personal project's key is the user name after a tilde. */
  key: string
  name?: string
  links?: Links
}

export interface ServerRepository {
  id: number
  slug: string
  name?: string
  archived?: boolean
  project: ServerProject
  /** The repository of which this one is a fork. */
  origin?: ServerRepository
  links?: Links
}

export interface ServerParticipant {
  user: ServerUser
  status?: 'APPROVED' | 'NEEDS_WORK' | 'UNAPPROVED'
  /** The newest commit at the time of the participant's verdict. */
  lastReviewedCommit?: string
}

export interface ServerPullRequestEnd {
  /** The full name of the ref. */
  id: string
  displayId: string
  latestCommit: string
  repository: ServerRepository
}

export type ServerPullRequestState = 'OPEN' | 'MERGED' | 'DECLINED'

export interface ServerPullRequest {
  id: number
  /** A number that grows with every change. A write names the version that the person has seen. */
  version?: number
  title: string
  description?: string
  state: ServerPullRequestState
  draft?: boolean
  createdDate: number
  updatedDate: number
  closedDate?: number
  author: ServerParticipant
  reviewers?: ServerParticipant[]
  participants?: ServerParticipant[]
  fromRef: ServerPullRequestEnd
  toRef: ServerPullRequestEnd
  properties?: { commentCount?: number; mergeResult?: { outcome?: string } }
  links: Links
}

export interface ServerCommit {
  id: string
  /** The author, with an `id` only when the address belongs to a user of the server. */
  author?: Partial<ServerUser>
}
