/*
 * Shows how a branch is brought up to date and lets a person steer it, in a panel or in a dialog.
 * One call of useBranchUpdate holds the state, and the choices, the body and the footer get the
 * same object from it, so they agree on the view and act through its callbacks. The view and the
 * step under way decide what is drawn: the choices turn into a sentence once there is a result,
 * the body goes from outlook to outcome, and the footer offers what may follow. Nothing here talks
 * to the back end about a step itself; it only reads branches and comparisons for display.
 */
import { ChevronDown, Ellipsis, GitBranch, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBaseCandidates, useSyncDetect, type BranchComparison } from '#ui/work/git/sync-reads.ts'
import { BaseCandidatePopover, RefreshBranchesButton } from '#ui/work/git/base-candidates.tsx'
import { useWorktreePush } from '../push/use-worktree-push.tsx'
import { reportPushFailure } from '../push/report-push-failure.ts'
import { ResolutionTimeline, ResolvedConflicts } from '../resolutions/resolved-conflicts.tsx'
import { needsGit, type UpdateAction } from './action-plan.ts'
import { GitUpdateButton, UpdateConflicts } from './update-conflicts.tsx'
import { PreparedChanges } from './prepared-changes.tsx'
import { isUpdatePushed, missedSinceUpdate } from './update-state.ts'
import { useBranchUpdate, type BranchUpdate } from './use-branch-update.tsx'
import styles from './update.module.css'

export interface UpdateViewProps {
  worktreePath: string
  branch: string
  /**
   * Its target is the branch's own base, which counts as long as the person picks no other.
   */
  detection: BranchComparison | undefined
  /**
   * Only the first render takes it as the operation; a later change of this prop leaves the choice
   * as it is.
   */
  preferredOperation: SyncOperation
  /** The last update, whichever branch it came from, in place of what the target has. */
  showsLast?: boolean
  /** In a dialog, which has a title of its own. */
  dialog?: boolean
  /**
   * Also called with false once after mounting, before anything has run.
   */
  onRunningChange: (running: boolean) => void
  /**
   * Besides the Close button, handing the update over to Git calls it too.
   */
  onClose: () => void
}

/** Brings a branch up to date: first the result is prepared beside the worktree, and then the person applies it. */
export function UpdateView(props: UpdateViewProps) {
  const { worktreePath: path, branch, detection, preferredOperation, showsLast = false } = props
  const { dialog = false, onRunningChange, onClose } = props
  const t = useTranslation()
  // The hook falls back on this push where there is no lease, and its dialog is drawn at the end
  // of the section. Both must come from the same call, or the dialog would not belong to the push
  // that asks for it.
  const push = useWorktreePush(path, { onError: reportPushFailure(path) })
  const update = useBranchUpdate({ path, branch, detection, preferredOperation, showsLast, plainPush: push })
  const isRunning = update.busy !== null
  // As an effect event it may change with each render of the parent without setting off the effect
  // below, which reports only when isRunning itself changes.
  const reportRunning = useEffectEvent(onRunningChange)
  useEffect(() => reportRunning(isRunning), [isRunning])
  const section = useRef<HTMLElement>(null)
  // The phase is left out on purpose: going from applying to pushing within one action must not
  // move the focus. A run that succeeds goes through "idle undefined", "idle run" and "prepared
  // undefined", so the focus is looked at when it begins and when it ends.
  useMainButtonFocus(section, `${update.view} ${update.busy?.action}`)
  const title = t('sync.update.title', { branch })
  return (
    <section
      ref={section}
      aria-label={title}
      aria-busy={isRunning}
      className={styles.view}
      data-dialog={dialog || undefined}
    >
      {dialog ? <DialogTitle>{title}</DialogTitle> : <h3 className={styles.title}>{title}</h3>}
      <UpdateChoices path={path} update={update} />
      <UpdateBody path={path} branch={branch} update={update} onClose={onClose} />
      <UpdateFooter path={path} update={update} dialog={dialog} onClose={onClose} />
      {push.dialog}
    </section>
  )
}

/** What was pressed goes with each step; the keyboard goes on at what comes next. */
function useMainButtonFocus(section: RefObject<HTMLElement | null>, step: string): void {
  // Undefined until the first effect, which tells the opening of the view from a later step.
  const shown = useRef<string>(undefined)
  useEffect(() => {
    const isFirst = shown.current === undefined
    shown.current = step
    // A browser drops the focus to the body when the focused button is taken away. Where the
    // person has moved on to another control, the focus is left there.
    const isLost = document.activeElement === document.body || document.activeElement === null
    // Only direct children of the footer count, so a button wrapped in another element there would
    // no longer be found.
    const buttons = section.current?.querySelectorAll<HTMLButtonElement>('[data-slot="update-actions"] > button')
    // The last enabled button is the main one, because the footer puts it at the end. While a step
    // has all of them disabled nothing gets the focus, and the next change of step tries again.
    if (isFirst || isLost) [...(buttons ?? [])].findLast(({ disabled }) => !disabled)?.focus({ preventScroll: true })
  }, [section, step])
}

/**
 * The picker lists them in this order, and each value is also the last part of its message keys.
 */
const operations = ['rebase', 'merge'] as const

/** A result stands for what it was made from. */
const resultBaseOf = ({ status, shownBase }: BranchUpdate): string => status?.target ?? shownBase ?? ''

/** What the branch is updated from, and how. */
function UpdateChoices({ path, update }: { path: string; update: BranchUpdate }) {
  const t = useTranslation()
  const { shownBase, operation, view, busy, isLocked } = update
  const base = shownBase ?? t('sync.update.basePicker.none')
  // A result can't change its base or operation any more, so both are told in a sentence in place
  // of pickers. Only an applied one offers to go on with another branch; a prepared one has to be
  // applied or discarded first.
  if (view === 'prepared' || view === 'applied') {
    return (
      <div className={styles.choices}>
        <p className={styles.about}>{t(`sync.update.about.${operation}`, { base: resultBaseOf(update) })}</p>
        {view === 'applied' && <BasePicker path={path} update={update} another />}
      </div>
    )
  }
  return (
    <div className={styles.choices}>
      <BasePicker path={path} update={update} />
      <SimpleDropdownPicker
        label={t('sync.update.operation')}
        value={operation}
        items={operations.map((value) => ({
          value,
          name: t(`sync.update.operation.${value}`),
          description: t(`sync.update.operation.${value}Hint`, { base }),
        }))}
        onValueChange={update.chooseOperation}
      >
        <Button size="sm" variant="outline" disabled={busy !== null || isLocked}>
          {t(`sync.update.operation.${operation}`)}
          <ChevronDown aria-hidden />
        </Button>
      </SimpleDropdownPicker>
    </div>
  )
}

interface BasePickerProps {
  path: string
  update: BranchUpdate
  /** Offers to go on with another branch, in place of naming the chosen one. */
  another?: boolean
}

function BasePicker({ path, update: { shownBase, busy, isLocked, pickBase }, another = false }: BasePickerProps) {
  const t = useTranslation()
  const label = t('sync.update.basePicker.label')
  // The button names either the offer to take another branch or the present base, with a text of
  // its own while no base is known.
  const name = another ? t('sync.update.basePicker.another') : (shownBase ?? t('sync.update.basePicker.none'))
  const [isOpen, setOpen] = useState(false)
  // The branches are asked for only once the popover opens, so a closed picker costs no read.
  const candidates = useBaseCandidates(path, { enabled: isOpen })
  return (
    <BaseCandidatePopover
      modal
      open={isOpen}
      onOpenChange={setOpen}
      allowLocal
      candidates={candidates.data ?? []}
      selectedRef={shownBase}
      loading={candidates.isPending}
      error={candidates.error?.message}
      ariaLabel={label}
      emptyLabel={t('taskDetail.addDialog.provider.noMatches')}
      searchAccessory={<RefreshBranchesButton repoPath={path} />}
      onPick={pickBase}
      trigger={
        <Button
          size="sm"
          variant="outline"
          disabled={busy !== null || isLocked}
          aria-label={another ? undefined : `${label}: ${name}`}
          className={styles.base}
        >
          <GitBranch aria-hidden />
          <span>{name}</span>
          <ChevronDown aria-hidden />
        </Button>
      }
    />
  )
}

interface UpdateBodyProps extends Pick<UpdateViewProps, 'branch' | 'onClose'> {
  path: string
  update: BranchUpdate
}

function UpdateBody({ path, branch, update, onClose }: UpdateBodyProps) {
  const t = useTranslation()
  const { view, busy, isLocked, shownBase, status, lastRun } = update
  // A result is described by the target it was made from, which may differ from the base that
  // would be chosen now.
  const base = view === 'prepared' || view === 'applied' ? resultBaseOf(update) : (shownBase ?? '')
  const missed = missedSinceUpdate(status)
  // Comes before the lock and the view: a step of this view has a phase to name, whatever the view
  // was before it. Only a run has progress events worth a timeline.
  if (busy) {
    return (
      <>
        <LoadingStatus label={t(`sync.update.phase.${busy.phase}`, { base, branch })} />
        {busy.action === 'run' && <ResolutionTimeline events={update.progress} />}
      </>
    )
  }
  // Somebody else's run has no phase here, but its progress events arrive by path and branch all
  // the same, so the timeline can follow it.
  if (isLocked) {
    return (
      <>
        <LoadingStatus label={t('sync.update.locked', { branch })} />
        <ResolutionTimeline events={update.progress} />
      </>
    )
  }
  switch (view) {
    // The result stays readable when its target has moved on; the notice explains why the footer
    // then offers another run in place of applying.
    case 'prepared':
      return (
        <>
          {status?.targetStale && <Notice>{t('sync.update.stale', { base })}</Notice>}
          <PreparedChanges path={path} status={status} />
          <ResolvedConflicts path={path} base={base} update={update} />
        </>
      )
    // The missed commits are counted only while the status is resolved. With targetAhead 3 the
    // text says that the branch is 3 behind; once the branch has commits of its own since, the
    // count is 0 and the text says that it moved on.
    case 'applied':
      return (
        <>
          <p>
            {missed > 0
              ? t('sync.update.behind', { count: missed, branch, base })
              : t(status?.state === 'modified' ? 'sync.update.movedOn' : 'sync.update.applied', { branch, base })}
          </p>
          {isUpdatePushed(status) && <p className={styles.hint}>{t('sync.update.pushed')}</p>}
        </>
      )
    // The files in conflict come from the answer of the run that failed, so no prediction is
    // passed along.
    case 'failed':
      return (
        <UpdateConflicts
          path={path}
          base={base}
          update={update}
          predicted={[]}
          answer={lastRun}
          onHandedOver={onClose}
        />
      )
    case 'empty':
      return <p>{t('sync.update.empty', { branch, base })}</p>
    // Idle lands here, as does any view without a case above.
    default:
      return <Outlook path={path} branch={branch} update={update} onClose={onClose} />
  }
}

const Notice = ({ children }: { children: ReactNode }) => (
  <p className={styles.notice}>
    <TriangleAlert aria-hidden className={iconClass()} />
    {children}
  </p>
)

/** What an update would bring, before anything is done. */
function Outlook({ path, branch, update, onClose }: UpdateBodyProps) {
  const t = useTranslation()
  const { shownBase, base: chosen, operation, published, pushAfterUpdate, choosePushAfterUpdate } = update
  const { hasModel, ai, chooseAi } = update
  // Gets the person's choice and not shownBase: null means the branch's own target. The hooks of
  // this component stand before the early returns below, as React needs the same hooks in each
  // render.
  const { data: detection, isLoading, error } = useSyncDetect(path, chosen, { operation })
  if (shownBase === null) return <p className={styles.hint}>{t('sync.update.chooseBase')}</p>
  if (isLoading) return <LoadingStatus label={t('sync.update.comparing', { base: shownBase })} />
  if (error) return <Notice>{error.message}</Notice>
  // Where no comparison has come, the counts are 0 and no conflict is assumed.
  const { ahead = 0, behind = 0, conflicts = false, files = [], unpredicted } = detection ?? {}
  // A rebase rewrites published commits only if both sides have something new. With ahead 2 and
  // behind 3 the hint shows; with ahead 0 there is nothing of the branch to rewrite, and with
  // behind 0 nothing to bring in.
  const replacesPushed = published && operation === 'rebase' && ahead > 0 && behind > 0
  return (
    <>
      <p>
        {behind === 0
          ? t('sync.update.empty', { branch, base: shownBase })
          : t('sync.update.behind', { count: behind, branch, base: shownBase })}
      </p>
      {replacesPushed && <p className={styles.hint}>{t('sync.update.replacesPushed')}</p>}
      {unpredicted && <p className={styles.hint}>{t('sync.update.unpredicted', { reason: unpredicted })}</p>}
      {conflicts === true && (
        <UpdateConflicts
          path={path}
          base={shownBase}
          update={update}
          predicted={files}
          answer={null}
          onHandedOver={onClose}
        />
      )}
      {hasModel && (
        <Option checked={ai} onChange={chooseAi}>
          {t('sync.update.ai.option')}
        </Option>
      )}
      {published && (
        <Option checked={pushAfterUpdate} onChange={choosePushAfterUpdate}>
          {t('sync.update.pushAfterwards')}
        </Option>
      )}
    </>
  )
}

interface OptionProps {
  checked: boolean
  onChange: (checked: boolean) => void
  children: ReactNode
}

const Option = ({ checked, onChange, children }: OptionProps) => (
  <LabelledCheckbox className={styles.option} checked={checked} onCheckedChange={onChange} label={children} />
)

interface UpdateFooterProps extends Pick<UpdateViewProps, 'onClose'> {
  path: string
  update: BranchUpdate
  dialog: boolean
}

function UpdateFooter({ path, update, dialog, onClose }: UpdateFooterProps) {
  const t = useTranslation()
  const { view, busy, isLocked, plan, shownBase, status, operation, run, stop, discard } = update
  const [isStopping, setStopping] = useState(false)
  // Set while rendering, so that React renders again at once and no ended run shows a spinning
  // Stop button. The condition is false the second time, which ends it.
  if (isStopping && !busy && !isLocked) setStopping(false)
  // With keys, the button that had the focus isn't taken for another one.
  const stopButton = (
    <Button
      key="stop"
      size="sm"
      loading={isStopping}
      onClick={() => {
        // Stays set after the request has gone out, until neither a step nor a lock is left:
        // stopping is over when the run is, not when it was asked for.
        setStopping(true)
        stop()
      }}
    >
      {t('sync.update.stop')}
    </Button>
  )
  // During a run only Stop makes sense. The other steps keep the whole footer, with its buttons
  // disabled and the pressed one loading.
  if (busy?.action === 'run') {
    return (
      <div data-slot="update-actions" className={styles.footer}>
        {stopButton}
      </div>
    )
  }
  const isStale = view === 'prepared' && status?.targetStale === true
  // Beside the dialog nothing else publishes the branch.
  const isPublishing = plan?.primary === 'push' && !update.published
  // Without a plan the menu, the secondary actions and the primary one all go together, so a stale
  // result can't be applied from here.
  const shownPlan = isStale || (isPublishing && !dialog) ? undefined : plan
  // An applied update may be followed by another as soon as its target has new commits, for
  // example with targetAhead 2.
  const isBehindAgain = view === 'applied' && missedSinceUpdate(status) > 0
  const mayRun = isStale || isBehindAgain || view === 'idle' || view === 'failed' || view === 'empty'
  // It would stop at the same conflicts again.
  const isForGit = mayRun && needsGit(update)
  // Covers a step of this view as well as work on the branch from elsewhere.
  const isOff = busy !== null || isLocked
  const button = (action: UpdateAction, isMain: boolean) => (
    <Button
      key={action}
      size="sm"
      // Taking back what is done is nobody's next step.
      variant={isMain && action !== 'undoApply' ? 'primary' : 'secondary'}
      disabled={isOff}
      loading={busy?.action === action}
      onClick={() => update.perform(action)}
    >
      {t(`sync.update.action.${action}`)}
    </Button>
  )
  // Before anything is prepared, that comes first.
  const isPlanMain = !mayRun
  // The order matters: the focus goes to the last enabled button, so whatever is the main action
  // has to stay at the end, after Close, Discard, the menu and the secondary actions.
  return (
    <div data-slot="update-actions" className={styles.footer}>
      <Button key="close" size="sm" variant="ghost" disabled={busy !== null} onClick={onClose}>
        {t('common.close')}
      </Button>
      {isLocked && stopButton}
      {view === 'prepared' && (
        <Button size="sm" variant="ghost" disabled={isOff} loading={busy?.action === 'discard'} onClick={discard}>
          {t('sync.update.discard')}
        </Button>
      )}
      {shownPlan?.menu && <ActionMenu actions={shownPlan.menu} disabled={isOff} update={update} />}
      {shownPlan?.secondary?.map((action) => button(action, false))}
      {shownPlan && button(shownPlan.primary, isPlanMain)}
      {isForGit && shownBase !== null && (
        <GitUpdateButton key="git" path={path} base={shownBase} operation={operation} isMain onHandedOver={onClose} />
      )}
      {mayRun && !isForGit && (
        <Button key="run" size="sm" variant="primary" disabled={isOff || shownBase === null} onClick={run}>
          {t(isStale || view === 'failed' ? 'sync.update.runAgain' : 'sync.update.run')}
        </Button>
      )}
    </div>
  )
}

interface ActionMenuProps {
  actions: readonly UpdateAction[]
  disabled: boolean
  update: BranchUpdate
}

/**
 * Holds the actions that the plan gives no button of their own; they go through the same perform
 * as the buttons do.
 */
function ActionMenu({ actions, disabled, update }: ActionMenuProps) {
  const t = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton label={t('dashboard.preview.actions')} disabled={disabled}>
          <Ellipsis aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {actions.map((action) => (
          <DropdownMenuItem key={action} onSelect={() => update.perform(action)}>
            {t(`sync.update.action.${action}`)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
