/*
 * Asks for a remote and a branch name, and hands both to `onPublish` once the name is valid. The
 * remote follows the proposal until the person chooses one, while the name is the person's own
 * from the first render on. The caller runs the push and returns its state through `pending` and
 * `failure`, so after a failed try the dialog stays up with the typed name and can be sent again.
 */
import { useId, useRef, useState, type FormEvent } from 'react'
import type { PublishTarget } from '#common/git/network.ts'
import { isValidBranchName } from '#common/providers/write-checks.ts'
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAutofocusSelect } from '#ui/shell/hooks/use-autofocus-select.ts'
import { useGitPublishTarget } from '#ui/work/git/git-reads.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { useRemoteNames } from '#ui/work/git/upstream-picker.tsx'
import styles from './push.module.css'

interface PublishDialogProps {
  path: string
  /** On the remote, as it is proposed. */
  branch: string
  /** The branch has one already, which this takes the place of. */
  replaceUpstream: boolean
  pending: boolean
  /** Why the last try failed. */
  failure: string | undefined
  onPublish: (target: PublishTarget) => void
  onClose: () => void
}

/** Where a branch is to go that is on no remote yet. */
export function PublishDialog(props: PublishDialogProps) {
  const { path, replaceUpstream, pending, failure, onPublish, onClose } = props
  const t = useTranslation()
  const remotes = useRemoteNames(path)
  const { data: proposed } = useGitPublishTarget(path)
  const status = useWorktreeStatus(path)
  // Stays undefined until the person picks, so that a proposal which arrives later can still fill
  // the field.
  const [chosenRemote, chooseRemote] = useState<string>()
  // The prop only seeds this state. A new `branch` prop on a mounted dialog does not overwrite
  // what has been typed.
  const [branch, setBranch] = useState(props.branch)
  const [isSent, setSent] = useState(false)
  const [remoteId, branchId, input] = [useId(), useId(), useRef<HTMLInputElement>(null)]
  // The dialog's own opening focus is prevented below, which leaves the name field to this hook.
  useAutofocusSelect(input)
  // First the person's choice, then the proposal, then the first remote in the list. With remotes
  // `origin` and `fork` and a proposal of `fork`, the field shows `fork` until something else is
  // picked. It is undefined while nothing is known, and the publish button is disabled then.
  const remote = chosenRemote ?? proposed?.remote ?? remotes?.[0]
  // No complaint before the first submit; after it the check follows each keystroke, so the
  // message goes as soon as the name is valid.
  const isInvalid = isSent && !isValidBranchName(branch)

  function submit(event: FormEvent) {
    event.preventDefault()
    setSent(true)
    // Enter in the name field can submit as well as the button, so a running push, a missing
    // remote and a bad name are all checked here again.
    if (!pending && remote && isValidBranchName(branch)) onPublish({ remote, branch })
  }
  // Holds the name of the lost upstream, or something falsy. All three conditions must be met
  // before the description says that the upstream is no longer on the remote; otherwise it shows
  // the usual prompt.
  const gone = replaceUpstream && status?.upstreamMissing && status.upstream
  // A request to close through `onOpenChange` is ignored while a push is pending. The fields
  // appear only with at least one remote; an unloaded list shows a spinner and an empty one an
  // alert. An invalid name takes precedence over the last failure, since both share one message
  // slot.
  return (
    <Dialog open onOpenChange={(next) => !next && !pending && onClose()}>
      <DialogContent onOpenAutoFocus={(event) => event.preventDefault()}>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('git.publishBranch.title')}</DialogTitle>
            <DialogDescription>
              {gone ? (
                t('worktreeTab.sync.notOnRemoteChoose', { upstream: gone })
              ) : (
                <TextWithSlots
                  text={(names) => t('git.publishBranch.prompt', { branch: names.branch ?? '' })}
                  names={{ branch: <strong>{status?.branch ?? props.branch}</strong> }}
                />
              )}
            </DialogDescription>
          </DialogHeader>
          {!remotes && <LoadingStatus label={t('git.publishBranch.loadingRemotes')} />}
          {remotes?.length === 0 && <p role="alert">{t('git.publishBranch.noRemotes')}</p>}
          {remotes && remotes.length > 0 && (
            <>
              <Field label={t('git.publishBranch.remoteLabel')} htmlFor={remoteId}>
                <Select value={remote ?? ''} onValueChange={chooseRemote}>
                  <SelectTrigger id={remoteId} size="field">
                    <SelectValue />
                  </SelectTrigger>
                  <SelectContent>
                    {remotes.map((name) => (
                      <SelectItem key={name} value={name}>
                        {name}
                      </SelectItem>
                    ))}
                  </SelectContent>
                </Select>
              </Field>
              <Field
                label={t('git.publishBranch.branchLabel')}
                htmlFor={branchId}
                message={
                  isInvalid
                    ? { tone: 'error', text: t('git.publishBranch.invalidName'), focus: true }
                    : failure
                      ? { tone: 'error', text: failure }
                      : null
                }
              >
                <Input
                  id={branchId}
                  ref={input}
                  value={branch}
                  spellCheck={false}
                  onChange={(event) => setBranch(event.currentTarget.value)}
                />
              </Field>
            </>
          )}
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" loading={pending} disabled={!remote}>
              {t('worktreeTab.sync.publish')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
