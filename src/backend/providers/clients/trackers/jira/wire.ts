/**
 * Types for what Jira's REST API (version 2) answers, as far as it is read. Cloud and Server differ only in their
 * users.
 */

export interface JiraUser {
  /** The user's id; in the cloud only. */
  accountId?: string
  /** The user's name; on a server only, like `key`. */
  name?: string
  key?: string
  displayName?: string
  emailAddress?: string
  avatarUrls?: Record<string, string | undefined>
}

export interface JiraStatus {
  id: string
  name: string
  statusCategory?: { key?: string; colorName?: string }
}

export interface JiraProject {
  id: string
  key?: string
  name: string
}

export interface JiraIssue {
  id: string
  key: string
  transitions?: { id: string; name: string; to?: JiraStatus }[]
  fields: {
    summary?: string | null
    description?: string | null
    created: string
    updated: string
    creator?: JiraUser | null
    assignee?: JiraUser | null
    comment?: { total?: number; comments?: unknown[] } | null
    votes?: { votes?: number } | null
    labels?: string[] | null
    status?: JiraStatus | null
    issuetype?: { name: string } | null
    project?: JiraProject | null
    components?: { id: string; name: string; description?: string }[] | null
    fixVersions?: { id: string; name: string; released?: boolean }[] | null
    [customField: string]: unknown
  }
}

export interface JiraSearchAnswer {
  issues: JiraIssue[]
  startAt?: number
  total?: number
  nextPageToken?: string | null
}

export interface JiraField {
  id: string
  schema?: { custom?: string }
}
