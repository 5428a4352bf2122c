/*
 * Opens either dialog by putting its request into the shared page value, in place of the request
 * before.
 */
import {
  issueDialogRequest,
  pullRequestDialogRequest,
  type IssueDialogRequest,
  type PullRequestDialogRequest,
} from './dialog-requests.ts'

export const openIssueDialog = (request: IssueDialogRequest): void => issueDialogRequest.set(request)
export const openPullRequestDialog = (request: PullRequestDialogRequest): void => pullRequestDialogRequest.set(request)
