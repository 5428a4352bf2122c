import type { IssueStateCategory, ProviderIssueSync } from '../provider-records.ts'
import type {
  ItemAccount,
  ItemLabel,
  ItemProject,
  ItemRepository,
  Milestone,
  ProviderReference,
  ReadProjection,
} from './item-parts.ts'

export type IssueState = 'opened' | 'closed'

/** The provider's own workflow state. */
export interface ProviderState {
  name: string
  id?: string
  color?: string
  category?: IssueStateCategory
}

/** A sprint or iteration. */
export interface Iteration {
  id: string
  name: string
}

/** An issue of any host or tracker. It carries the read provenance of the record that it was built from. */
export interface Issue {
  type: 'issue'
  provider: ProviderReference
  /** The number or key that people see. */
  id: string
  /** The provider's graph id, else its internal id. */
  nodeId: string
  title: string
  /** Empty when the provider gave none. */
  url: string
  createdDate: Date
  updatedDate: Date
  closed: boolean
  state: IssueState
  author?: ItemAccount
  assignees?: ItemAccount[]
  repository?: ItemRepository
  closedDate?: Date
  labels?: ItemLabel[]
  commentsCount?: number
  thumbsUpCount?: number
  body?: string
  project?: ItemProject
  /** The same as `id`. */
  number?: string
  issueType?: string
  providerState?: ProviderState
  /** Absent for plain text and markdown. */
  bodyFormat?: 'jira-wiki'
  iterations?: Iteration[]
  projection?: ReadProjection
  /** The provider's field that holds the body, where that can be configured. */
  bodyField?: string
  /** The current user as the read knew them. */
  viewer?: ItemAccount
  /** The read could not tell who the current user is; no other viewer may stand in. */
  viewerUnresolved?: boolean
  /** Absent when the read did not ask. */
  syncedWith?: ProviderIssueSync[]
  /** Null when it has none, absent when the read did not ask. */
  milestone?: Milestone | null
}
