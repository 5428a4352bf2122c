/*
 * Collects what a new pull request needs and creates it. The account decides which repositories
 * are listed, the repository is checked for whether the account may create there, and its default
 * branch and the local branches fill in base and head. What the person enters is kept apart from
 * these suggestions, so late data can't overwrite it. Sending reuses a good check or makes a new
 * one, then writes with the repository id that the check returned.
 */
import { queryOptions, useQuery, useQueryClient } from '@tanstack/react-query'
import { useId, useState } from 'react'
import type { PullRequestWriteFailure, WriteRepository } from '#common/providers/pull-request-writes.ts'
import { isNonBlankText, isValidBranchName } from '#common/providers/write-checks.ts'
import type { PullRequestWriteAnswer } from '#common/providers/write-requests.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { DialogClose, DialogFooter } from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../dialogs.module.css'
import { AccountField } from './account-field.tsx'
import type { PullRequestCreateRequest } from '#ui/providers/dialogs/dialog-requests.ts'
import { GitHubDialog, WriteFailure } from './github-dialog.tsx'
import { usePublishedBranches } from './published-branches.ts'
import { useGitHubWrite } from './use-github-write.ts'
import { orUnconfirmed, orUnknown, pullRequestDone, pullRequestFailures } from './write-feedback.ts'

interface PullRequestCreateDialogProps {
  request: PullRequestCreateRequest
  onClose: () => void
}

export function GitHubPullRequestCreateDialog({ request, onClose }: PullRequestCreateDialogProps) {
  const t = useTranslation()
  const id = useId()
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  const [connectionId, setConnectionId] = useState(request.connectionId)
  // Holds a path or a lowercase key; empty means that nobody chose, and then a sole listed
  // repository is taken.
  const [chosenRepo, setChosenRepo] = useState(request.branch?.repository ?? '')
  // Kept for comparison: a title that came with the branch is no edit and needs no question on
  // closing.
  const firstTitle = request.branch?.title ?? ''
  const [title, setTitle] = useState(firstTitle)
  const [body, setBody] = useState('')
  // Undefined means untouched, so a suggestion may show. An empty string means that somebody
  // emptied the field, and it stays empty.
  const [enteredHead, setHeadRef] = useState(request.branch?.headRef)
  const [enteredBase, setBaseRef] = useState(request.branch?.baseRef)

  const listed = useQuery({
    queryKey: ['issueWriteRepositories', connectionId],
    queryFn: () => provider.listIssueWriteRepositories(connectionId),
    enabled: connectionId !== '',
  })
  // Built anew at each render and keyed in lowercase, so "O/R" from a remote finds the listed
  // "o/r".
  const repos = new Map<string, ShownRepository>(listed.data?.repos.map((repo) => [keyOf(repo), repo]))
  // Has to be read before the map is added to below, or a repository inserted there could pass for
  // the only listed one.
  const [onlyRepo = ''] = repos.size === 1 ? repos.keys() : []
  const askedKey = chosenRepo.toLowerCase() || onlyRepo
  // The remote of a branch may know its repository by a name that the list doesn't have.
  const asked = repos.get(askedKey) ?? parseRepository(chosenRepo)
  const check = queryOptions({
    queryKey: ['pullRequestCreateCapability', connectionId, askedKey],
    // Relies on a known repository. The query is disabled without one, and the form can't be sent
    // without one either.
    queryFn: () =>
      orUnknown(
        provider.getPullRequestCreateCapability({
          providerId: 'github',
          connectionId,
          owner: asked!.owner,
          repo: asked!.repo,
        }),
      ),
  })
  const checked = useQuery({ ...check, enabled: asked !== undefined && connectionId !== '' })
  const capability = checked.data
  // After a rename the new name is shown and written to, while the check stays keyed by the name
  // that was asked for.
  const repo = (capability?.ok && capability.renamedTo) || asked
  const repoKey = repo ? keyOf(repo) : ''
  // Gives the select an option for a repository that the list lacks. An entry already there is
  // kept, and with it its default branch: "o/old" renamed to "o/r" still gets "main" from the
  // list.
  if (repo) repos.getOrInsert(repoKey, repo)
  const baseRef = enteredBase ?? repos.get(repoKey)?.defaultBranch ?? ''
  // Looked up by the name that was asked for, because a local remote may still use the one from
  // before a rename. The base is dropped, as a branch can't be merged into itself.
  const published = usePublishedBranches(asked).filter((branch) => branch !== baseRef)
  // The list has the newest work first, so its first entry is the suggestion.
  const headRef = enteredHead ?? published[0] ?? ''
  // Only an explicit false counts; a check that doesn't say is no refusal.
  const mayNotCreate = capability?.ok && capability.canCreate === false

  const branchProblem = (name: string) =>
    name !== '' && !isValidBranchName(name)
      ? ({ tone: 'error', text: t('githubPullRequests.invalidBranch') } as const)
      : null
  // Two empty fields are equal too but are no mistake yet.
  const sameBranch =
    headRef !== '' && headRef === baseRef
      ? ({ tone: 'error', text: t('githubPullRequests.sameBranch') } as const)
      : null
  // A check that is on its way, or got no answer, is made when the form is sent.
  const isRefused = capability?.ok === false && capability.reason !== 'unknown'
  // An unknown or pending check doesn't block, since sending makes it again. A refusal with a
  // known reason does.
  const canCreate =
    repo !== undefined &&
    !isRefused &&
    !mayNotCreate &&
    isNonBlankText(title) &&
    isValidBranchName(headRef) &&
    isValidBranchName(baseRef) &&
    headRef !== baseRef

  const { write, answer, isPending } = useGitHubWrite({
    async send(): Promise<PullRequestWriteAnswer> {
      // A staleTime of 0 keeps a cached failure from being returned as the answer; the provider is
      // asked again.
      const known = capability?.ok ? capability : await queryClient.fetchQuery({ ...check, staleTime: 0 })
      if (!known.ok) return known
      // The form may have been sent before this was known, so the rule that disables the button is
      // applied again to the new answer.
      if (known.canCreate === false) return { ok: false, reason: 'forbidden' }
      // Uses the name from the check just made, which can differ from the one shown when the form
      // was sent.
      const { owner, repo: name } = known.renamedTo ?? asked!
      return orUnconfirmed(
        provider.writePullRequest({
          providerId: 'github',
          connectionId,
          owner,
          repo: name,
          action: 'create',
          title,
          headRef,
          baseRef,
          ...(body !== '' && { body }),
          expectedRepositoryId: known.repositoryId,
        }),
      )
    },
    describeSuccess: ({ status }) => t(pullRequestDone[status]),
    onClose,
  })
  const describeRefusal = (reason: PullRequestWriteFailure) => {
    // The text names both branches, since the cause may lie in either.
    if (reason === 'invalid-input') return t('githubPullRequests.notAccepted', { head: headRef, base: baseRef })
    // Without a confirmation the pull request may exist already, so this text must not say that it
    // failed.
    return t(reason === 'outcome-unknown' ? 'githubPullRequests.maybeCreated' : pullRequestFailures[reason])
  }
  // The branches belong to the repository before, so both go back to untouched and the new one's
  // suggestions can fill them.
  const chooseRepo = (key: string) => {
    setChosenRepo(key)
    setHeadRef(undefined)
    setBaseRef(undefined)
  }
  // Another account has another list, so the repository and the branches chosen under the old one
  // are dropped. Title and description stay.
  const chooseAccount = (chosen: string) => {
    setConnectionId(chosen)
    chooseRepo('')
  }
  // A read can fail by an error or by an answer that carries the flag; either way an empty list
  // says nothing.
  const listFailed = listed.isError || listed.data?.fetchFailed === true
  // Ties the text to the query that Retry repeats. Once a repository is known its check is what
  // matters, and a failed list is no longer mentioned.
  const readFailure = repo
    ? capability?.ok === false && { text: t(pullRequestFailures[capability.reason]), read: checked }
    : listFailed && { text: t('githubPullRequests.repositoriesFailed'), read: listed }
  // Hidden while the query runs, so that an old failure doesn't look like the result of the new
  // try.
  const failure = readFailure && !readFailure.read.isFetching ? readFailure : undefined
  // The answer to the last write is shown before any failed read, and is hidden while the next
  // write runs.
  const refusal = answer && !answer.ok && !isPending ? describeRefusal(answer.reason) : undefined
  // The map also holds a repository that came with a branch, so in that case the account isn't
  // said to have none.
  const isEmpty = listed.isSuccess && !listFailed && repos.size === 0

  return (
    <GitHubDialog
      title={t('githubPullRequests.create')}
      opener={request.opener}
      busy={isPending}
      edited={title !== firstTitle || body !== ''}
      onClose={onClose}
      onSubmit={() => canCreate && write()}
    >
      <AccountField connectionId={connectionId} onChange={chooseAccount} disabled={isPending} />
      <Field
        label={t('githubPullRequests.repository')}
        htmlFor={`${id}-repo`}
        message={
          mayNotCreate
            ? { tone: 'error', text: t('githubPullRequests.mayNotCreate') }
            : isEmpty
              ? { text: t('githubPullRequests.noRepositories') }
              : null
        }
      >
        <Select value={repoKey} onValueChange={chooseRepo} disabled={isPending || repos.size === 0}>
          <SelectTrigger id={`${id}-repo`}>
            <SelectValue placeholder={t('githubPullRequests.chooseRepository')} />
          </SelectTrigger>
          <SelectContent>
            {[...repos].map(([key, { owner, repo: name }]) => (
              <SelectItem key={key} value={key}>
                {`${owner}/${name}`}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </Field>
      <div className={styles.branches}>
        <Field label={t('githubPullRequests.head')} htmlFor={`${id}-head`} message={branchProblem(headRef)}>
          <Input
            id={`${id}-head`}
            list={`${id}-published`}
            autoComplete="off"
            value={headRef}
            onChange={(event) => setHeadRef(event.target.value)}
            {...keepWhileInside(headRef, setHeadRef)}
          />
          <datalist id={`${id}-published`}>
            {published.map((branch) => (
              <option key={branch} value={branch} />
            ))}
          </datalist>
        </Field>
        <Field
          label={t('githubPullRequests.base')}
          htmlFor={`${id}-base`}
          message={branchProblem(baseRef) ?? sameBranch}
        >
          <Input
            id={`${id}-base`}
            value={baseRef}
            onChange={(event) => setBaseRef(event.target.value)}
            {...keepWhileInside(baseRef, setBaseRef)}
          />
        </Field>
      </div>
      <Field label={t('githubPullRequests.titleLabel')} htmlFor={`${id}-title`}>
        {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it, and the fields above it are filled in */}
        <Input id={`${id}-title`} autoFocus value={title} onChange={(event) => setTitle(event.target.value)} />
      </Field>
      <Field label={t('githubPullRequests.bodyLabel')} htmlFor={`${id}-body`} optional>
        <TextArea id={`${id}-body`} rows={6} value={body} onChange={(event) => setBody(event.target.value)} />
      </Field>
      <WriteFailure text={refusal ?? failure?.text} />
      <DialogFooter>
        {failure && <Button onClick={() => void failure.read.refetch()}>{t('changesOverlay.retry')}</Button>}
        <DialogClose asChild>
          <Button aria-disabled={isPending}>{t('common.cancel')}</Button>
        </DialogClose>
        <Button type="submit" variant="primary" loading={isPending} aria-disabled={!canCreate}>
          {t('githubPullRequests.create')}
        </Button>
      </DialogFooter>
    </GitHubDialog>
  )
}

/**
 * Without a default branch when the name comes from a remote or a rename; the base then stays
 * empty until somebody enters it.
 */
interface ShownRepository extends WriteRepository {
  defaultBranch?: string
}

/** GitHub ignores the case of names, and remotes are written by hand. */
const keyOf = ({ owner, repo }: WriteRepository) => `${owner}/${repo}`.toLowerCase()

/**
 * Takes the first two parts of a path. If either is missing or empty there is no repository, and
 * so no check is made.
 */
function parseRepository(path: string): ShownRepository | undefined {
  const [owner, repo] = path.split('/')
  return owner && repo ? { owner, repo } : undefined
}

/** A suggestion that comes once somebody is in the field would mix with what they type. */
const keepWhileInside = (shown: string, enter: (value: string | undefined) => void) => ({
  // Turns what is shown into an entered value: with an empty field, a "wheels" that arrives later
  // isn't filled in.
  onFocus: () => enter(shown),
  // Leaving the field empty makes it untouched again, so the suggestion can appear. Other text
  // stays as entered.
  onBlur: () => shown === '' && enter(undefined),
})
