/*
 * Shows the field for a commit message, the choice to amend and the reasons why a commit can't be
 * made, and starts the commit. Message, amend choice and draft live in stores by the worktree's
 * resource id, so they outlast the form; only the refused reason and an awaited commit are its
 * own. Each render derives `block` from the current facts, and button and keys alike go through
 * `commit`, which hands everything to commitChanges. The result comes back through the stores,
 * `commitInFlight` and the callbacks.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { use, useEffect, useEffectEvent, useRef, useState, type KeyboardEvent } from 'react'
import type { LastCommit, StatusAnswer } from '#common/git/status.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { requestChanges } from '#ui/work/git/open-changes-here.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { KeptViewContext, whileShown } from '#ui/foundation/kept-view.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { useLastCommit } from '#ui/work/git/git-reads.ts'
import type { WorkingTreeActions } from '../working-tree-actions.ts'
import styles from './commit.module.css'
import { changeCommitDraft, commitDraftOf, finishUnansweredCommit } from './commit-drafts.ts'
import {
  amendedCommits,
  commitMessages,
  dropAmendedMessage,
  writeAmendedCommit,
  writeCommitMessage,
} from './commit-messages.ts'
import { readSeenFiles } from '#ui/work/git/seen-files.ts'
import { commitBlockText, commitFailureText, findCommitBlock } from './commit-failure.ts'
import { commitChanges } from './commit-flow.ts'
import { CommitProgress } from './commit-progress.tsx'
import { noteShownForm, raiseFailureNotice } from './failure-notice.ts'
import { HookOutput } from './hook-output.tsx'

export interface CommitFormProps {
  taskId: string | null
  worktree: ChangesWorktree
  branch: string
  /**
   * While this is undefined, no paused operation blocks a commit, and only a missing last commit
   * rules out amending.
   */
  status: StatusAnswer | undefined
  actions: WorkingTreeActions
  hasUnsavedEdits: boolean
  /**
   * Called for Cancel, for Escape in the field and after a commit whose message hasn't been
   * replaced meanwhile.
   */
  onClose: () => void
}

/** What fits into a line of a log. */
const subjectLimit = 72

/** In a low panel, a failure comes below what is in view. */
const showFailure = (failure: HTMLElement | null) => failure?.scrollIntoView({ block: 'nearest' })

/** Where a commit is written. What was written stays until it is committed, also when the form closes. */
export function CommitForm(props: CommitFormProps) {
  const { taskId, worktree, branch, status, actions, hasUnsavedEdits, onClose } = props
  const { resourceId, path } = worktree
  const t = useTranslation()
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const { failure, unanswered } = usePageValue(commitDraftOf(resourceId))
  const amend = usePageValue(amendedCommits)[resourceId] ?? null
  const message = usePageValue(commitMessages)[resourceId] ?? ''
  const { data: lastCommit } = useLastCommit(path)
  const { staging, stagingBusy, commitInFlight } = actions
  const view = use(KeptViewContext)
  useEffect(() => whileShown(view, () => noteShownForm(resourceId)), [view, resourceId])
  // Settles a commit whose answer was lost. It runs when such a commit is noted and again with
  // each new last commit; as long as the sha is the one from before, nothing happens.
  useEffect(() => {
    if (unanswered && lastCommit) finishUnansweredCommit(resourceId, lastCommit)
  }, [resourceId, unanswered, lastCommit])
  const area = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    area.current?.focus()
    // For the focus alone, the field's first line in view is enough.
    area.current?.closest('section')?.scrollIntoView({ block: 'nearest' })
  }, [])
  // The button that cancelled a commit is gone with it.
  useEffect(() => {
    // Focus that the person has moved elsewhere in the meantime is left alone.
    if (!commitInFlight && isFocusLost()) area.current?.focus()
  }, [commitInFlight])
  function showForm(ofTask: string) {
    const origin = { worktreeResourceId: resourceId, scope: { kind: 'working' }, commitMode: true } as const
    requestChanges({ taskId: ofTask, origin: { ...origin, selection: [] } })
    void showTask(router, { taskId: ofTask })
  }

  const block = findCommitBlock({
    staging,
    isStaging: stagingBusy.size > 0,
    operation: status?.operation,
    hasUnsavedEdits,
    message,
    amends: amend !== null,
  })
  /** The last commit of a branch without commits of its own belongs to its base, also where no remote has it. */
  const hasNoneToAmend = lastCommit === null || status?.aheadOfBase === 0
  // An effect event sees the current `amend` and `message` without making the effect below depend
  // on them. That effect then runs only when `hasNoneToAmend` changes. A last commit that is still
  // undefined doesn't count as none, so a slow answer alone doesn't undo the choice.
  const dropAmend = useEffectEvent(() => amend && chooseAmend(null))
  useEffect(() => {
    if (hasNoneToAmend) dropAmend()
  }, [hasNoneToAmend])
  // Files in the state 'mixed' don't block a commit; the count only feeds the note about what it
  // leaves out.
  const changedSince = [...staging.byPath.values()].filter((state) => state === 'mixed').length
  // The length of the first line alone: 'Mend the cart' with a body below it gives 13. An empty
  // message gives 0, which hides the counter, and 73 is the first length that is marked as too
  // long.
  const subject = message.split('\n', 1)[0]!.length
  /** Why a commit was refused that the person asked for by its keys. */
  const [refused, setRefused] = useState<string>()
  /** The person has asked for a commit while files were still being staged, so it is made once that is over. */
  const isAwaited = useRef(false)

  function chooseAmend(commit: LastCommit | null) {
    // A changed choice makes it a different commit from the one that was asked for, so the person
    // has to ask again.
    isAwaited.current = false
    changeCommitDraft(resourceId, { failure: null })
    writeAmendedCommit(resourceId, commit)
    // The old message comes and goes with the choice, unless the person wrote one.
    if (commit && message.trim() === '') writeCommitMessage(resourceId, commit.message.trimEnd())
    else if (!commit && amend) dropAmendedMessage(resourceId, amend)
  }

  async function commit() {
    // The keys and an awaited commit get here without the button, so its disabled state isn't
    // enough to keep them out.
    if (block || commitInFlight) return
    await commitChanges({
      git,
      t,
      worktree,
      message,
      lastSha: lastCommit?.sha,
      staging,
      // Passed as a function, so the cache is read when commitChanges puts together what it
      // expects, not when the form was drawn.
      readSeen: () => readSeenFiles(queryClient, path),
      // A failed lookup becomes undefined. commitChanges takes anything but false as possibly
      // pushed, so the person is then asked before the commit is amended.
      isHeadPushed: () =>
        queryClient
          .fetchQuery({ queryKey: queryKeys.gitHeadPushed(path), queryFn: () => git.isHeadPushed(path) })
          .catch(() => undefined),
      confirmAmendPushed: actions.confirmAmendPushed,
      setCommitInFlight: actions.setCommitInFlight,
      say: announceText,
      onCommitted: onClose,
      // Without a task there is nowhere to lead the person, so the notice gets null in place of a
      // way to the form.
      onFailed: (failed) =>
        raiseFailureNotice({
          worktreeResourceId: resourceId,
          branch,
          failure: failed,
          showForm: taskId === null ? null : () => showForm(taskId),
        }),
    })
  }
  function onKeyDown(event: KeyboardEvent) {
    // Only Escape in the field closes the form. From the other controls, or while a commit runs,
    // it goes on to whoever else handles it.
    if (event.key === 'Escape' && event.target === area.current && !commitInFlight) {
      event.preventDefault()
      event.stopPropagation()
      return onClose()
    }
    // Ctrl or Cmd with Enter works from anywhere in the form, since the section listens for what
    // bubbles up. An Enter that ends the composition of a character isn't a request to commit.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A key held down counts once. The default is already prevented by then, so the repeats don't
    // reach the field either.
    if (event.repeat) return
    if (block && !commitInFlight) {
      const reason = commitBlockText(t, block)
      // Staging ends by itself, so the request is remembered. Any other block needs the person,
      // and its reason is highlighted instead, for as long as that same text is the current block.
      isAwaited.current = block.reason === 'staging'
      if (!isAwaited.current) setRefused(reason)
      announceText(reason)
    }
    void commit()
  }
  // Being an effect event, this uses the `block` and `commit` of the render in which staging
  // ended. The flag is cleared first, so one request leads to one attempt. If something else still
  // blocks, such as an empty message, the reason is announced and `commit` returns without doing
  // anything.
  const commitAwaited = useEffectEvent(() => {
    if (!isAwaited.current) return
    isAwaited.current = false
    if (block) announceText(commitBlockText(t, block))
    void commit()
  })
  const isStaging = block?.reason === 'staging'
  // Also runs when the form first appears, where nothing is awaited yet. findCommitBlock checks
  // staging before all else, so this turns false only when no file is being staged any more.
  useEffect(() => {
    if (!isStaging) commitAwaited()
  }, [isStaging])

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys of the field and its buttons
    <section aria-label={t('changesOverlay.commitModeRegion')} className={styles.form} onKeyDown={onKeyDown}>
      <header>
        <h3>{t('changesOverlay.commitModeTitle', { branch })}</h3>
        <Button size="xs" variant="ghost" disabled={commitInFlight} onClick={onClose}>
          {t('common.cancel')}
        </Button>
      </header>
      <TextArea
        ref={area}
        aria-label={t('changesOverlay.commitMessagePlaceholder')}
        placeholder={t('changesOverlay.commitMessagePlaceholder')}
        rows={4}
        readOnly={commitInFlight}
        value={message}
        onChange={({ target }) => {
          // Further typing withdraws an awaited commit. Otherwise the end of staging could commit
          // a half-written message.
          isAwaited.current = false
          writeCommitMessage(resourceId, target.value)
        }}
      />
      <div className={styles.choices}>
        <OptionalTooltip content={hasNoneToAmend && t('changesOverlay.amendNeedsCommit')}>
          <label className={styles.amend}>
            <Checkbox
              size="sm"
              checked={amend !== null}
              disabled={!lastCommit || hasNoneToAmend || commitInFlight}
              onCheckedChange={(checked) => chooseAmend(checked === true && lastCommit ? lastCommit : null)}
            />
            <span className={styles.long}>{t('changesOverlay.amend')}</span>
            <span className={styles.short}>{t('changesOverlay.amendShort')}</span>
          </label>
        </OptionalTooltip>
        {subject > 0 && (
          <OptionalTooltip content={t('changesOverlay.subjectLengthTip', { limit: subjectLimit })}>
            <span className={mergeClassNames(styles.length, subject > subjectLimit && styles.tooLong)}>
              {t('changesOverlay.subjectLength', { count: subject, limit: subjectLimit })}
            </span>
          </OptionalTooltip>
        )}
      </div>
      {failure && (
        <div ref={showFailure}>
          {failure.kind === 'hook-failed' ? (
            <HookOutput title={t('changesOverlay.commitHookFailed')} output={failure.output} />
          ) : (
            <p role="alert" className={styles.failure}>
              {commitFailureText(t, failure)}
            </p>
          )}
        </div>
      )}
      <footer>
        {block && !commitInFlight && (
          <span className={mergeClassNames(styles.block, refused === commitBlockText(t, block) && styles.refused)}>
            {commitBlockText(t, block)}
          </span>
        )}
        {block?.reason === 'staged' && !commitInFlight && staging.total > 0 && (
          <Button
            size="sm"
            variant="outline"
            className={styles.stageAll}
            onClick={() => {
              actions.onStage()
              // This button disappears once something is staged, so focus moves to the field
              // beforehand.
              area.current?.focus()
            }}
          >
            {t('changesOverlay.stageAll')}
          </Button>
        )}
        {!block && !commitInFlight && changedSince > 0 && (
          <span className={styles.block}>{t('changesOverlay.commitLeavesOut', { count: changedSince })}</span>
        )}
        {commitInFlight && <CommitProgress repoPath={path} />}
        <OptionalTooltip content={!amend && t('changesOverlay.commitToBranch', { branch })}>
          <Button
            size="sm"
            variant="primary"
            disabled={block !== null}
            loading={commitInFlight}
            onClick={() => void commit()}
          >
            {t(amend ? 'changesOverlay.amendCommit' : 'git.commit')}
          </Button>
        </OptionalTooltip>
      </footer>
    </section>
  )
}
