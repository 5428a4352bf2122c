/*
 * Renders whichever dialog the two shared page values ask for. Opening one means setting a
 * request, and closing it sets the value back to null, which unmounts the dialog and drops its
 * form state. Create and manage share one value, so a request for one replaces the other.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { issueDialogRequest, pullRequestDialogRequest } from '#ui/providers/dialogs/dialog-requests.ts'

/**
 * Each module is imported on demand, and the second argument matches the name of the component it
 * exports.
 */
const GitHubIssueDialog = trackLazyResidency(() => import('./issue-dialog.tsx'), 'GitHubIssueDialog')
const GitHubPullRequestCreateDialog = trackLazyResidency(
  () => import('./pull-request-create-dialog.tsx'),
  'GitHubPullRequestCreateDialog',
)
const GitHubPullRequestManageDialog = trackLazyResidency(
  () => import('./pull-request-manage-dialog.tsx'),
  'GitHubPullRequestManageDialog',
)

/** Shows the dialogs that lists and previews ask for. */
function GitHubDialogsHost() {
  const issue = usePageValue(issueDialogRequest)
  const pullRequest = usePageValue(pullRequestDialogRequest)
  // Serves both pull request dialogs, since either kind is held in the same value.
  const closePullRequest = () => pullRequestDialogRequest.set(null)
  return (
    <Suspense>
      {issue && <GitHubIssueDialog request={issue} onClose={() => issueDialogRequest.set(null)} />}
      {pullRequest?.kind === 'create' && (
        <GitHubPullRequestCreateDialog request={pullRequest} onClose={closePullRequest} />
      )}
      {pullRequest?.kind === 'manage' && (
        <GitHubPullRequestManageDialog request={pullRequest} onClose={closePullRequest} />
      )}
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: GitHubDialogsHost } satisfies HostSlot
