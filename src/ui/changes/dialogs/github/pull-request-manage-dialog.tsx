/*
 * Shows how a pull request stands on GitHub and lets the person edit its texts, close or reopen
 * it, or merge or queue it. A query first resolves the target. Until it succeeds, a small dialog
 * shows loading or the failure with a retry, and then the form mounts with that answer as its
 * starting state. Each button turns its action into a request, which goes through one shared
 * write, so two actions never run at once. Merging is tied to the commit and base the person had
 * on screen, while the texts are compared with what GitHub returned.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'
import type {
  MergeMethod,
  PullRequestWriteFailure,
  PullRequestWriteTargetResult,
} from '#common/providers/pull-request-writes.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { DialogClose, DialogFooter, DialogWarning } from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  toManageRequest,
  type ManageAction,
  type PullRequestManageRequest,
  type ShownPullRequest,
} from '#ui/providers/dialogs/dialog-requests.ts'
import { GitHubDialog, WriteFailure } from './github-dialog.tsx'
import { useGitHubWrite } from './use-github-write.ts'
import { orUnconfirmed, orUnknown, pullRequestDone, pullRequestFailures } from './write-feedback.ts'

interface PullRequestManageDialogProps {
  request: PullRequestManageRequest
  onClose: () => void
}

/**
 * A merge method added to the type fails to compile until it has a label here.
 */
const mergeMethodKeys = {
  merge: 'githubPullRequests.mergeCommit',
  squash: 'githubPullRequests.squash',
  rebase: 'githubPullRequests.rebase',
} as const satisfies Record<MergeMethod, string>

/** Changes a pull request, after a look at how it stands on GitHub now. */
export function GitHubPullRequestManageDialog({ request, onClose }: PullRequestManageDialogProps) {
  const t = useTranslation()
  const { provider } = useBackendClient()
  const { target, opener } = request
  // A rejection is turned into an answer with a reason, so the query itself always succeeds. That
  // is why the failure text can be read from the data. During a retry the old answer stays in
  // place, so the failure remains visible instead of the loading state. With no cache time, the
  // answer is dropped once the dialog has closed, and the next opening asks GitHub again.
  const { data, isPending, refetch } = useQuery({
    queryKey: ['pullRequestWriteTarget', target],
    queryFn: () =>
      provider
        .resolvePullRequestWriteTarget(target)
        .catch((): PullRequestWriteTargetResult => ({ ok: false, reason: 'unknown' })),
    // What the person types is about this answer. A failed look after a lost connection would take the form away.
    staleTime: 'static',
    gcTime: 0,
  })
  // The form copies the texts into its own state when it mounts, so it may only be mounted once a
  // good answer is there.
  if (data?.ok) return <ManageForm request={request} current={data} onClose={onClose} />
  return (
    <GitHubDialog
      title={t('githubPullRequests.manage')}
      opener={opener}
      busy={false}
      onClose={onClose}
      onSubmit={() => void refetch()}
    >
      {isPending ? (
        <LoadingStatus label={t('githubPullRequests.loading')} />
      ) : (
        <WriteFailure text={data && t(pullRequestFailures[data.reason])} />
      )}
      <DialogFooter>
        <DialogClose asChild>
          <Button>{t('common.cancel')}</Button>
        </DialogClose>
        {!isPending && (
          <Button type="submit" variant="primary">
            {t('changesOverlay.retry')}
          </Button>
        )}
      </DialogFooter>
    </GitHubDialog>
  )
}

interface ManageFormProps extends PullRequestManageDialogProps {
  /**
   * Only the successful answer is accepted, so the form can read capabilities and texts without
   * checking for failure.
   */
  current: Extract<PullRequestWriteTargetResult, { ok: true }>
}

/**
 * Holds what the person enters and sends one action at a time. What was on screen comes from the
 * request, and what is on GitHub comes from the answer; the two may differ.
 */
function ManageForm({ request, current, onClose }: ManageFormProps) {
  const t = useTranslation()
  const id = useId()
  const { provider } = useBackendClient()
  const { target, visibleHeadSha, visibleBaseRef, toMerge, opener } = request
  const { pullRequest, capabilities, lacksRequirements } = current
  const { merge } = capabilities
  // A merge is about what the person looked at, not about what came since.
  const shown: ShownPullRequest = {
    title: pullRequest.title,
    body: pullRequest.body,
    headSha: visibleHeadSha,
    baseRef: visibleBaseRef,
  }
  // A new commit or another base since the person looked holds back merging and queueing only.
  // Editing, closing and reopening stay possible.
  const hasMovedOn = pullRequest.headSha !== visibleHeadSha || pullRequest.baseRef !== visibleBaseRef
  const [title, setTitle] = useState(shown.title)
  const [body, setBody] = useState(shown.body)
  // With several methods and no default nothing is chosen, so there is no merge request to send
  // and the button stays disabled until the person picks one. A single allowed method is chosen at
  // once.
  const [mergeMethod, setMergeMethod] = useState(() => {
    if (merge.kind !== 'direct') return undefined
    // A rule of the branch may forbid the person's own default.
    return merge.defaultMethod ?? (merge.methods.length === 1 ? merge.methods[0] : undefined)
  })

  // Gives undefined when there is nothing valid to send, such as an edit without changes, an edit
  // with a blank title or a merge without a method. The buttons and the write both depend on that.
  const toRequest = (action: ManageAction) => toManageRequest(action, target, shown, { title, body, mergeMethod })
  // The texts last seen on GitHub, which move forward with every check before an edit. The entered
  // texts are kept apart from them, so a warning doesn't discard what was typed.
  const [known, know] = useState(pullRequest)
  /** Whether somebody has changed a text on GitHub that this one would replace, and the person hasn't been told of it yet. */
  async function wouldReplaceOther(entered: { title?: string; body?: string }): Promise<boolean> {
    const now = await orUnknown(provider.resolvePullRequestWriteTarget(target))
    // A failed look doesn't hold the edit back. The write goes ahead, and its own answer is what
    // the person sees.
    if (!now.ok) return false
    // The comparison below still uses the older texts, because this render's value doesn't change.
    // The new ones count from the next press.
    know(now.pullRequest)
    // A field that isn't sent can't replace anything, and a text equal to the entered one loses
    // nothing. Say the title was "Old", the person enters "Mine" and GitHub now has "Theirs": the
    // first press is refused with text-changed. On the second press "Theirs" is already known, so
    // "Mine" is written, unless the title has changed once more.
    return (['title', 'body'] as const).some((field) => {
      const text = now.pullRequest[field]
      return entered[field] !== undefined && text !== entered[field] && text !== known[field]
    })
  }
  // Failures come back as answers with a reason and not as rejections, because only an answer
  // reaches the failure text under the form.
  const { write, answer, isPending, variables } = useGitHubWrite({
    async send(action: ManageAction) {
      // The assertion holds because an action is started only after the same conversion has given
      // a request.
      const wanted = toRequest(action)!
      if (wanted.action === 'edit' && (await wouldReplaceOther(wanted)))
        return { ok: false, reason: 'text-changed' } as const
      return orUnconfirmed(provider.writePullRequest(wanted))
    },
    describeSuccess: ({ status }) => t(pullRequestDone[status]),
    onClose,
  })
  const describeRefusal = (reason: PullRequestWriteFailure | 'text-changed') =>
    t(reason === 'text-changed' ? 'githubPullRequests.textChanged' : pullRequestFailures[reason])
  // Returns a handler, so it serves both the buttons and the submitting of the form. Submitting
  // doesn't pass through the state of a button, so the check for a request has to be here too.
  const run = (action: ManageAction) => () => {
    if (toRequest(action)) write(action)
  }
  // Measured against the texts the form opened with, even after a check has found newer ones on
  // GitHub.
  const isEdited = title !== shown.title || body !== shown.body
  // Only the button whose action is under way shows as loading, though all are disabled meanwhile.
  // The attribute alone doesn't stop a click in HTML, so a forbidden action gets no handler, and
  // the others are checked again when run.
  const stateOf = (action: ManageAction, isAllowed = true) => ({
    loading: isPending && variables === action,
    'aria-disabled': isPending || !isAllowed || !toRequest(action),
    onClick: isAllowed ? run(action) : undefined,
  })
  // Also yields merge when merging is unavailable, which does no harm as the button isn't rendered
  // then.
  const mergeAction = merge.kind === 'queue' ? 'enqueue' : 'merge'
  // One button at most: closing comes first if both are allowed, and neither leaves the button
  // out.
  const toggle = capabilities.close ? 'close' : capabilities.reopen ? 'reopen' : undefined

  // Submitting the form saves the texts and does nothing for a person who may not edit. Closing,
  // reopening and merging wait until changed texts are saved, since a successful write closes the
  // dialog and unsaved texts would be lost with it.
  return (
    <GitHubDialog
      title={t('githubPullRequests.manage')}
      opener={opener}
      busy={isPending}
      edited={isEdited}
      onClose={onClose}
      onSubmit={capabilities.edit ? run('edit') : () => {}}
    >
      <Field label={t('githubPullRequests.titleLabel')} htmlFor={`${id}-title`}>
        <Input
          id={`${id}-title`}
          value={title}
          readOnly={!capabilities.edit}
          onChange={(event) => setTitle(event.target.value)}
        />
      </Field>
      <Field label={t('githubPullRequests.bodyLabel')} htmlFor={`${id}-body`}>
        <TextArea
          id={`${id}-body`}
          rows={8}
          value={body}
          readOnly={!capabilities.edit}
          onChange={(event) => setBody(event.target.value)}
        />
      </Field>
      {merge.kind === 'direct' && (
        <Field label={t('githubPullRequests.mergeMethod')} htmlFor={`${id}-method`}>
          <Select value={mergeMethod ?? ''} onValueChange={(method) => setMergeMethod(method as MergeMethod)}>
            <SelectTrigger id={`${id}-method`}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {merge.methods.map((method) => (
                <SelectItem key={method} value={method}>
                  {t(mergeMethodKeys[method])}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </Field>
      )}
      {merge.kind === 'direct' && lacksRequirements && (
        <DialogWarning>{t('githubPullRequests.lacksRequirements', { base: pullRequest.baseRef })}</DialogWarning>
      )}
      {merge.kind !== 'unavailable' && hasMovedOn && <DialogWarning>{t('githubPullRequests.movedOn')}</DialogWarning>}
      {isEdited && (toggle || merge.kind !== 'unavailable') && <p role="status">{t('githubPullRequests.saveFirst')}</p>}
      <WriteFailure text={answer && !answer.ok && !isPending ? describeRefusal(answer.reason) : undefined} />
      <DialogFooter>
        {toggle && <Button {...stateOf(toggle, !isEdited)}>{t(`githubPullRequests.${toggle}`)}</Button>}
        {capabilities.edit && (
          <Button variant={isEdited ? 'primary' : 'secondary'} {...stateOf('edit')}>
            {t('githubPullRequests.edit')}
          </Button>
        )}
        {merge.kind !== 'unavailable' && (
          <Button
            data-first-focus={toMerge || undefined}
            variant={isEdited ? 'secondary' : 'primary'}
            {...stateOf(mergeAction, !hasMovedOn && !isEdited)}
          >
            {t(`githubPullRequests.${mergeAction}`)}
          </Button>
        )}
      </DialogFooter>
    </GitHubDialog>
  )
}
