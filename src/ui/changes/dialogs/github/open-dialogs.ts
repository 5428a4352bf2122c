import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import {
  issueDialogRequest,
  pullRequestDialogRequest,
  type IssueDialogRequest,
  type PullRequestDialogRequest,
} from './dialog-requests.ts'

export const openIssueDialog = (request: IssueDialogRequest): void => issueDialogRequest.set(request)
export const openPullRequestDialog = (request: PullRequestDialogRequest): void => pullRequestDialogRequest.set(request)

/** The one to begin with: that of the item, or the only one. Empty when the person has to choose. */
export function preselectConnection(connections: readonly ProviderConnection[], named: string | undefined): string {
  if (named) return connections.some(({ tokenId }) => tokenId === named) ? named : ''
  return connections.length === 1 ? connections[0]!.tokenId : ''
}
