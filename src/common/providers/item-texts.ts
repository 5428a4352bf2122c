/** The comments of an issue, the images in them, and the issue keys in branch names and messages. */
import type { ProviderId } from './provider-ids.ts'

export interface IssueComment {
  id: string
  name: string
  avatarUrl?: string
  createdAt: string
  /** Markdown. */
  body: string
  url: string
}

export interface IssueCommentsRequest {
  providerId: ProviderId
  issueUrl: string
  githubIssueNodeId?: string | null
}

export type IssueCommentsAnswer =
  | {
      status: 'ok'
      /** The newest ones, oldest first. */
      comments: IssueComment[]
      truncated: boolean
      /** Names the connection and its token. A copy is good while `getIssueCommentsReadKeys` still lists it. */
      readKey: string
    }
  | { status: 'unavailable'; reason: 'unsupported' | 'no-connection' | 'refused' | 'unconfirmed' }

export interface ProviderImageRequest {
  providerId: ProviderId
  /** The issue or pull request whose text names the image. */
  itemUrl: string
  src: string
  commentId?: string | null
}

export interface ProviderImage {
  mimeType: string
  /** Base64. */
  data: string
}

export interface AutolinkRequest {
  /** `branch` for branch names; anything else is matched as a message. */
  kind: string
  texts: string[]
}

export interface Autolink {
  providerId: 'jira' | 'jiraServer'
  connectionId: string
  instanceUrl: string
  label: string
  url: string
}

/** The links that were found in several texts. Each list has one entry for each text. */
export interface AutolinkAnswer {
  links: Autolink[][]
  /** Marks the texts that were too long to be scanned. */
  unavailable?: boolean[]
  /** The text may hold more links than were answered. */
  limited?: boolean[]
  fetchFailed?: true
}
