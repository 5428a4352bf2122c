/*
 * Turns a failed commit into an error toast when no view on the page shows that worktree's form.
 * Views count themselves in through `noteShownForm`, and the gate reads that count together with
 * the page's attention to show a notice, hold it or drop it. Count and gate belong to the module,
 * so every caller shares them.
 */
import { toast } from '#ui/components/toasts/toast.tsx'
import { pageAttention } from '#ui/foundation/page-attention.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { commitFailureText } from './commit-failure.ts'
import { changeCommitDraft, commitDraftOf } from './commit-drafts.ts'
import { createNoticeGate, type FailureNotice } from './notice-gate.ts'

/**
 * A count and not a flag: with two views open, closing one takes 2 to 1 and the form still counts
 * as shown.
 */
const shownForms = new Map<string, number>()

/** Says that a view shows the worktree's commit form. Answers the function that takes it back. */
export function noteShownForm(worktreeResourceId: string): () => void {
  const count = (by: number) => shownForms.set(worktreeResourceId, (shownForms.get(worktreeResourceId) ?? 0) + by)
  count(1)
  return () => void count(-1)
}

const pageGate = createNoticeGate({
  isFocused: pageAttention.isAttended,
  onFocusChange: pageAttention.subscribe,
  isParked: (id) => (shownForms.get(id) ?? 0) === 0,
  show: showFailureToast,
})

/** Tells of a commit that failed out of sight. */
export const raiseFailureNotice = (notice: FailureNotice): void => pageGate.raise(notice)

function showFailureToast({ worktreeResourceId, branch, failure, showForm }: FailureNotice): void {
  let isFollowed = false
  toast.error({
    id: `commit-failed:${worktreeResourceId}`,
    title: translate('changesOverlay.commitFailedToast', { branch }),
    message: commitFailureText(translate, failure),
    ...(failure.kind === 'hook-failed' && failure.output !== '' && { quote: failure.output }),
    ...(showForm && {
      actions: [
        {
          label: translate('changesOverlay.commitFailedShow'),
          emphasis: 'primary',
          effect: 'leaves',
          onClick() {
            isFollowed = true
            showForm()
          },
        },
      ],
    }),
    onUserDismiss() {
      // Compared by identity: a newer failure is another object, and dismissing the older toast
      // must not clear it.
      if (!isFollowed && commitDraftOf(worktreeResourceId).read().failure === failure) {
        changeCommitDraft(worktreeResourceId, { failure: null })
      }
    },
  })
}
