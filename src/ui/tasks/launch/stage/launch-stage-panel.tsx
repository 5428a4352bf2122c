/*
 * Draws the progress of a launch, or what became of it when it failed. The presence of `failure`
 * alone chooses between the two: without it the steps from `listLaunchSteps` are listed, with it a
 * notice takes their place. The launch itself is held by the caller, so facts come in through
 * props and decisions go out through callbacks. The buttons to cancel, sign in, retry and dismiss
 * are drawn only where their callback is given.
 */
import { CircleAlert, ShieldQuestion } from 'lucide-react'
import type { ReactNode } from 'react'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ForkQuestion } from '#ui/changes/trust/fork-question.tsx'
import type { TrustState } from '#ui/changes/trust/use-trust-resource-folders.ts'
import type { LaunchStageFacts } from './launch-stage-facts.ts'
import styles from './launch-stage.module.css'
import { LaunchOrbitMascot, LaunchRingStage } from './launch-rings.tsx'
import { useReducedMotion } from '#ui/components/primitives/use-reduced-motion.ts'
import { launchStepRow, listLaunchSteps, type LaunchStage } from './launch-steps.tsx'

/** `raised`: on a card or beside something else. `canvas`: it has a page for itself. */
export type LaunchSurface = 'canvas' | 'raised'

export interface LaunchFailure {
  /** Empty when the person cancelled. */
  message: string
  /**
   * Outside the untrusted case this picks the manner of the notice: neutral for a cancelled
   * launch, danger for any other failure.
   */
  cancelled: boolean
}

export interface LaunchStagePanelProps extends LaunchStageFacts {
  stage: LaunchStage
  agentName?: string | undefined
  /** `terminal`: the agent's own program is opened in one. */
  sessionKind?: string | undefined
  refreshingBase?: boolean
  awaitsSignIn?: boolean
  /**
   * Gets the pressed button, so that what opens next knows the element it was opened from.
   */
  onSignIn?: ((opener: Element) => void) | undefined
  surface?: LaunchSurface
  className?: string | undefined

  /**
   * Turns the panel from progress to notice. The trust props below have no effect without it.
   */
  failure?: LaunchFailure | undefined
  /**
   * Puts the cancel button in its loading state and changes its label. It shows only together with
   * `onCancel`, since there is no button otherwise.
   */
  cancelRequested?: boolean
  /** Absent once the launch can't be taken back any more. */
  onCancel?: (() => void) | undefined
  onRetry?: (() => void) | undefined
  onDismiss?: (() => void) | undefined

  /** The launch was refused until the person trusts its places. */
  untrusted?: boolean
  onTrust?: () => void
  trustState?: TrustState
  untrustedLocations?: readonly UntrustedLocation[]
  /** The names of the refused places, joined. */
  untrustedNames?: string | undefined
}

/** Shows how a task starts, in the place where it will be. */
export function LaunchStagePanel(props: LaunchStagePanelProps) {
  const { taskName, surface = 'canvas', className, failure } = props
  const t = useTranslation()
  const isStill = useReducedMotion()
  // A failed launch stands still even where motion is allowed, so this is joined with the person's
  // setting wherever `still` is passed.
  const failed = failure !== undefined
  const body = (
    <div className={styles.body}>
      {taskName && <h1 className={styles.title}>{taskName}</h1>}
      {failure ? <FailureNotice {...props} failure={failure} /> : <Progress {...props} />}
    </div>
  )
  return (
    <section
      aria-label={t('taskLaunch.label')}
      data-surface={surface}
      className={mergeClassNames(styles.panel, className)}
    >
      {surface === 'canvas' ? (
        <LaunchRingStage failed={failed} still={isStill || failed}>
          {body}
        </LaunchRingStage>
      ) : (
        <>
          <LaunchOrbitMascot mood={failed ? 'attention' : 'thinking'} still={isStill || failed} />
          {body}
        </>
      )}
    </section>
  )
}

/**
 * Takes out the props that belong to buttons and hands the rest on as the facts from which the
 * steps are worked out.
 */
function Progress({ cancelRequested = false, onCancel, onSignIn, ...facts }: LaunchStagePanelProps) {
  const t = useTranslation()
  return (
    <>
      <ol aria-live="polite" className={styles.steps}>
        {listLaunchSteps(t, facts).map(launchStepRow)}
      </ol>
      {onSignIn && (
        <Button variant="primary" size="sm" onClick={({ currentTarget }) => onSignIn(currentTarget)}>
          {t('agent.error.authenticate')}
        </Button>
      )}
      {onCancel && (
        <Button variant="ghost" size="sm" loading={cancelRequested} onClick={onCancel}>
          {t(cancelRequested ? 'taskLaunch.cancelling' : 'taskLaunch.cancel')}
        </Button>
      )}
    </>
  )
}

/**
 * The cases are tried in a fixed order: untrusted first, then cancelled, then any other failure.
 */
function FailureNotice({
  failure: { message, cancelled },
  onRetry,
  onDismiss,
  untrusted = false,
  onTrust,
  trustState = 'idle',
  untrustedLocations = [],
  untrustedNames: names,
}: LaunchStagePanelProps & { failure: LaunchFailure }) {
  const t = useTranslation()
  // Undefined without `onDismiss`, which React draws as nothing, so both notices can place it
  // without a check of their own.
  const dismiss = onDismiss && (
    <Button variant="ghost" size="sm" onClick={onDismiss}>
      {t('taskLaunch.edit')}
    </Button>
  )
  // Keeps the main action first and the way out after it in both notices. `main` may be undefined,
  // as when a failure comes without `onRetry`.
  const withDismissal = (main: ReactNode) => (
    <>
      {main}
      {dismiss}
    </>
  )
  // Returns early, so `message`, `cancelled` and `onRetry` play no part for an untrusted launch;
  // trusting is its way on. One fork among the places is enough for `ForkQuestion`, which then
  // gets the whole list and not just the forks. An empty list shows the plain body. After a failed
  // attempt a line is added and the button is no longer loading, so it can be pressed again.
  if (untrusted) {
    return (
      <div role="alert" className={styles.notice}>
        <NoticeCard
          tone="warning"
          icon={ShieldQuestion}
          title={names ? t('taskLaunch.untrusted.title', { names }) : t('taskLaunch.untrusted.titleUnnamed')}
          actions={withDismissal(
            <Button variant="primary" size="sm" loading={trustState === 'trusting'} onClick={onTrust}>
              {t('repo.trust.actionRetry')}
            </Button>,
          )}
        >
          {untrustedLocations.some(({ kind }) => kind === 'fork') ? (
            <ForkQuestion locations={untrustedLocations} />
          ) : (
            <p>{t('taskLaunch.untrusted.body')}</p>
          )}
          {trustState === 'failed' && <p>{t('repo.trust.failed')}</p>}
        </NoticeCard>
      </div>
    )
  }
  const retry = onRetry && (
    <Button variant="primary" size="sm" onClick={onRetry}>
      {t('taskComposer.retry')}
    </Button>
  )
  // The `status` role is announced politely, which fits an end the person asked for, while `alert`
  // interrupts. An empty `message` adds no paragraph and leaves the title to speak alone.
  return (
    <div role={cancelled ? 'status' : 'alert'} className={styles.notice}>
      <NoticeCard
        tone={cancelled ? 'neutral' : 'danger'}
        icon={CircleAlert}
        title={t(cancelled ? 'taskLaunch.cancelled' : 'taskLaunch.failed')}
        actions={withDismissal(retry)}
      >
        {message && <p>{message}</p>}
      </NoticeCard>
    </div>
  )
}
