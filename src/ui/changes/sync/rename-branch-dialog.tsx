/*
 * Renames a worktree's branch and, if asked, its counterpart on the remote. Submitting checks the
 * name, closes without a request when there is nothing to change, and otherwise starts the rename
 * mutation. Success closes the dialog; a failure keeps it open with the entered values and the
 * reasons, so the same form serves for another try.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useId, useRef, useState, type FormEvent } from 'react'
import { isValidBranchName } from '#common/providers/write-checks.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { gitOutputOf } from '#ui/foundation/client/errors.ts'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAutofocusSelect } from '#ui/shell/hooks/use-autofocus-select.ts'
import { useBranchRename } from '#ui/work/git/git-writes.ts'
import styles from './push/push.module.css'

interface RenameBranchDialogProps {
  path: string
  /** The repository whose list names the worktree's branch. */
  repoPath: string
  branch: string
  /** The branch's own one on a remote, which may get the new name too. */
  upstream: string | null
  /** The number of the one that is known to be open for the branch. */
  openPullRequest: number | null
  onClose: () => void
}

export function RenameBranchDialog(props: RenameBranchDialogProps) {
  const { path, repoPath, branch, upstream, openPullRequest, onClose } = props
  const t = useTranslation()
  const queryClient = useQueryClient()
  // Seeded once from the prop, so a later change of `branch` does not replace the typed name.
  const [newBranch, setNewBranch] = useState(branch)
  // Counts as unsaved as soon as the name differs from the current one; a ticked checkbox alone
  // does not.
  useUnsavedWork(newBranch !== branch)
  const [renameRemote, setRenameRemote] = useState(false)
  const [isSent, setSent] = useState(false)
  const [id, input] = [useId(), useRef<HTMLInputElement>(null)]
  useAutofocusSelect(input)
  const { mutate, isPending, error } = useBranchRename(path, repoPath)
  // The error's message and git's own output, joined as `Renamed only here: Bad name`. Empty parts
  // drop out, so no stray colon is left when git said nothing.
  const reasons = [error?.message, gitOutputOf(error)].filter(Boolean).join(': ')
  // Stays quiet until the first submit and then follows the typing. It is shown ahead of the error
  // from the last request.
  const isInvalid = isSent && !isValidBranchName(newBranch)

  function submit(event: FormEvent) {
    event.preventDefault()
    setSent(true)
    // A submit from the keyboard can arrive while a rename is running, so a second request is
    // stopped here.
    if (isPending || !isValidBranchName(newBranch)) return
    // An unchanged name is still worth sending when the remote is to be renamed. With `sign-in`
    // here and `origin/login` there, ticking the box sends `sign-in` as both the expected and the
    // new name.
    if (newBranch === branch && !renameRemote) return onClose()
    // `expectedBranch` is the name that the dialog was opened with, so the request says which
    // branch was meant. `renameRemote` is left out altogether when unticked. The task resources
    // are refreshed after a failure too, since a rename can fail on the remote after it has
    // succeeded locally.
    mutate(
      { expectedBranch: branch, newBranch, ...(renameRemote && { renameRemote }) },
      {
        onSuccess: onClose,
        // Tasks name their worktrees by the branch.
        onSettled: () => void queryClient.invalidateQueries({ queryKey: queryKeys.taskResourcesRoot() }),
      },
    )
  }
  // A request to close through `onOpenChange` is ignored while the rename runs. The checkbox needs
  // an upstream; the warning needs the upstream, the ticked box and a known pull request.
  return (
    <Dialog open onOpenChange={(next) => !next && !isPending && onClose()}>
      <DialogContent aria-describedby={undefined} onOpenAutoFocus={(event) => event.preventDefault()}>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('sync.rename.title')}</DialogTitle>
          </DialogHeader>
          <Field
            label={t('sync.rename.name')}
            htmlFor={id}
            message={
              isInvalid
                ? { tone: 'error', text: t('git.publishBranch.invalidName'), focus: true }
                : error && { tone: 'error', text: reasons, focus: true }
            }
          >
            <Input
              id={id}
              ref={input}
              value={newBranch}
              spellCheck={false}
              onChange={(event) => setNewBranch(event.currentTarget.value)}
            />
          </Field>
          {upstream && (
            <LabelledCheckbox
              className={styles.option}
              checked={renameRemote}
              onCheckedChange={setRenameRemote}
              label={t('sync.rename.remoteToo', { upstream })}
            />
          )}
          {upstream && renameRemote && openPullRequest !== null && (
            <DialogWarning role="status">
              {t('sync.rename.closesPullRequest', { number: openPullRequest, upstream })}
            </DialogWarning>
          )}
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" loading={isPending}>
              {t('sync.rename.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
