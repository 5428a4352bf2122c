/*
 * Drives the GitHub dialogs and the branch chips in a browser page, with a stubbed client
 * answering the provider calls. Each dialog test mounts the host beside a page that has one
 * button, whose click stores a request that the host then renders. From there the tests act as a
 * person does, by role and label, and end with what reached the write stub. Queued answers are
 * used up in order, so the sequence of clicks decides which answer a try gets.
 */
import { useRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { PullRequestMergeCapability, PullRequestWriteRecord } from '#common/providers/pull-request-writes.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { openTestWindow, withoutAccounts } from '#ui/shell/testing/test-window.tsx'
import { BranchAutolinks } from './autolinks/issue-autolinks.tsx'
import { openIssueDialog, openPullRequestDialog } from '#ui/providers/dialogs/open-dialogs.ts'
import githubDialogs from './github/github-dialogs.host.tsx'

type Provider = BackendClient['provider']

/**
 * The token id doubles as the connection id that the dialogs send with a write.
 */
const connection = (tokenId: string, accountName: string) => ({ tokenId, accountName, primary: true })
/**
 * Two GitHub accounts, so that there is a choice to make. The Jira account shares the name "ada"
 * but must not turn up among them.
 */
const providers: ProviderSummary[] = [
  { id: 'github', name: 'GitHub', connected: true, connections: [connection('1', 'ada'), connection('2', 'work')] },
  { id: 'jira', name: 'Jira', connected: true, connections: [connection('3', 'ada')] },
]
const listProviders = async () => providers
/**
 * Exact, because a name otherwise matches as a part of a longer one: "Open" would also find "Open
 * issue AB-1".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const screenshot = (name: string) => page.screenshot({ path: `../../../../.cache/screenshots/github-${name}.png` })

/**
 * Hands over the button itself as the opener, which is the element that has to get the focus back.
 */
const Opener = ({ open }: { open: (opener: HTMLElement) => void }) => (
  <button type="button" style={{ marginTop: '40vh' }} onClick={(event) => open(event.currentTarget)}>
    Open
  </button>
)

test('an issue is deleted by the chosen account; a refusal is shown, and the focus goes back', async () => {
  await page.viewport(1280, 800)
  // One answer for each of the three clicks on "Delete issue": a refusal, a lost connection, then
  // success. The middle one leaves open whether the issue was deleted, so its text must differ
  // from that of the refusal.
  const deleteIssue = vi
    .fn<Provider['deleteIssue']>()
    .mockResolvedValueOnce({ ok: false, reason: 'forbidden' })
    .mockRejectedValueOnce(new ConnectionLostError())
    .mockResolvedValue({ ok: true, issue: {} as never })
  const issue = { owner: 'o', repo: 'r', number: 7, expectedNodeId: 'n' }
  // Begins without an account, which is what keeps the submit button disabled at first.
  const open = (opener: HTMLElement) => openIssueDialog({ action: 'delete', connectionId: '', issue, opener })
  await openTestWindow({
    hosts: [githubDialogs],
    pages: { dashboard: () => <Opener open={open} /> },
    client: { provider: { listProviders, deleteIssue } },
  })
  await button('Open').click()
  // The button is marked with aria-disabled, so the attribute is checked and not the native
  // disabled state.
  await expect.element(button('Delete issue')).toHaveAttribute('aria-disabled', 'true')
  await page.getByRole('combobox', { name: 'Account' }).click()
  await page.getByRole('option', { name: 'work' }).click()
  await screenshot('issue')
  await button('Delete issue').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('may not do that')
  // A failed try leaves the dialog open with the account still chosen, so the next click sends the
  // same write again.
  await button('Delete issue').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('GitHub did not confirm the change')
  await button('Delete issue').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(button('Open')).toHaveFocus()
  // "work" is the label of token 2. The dialog itself adds the provider and the confirmation to
  // the issue it was given.
  expect(deleteIssue).toHaveBeenLastCalledWith({ ...issue, providerId: 'github', connectionId: '2', confirmed: true })
})

test('a pull request is edited, and merged only as it was looked at', async () => {
  await page.viewport(420, 800)
  const target = {
    providerId: 'github',
    connectionId: '1',
    owner: 'o',
    repo: 'r',
    number: 7,
    expectedNodeId: 'n',
  } as const
  // Reassigned further down: the stub below reads these variables at each call, so a new value
  // shows in the next read.
  let pullRequest = { title: 'Old', body: 'Text', headSha: 'new', baseRef: 'main' } as PullRequestWriteRecord
  let merge: PullRequestMergeCapability = { kind: 'direct', methods: ['merge', 'squash'], defaultMethod: 'squash' }
  const writePullRequest = vi.fn<Provider['writePullRequest']>().mockResolvedValue({ ok: true, status: 'updated' })
  // The page showed head "old" while the provider reports "new". Merging has to stay blocked until
  // both are the same.
  let visibleHeadSha = 'old'
  let isReachable = true
  let lacksRequirements = false
  const open = (opener: HTMLElement) =>
    openPullRequestDialog({ kind: 'manage', target, visibleHeadSha, visibleBaseRef: 'main', toMerge: false, opener })
  const { queryClient } = await openTestWindow({
    hosts: [githubDialogs],
    pages: { dashboard: () => <Opener open={open} /> },
    client: {
      provider: {
        listProviders,
        writePullRequest,
        // Answers from the current values of the variables above, which lets one stub play a lost
        // connection, a colleague's edit and changed merge rules.
        resolvePullRequestWriteTarget: async () =>
          isReachable
            ? {
                ok: true,
                pullRequest,
                lacksRequirements,
                capabilities: { edit: true, close: true, reopen: false, merge },
              }
            : { ok: false, reason: 'unknown' },
      },
    },
  })
  await button('Open').click()
  // The heads differ here, "old" against "new", although the capability itself allows a merge.
  await expect.element(button('Merge')).toHaveAttribute('aria-disabled', 'true')
  await page.getByLabelText('Description').fill('More')
  // As after a lost connection.
  isReachable = false
  // The refetch gets a failed answer while the description holds unsaved text. The dialog must
  // keep both the form and that text.
  await queryClient.refetchQueries({ type: 'active' })
  isReachable = true
  // Escape must not throw away the unsaved description: after Cancel the form is still there to
  // save from.
  await userEvent.keyboard('{Escape}')
  await screenshot('manage')
  await button('Cancel').click()
  // The description was "Text" when the dialog read it. Changing it now makes the first save find
  // a conflict.
  pullRequest = { ...pullRequest, body: "A colleague's" }
  await button('Save changes').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('saving again replaces it')
  // The first save warns and writes nothing; the second one is the person's consent to replace the
  // other text.
  expect(writePullRequest).not.toHaveBeenCalled()
  await button('Save changes').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Now the same as the head that the provider reports, so a newly opened dialog may merge.
  visibleHeadSha = 'new'
  await button('Open').click()
  await button('Merge').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The only method that the branch's rules allow, whatever the person's default is.
  merge = { kind: 'direct', methods: ['rebase'] }
  // Missing requirements are told to the person but don't block the button, as the click on Merge
  // below shows.
  lacksRequirements = true
  await button('Open').click()
  await expect.element(page.getByText('Checks or reviews that main requires are missing')).toBeVisible()
  await button('Merge').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Squash is the default method of the first capability. The expected head and base tie the merge
  // to what was looked at.
  const merged = { action: 'merge', mergeMethod: 'squash', expectedHeadSha: 'new', expectedBaseRef: 'main' }
  // Compares all calls, so a write from the save that only warned would fail here. The edit
  // carries the body alone, because the title was not changed.
  expect(writePullRequest.mock.calls).toEqual([
    [{ ...target, action: 'edit', body: 'More' }],
    [{ ...target, ...merged }],
    [{ ...target, ...merged, mergeMethod: 'rebase' }],
  ])
})

test('a pull request is created between two branches of a chosen repository, first that of the newest work', async () => {
  await page.viewport(1280, 800)
  // The default branch becomes the suggested base, which the test leaves as it is.
  const repo = { providerId: 'github', id: '1', owner: 'o', repo: 'r', defaultBranch: 'main' } as never
  const writePullRequest = vi
    .fn<Provider['writePullRequest']>()
    .mockRejectedValueOnce(new ConnectionLostError())
    .mockResolvedValue({ ok: true, status: 'created' })
  // First a failed read, which also has an empty list of repositories, then the real list. The
  // dialog has to tell the two apart by the flag.
  const listIssueWriteRepositories = vi
    .fn<Provider['listIssueWriteRepositories']>()
    .mockResolvedValueOnce({ repos: [], warnings: [], fetchFailed: true })
    .mockResolvedValue({ repos: [repo], warnings: [] })
  // The first check is refused with a reason that is known, so it blocks the form until Retry gets
  // the second answer.
  const getPullRequestCreateCapability = vi
    .fn<Provider['getPullRequestCreateCapability']>()
    .mockResolvedValueOnce({ ok: false, reason: 'rate-limit' })
    .mockResolvedValue({ ok: true, repositoryId: 'R' })
  // The day sets the order of the work, and upstreamMissing stands for a branch that is no longer
  // on the remote.
  const branch = (upstreamBranch: string, day: number, upstreamMissing = false) => ({
    name: upstreamBranch,
    remote: false,
    upstreamRemote: 'fork',
    upstreamBranch,
    upstreamMissing,
    committedAt: `2026-01-0${day}T00:00:00Z`,
  })
  // Newest first this is gone, main, wheels, older. The first has no upstream left and main is the
  // base, so "wheels" is the suggestion.
  const branches = [branch('older', 1), branch('wheels', 2), branch('main', 3), branch('gone', 4, true)] as never
  // The owner is "O" here and "o" in the list, so the match between them has to ignore case.
  const remotes = [{ name: 'fork', url: 'https://github.com/O/r.git', host: 'github.com', owner: 'O', repoName: 'r' }]
  // Holds the branches back until the cursor is in the field, to play a suggestion that comes
  // late.
  const arrival = Promise.withResolvers<void>()
  await openTestWindow({
    hosts: [githubDialogs],
    pages: {
      dashboard: () => (
        <Opener open={(opener) => openPullRequestDialog({ kind: 'create', connectionId: '1', opener })} />
      ),
    },
    client: {
      app: { getAuthState: async () => withoutAccounts, getRepos: async () => [{ id: '1', path: '/r' }] as never },
      git: {
        listCatalogRemotes: async () => [{ repoId: '1', repoPath: '/r', remotes, failed: false }],
        // Waits for the release first; the value of the comma expression is the list.
        branchList: async () => (await arrival.promise, branches),
      },
      provider: {
        listProviders,
        writePullRequest,
        listIssueWriteRepositories,
        getPullRequestCreateCapability,
      },
    },
  })
  await button('Open').click()
  // A list that could not be read is no empty one.
  await expect.element(page.getByRole('alert')).toHaveTextContent('Unable to read the repositories')
  // The empty list of a failed read must not be taken for an account without repositories.
  await expect.element(page.getByText('This account can write to no repository.')).not.toBeInTheDocument()
  // Here Retry reads the list again, since no repository is known yet; later the same button
  // repeats the check.
  await button('Retry').click()
  await page.getByRole('combobox', { name: 'Repository' }).click()
  await page.getByRole('option', { name: 'o/r' }).click()
  // What is suggested waits until nobody types there.
  await page.getByLabelText('From branch').click()
  // The field has the focus and is empty, which fixes its value as entered, so the branches must
  // not fill it.
  arrival.resolve()
  // Proves that the branches have arrived. Without this wait the next line could pass simply
  // because there was nothing to suggest yet.
  await expect.poll(() => document.querySelectorAll('datalist option').length).toBeGreaterThan(0)
  await expect.element(page.getByLabelText('From branch')).toHaveValue('')
  // Filling the title takes the focus out of the empty field, which makes room for the suggestion
  // again.
  await page.getByLabelText('Title').fill('Wheels')
  await expect.element(page.getByLabelText('From branch')).toHaveValue('wheels')
  // The same name as the suggested base, so the two fields contradict each other.
  await page.getByLabelText('From branch').fill('main')
  await expect.element(page.getByText('Choose two different branches.')).toBeVisible()
  await page.getByLabelText('From branch').fill('wheels')
  await expect.element(page.getByRole('alert')).toHaveTextContent('no more requests')
  // The branches and the title are valid by now, so what blocks the form is the refused check.
  await expect.element(button('Create pull request')).toHaveAttribute('aria-disabled', 'true')
  await screenshot('create')
  // Repeats the check, which succeeds this time and frees the submit button.
  await button('Retry').click()
  await expect.element(button('Create pull request')).not.toHaveAttribute('aria-disabled', 'true')
  await button('Create pull request').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('GitHub did not confirm')
  // The unconfirmed try left the form as it was, so the second click sends the same content.
  await button('Create pull request').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const created = { action: 'create', title: 'Wheels', headRef: 'wheels', baseRef: 'main', expectedRepositoryId: 'R' }
  // No body is expected, because an empty description is left out of the request.
  expect(writePullRequest).toHaveBeenCalledWith({
    providerId: 'github',
    connectionId: '1',
    owner: 'o',
    repo: 'r',
    ...created,
  })
})

// Three ways for a remote to name a repository: in another case than the list, by a name it had
// before a rename, and one that the list doesn't have. The last column is the name that the write
// must use.
test.each([
  { remote: 'O/R', renamedTo: undefined, repo: 'r' },
  { remote: 'o/old', renamedTo: { owner: 'o', repo: 'r' }, repo: 'r' },
  { remote: 'other/unlisted', renamedTo: undefined, repo: 'unlisted' },
])('a pull request is created from a branch on $remote', async ({ remote, renamedTo, repo }) => {
  await page.viewport(1280, 800)
  const listed = { providerId: 'github', id: '1', owner: 'o', repo: 'r', defaultBranch: 'main' } as never
  const writePullRequest = vi.fn<Provider['writePullRequest']>().mockResolvedValue({ ok: true, status: 'created' })
  const branch = { repository: remote, headRef: 'wheels', baseRef: 'main', title: 'Wheels' }
  // The check made on opening fails without an answer. That must not block the form, and sending
  // it asks again and gets the second answer, with the new name where there is one.
  const getPullRequestCreateCapability = vi
    .fn<Provider['getPullRequestCreateCapability']>()
    .mockRejectedValueOnce(new ConnectionLostError())
    .mockResolvedValue({ ok: true, repositoryId: 'R', ...(renamedTo && { renamedTo }) })
  await openTestWindow({
    hosts: [githubDialogs],
    pages: {
      dashboard: () => (
        <Opener open={(opener) => openPullRequestDialog({ kind: 'create', connectionId: '1', branch, opener })} />
      ),
    },
    client: {
      app: { getAuthState: async () => withoutAccounts, getRepos: async () => [] },
      provider: {
        listProviders,
        writePullRequest,
        // Lists o/r in all three cases, so "other/unlisted" can be shown only if the dialog adds
        // it by itself.
        listIssueWriteRepositories: async () => ({ repos: [listed], warnings: [] }),
        getPullRequestCreateCapability,
      },
    },
  })
  await button('Open').click()
  // Whoever sends the form has it checked again.
  await expect.element(page.getByRole('alert')).toBeVisible()
  // The branch brings both refs and a title, so the keyboard begins at the title.
  await expect.element(page.getByLabelText('Title')).toHaveFocus()
  await button('Create pull request').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // One call in all. For "o/old" it has to go to "r", the name that the repeated check reported.
  expect(writePullRequest.mock.calls).toMatchObject([[{ repo, headRef: 'wheels', baseRef: 'main', title: 'Wheels' }]])
})

test('a branch leads to its issue, and a chip that goes away hands its focus on', async () => {
  const url = 'https://jira.test/browse/AB-1'
  // Connection 3 is the Jira account in the list of providers above.
  const link = { providerId: 'jira' as const, connectionId: '3', instanceUrl: 'https://jira.test', label: 'AB-1', url }
  const Branch = () => {
    const [branch, setBranch] = useState('ab-1-wheels')
    // Takes the focus when the chip goes away; tabIndex -1 on the row lets a script focus it.
    const row = useRef<HTMLDivElement>(null)
    return (
      <div ref={row} tabIndex={-1} data-testid="row" onKeyDown={({ key }) => key === 'x' && setBranch('main')}>
        <BranchAutolinks branch={branch} focusFallback={row} />
      </div>
    )
  }
  await openTestWindow({
    pages: { dashboard: Branch },
    client: {
      app: {
        getAuthState: async () => ({ authenticated: false, credentialRejected: false, serviceConfigured: false }),
      },
      provider: { listProviders, resolveProviderAutolinks: async () => ({ links: [[link]] }) },
    },
  })
  // Keeps the click from opening a real tab.
  const opened = vi.spyOn(window, 'open').mockReturnValue(null)
  await button('Open issue AB-1').click()
  expect(opened).toHaveBeenCalledWith(url, '_blank', 'noopener')
  // The click left the focus on the chip, so the key bubbles from there to the row, which switches
  // the branch to "main". The focus must then land on the row and not be lost with the chip.
  await userEvent.keyboard('x')
  await expect.element(page.getByTestId('row')).toHaveFocus()
})
