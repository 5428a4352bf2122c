import { CircleAlert, CircleStop, Moon } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button, type ButtonVariant } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import { AccountMenu } from '../accounts/account-menu.tsx'
import { isAsleep, lastActivityAt } from '../status/session-facts.ts'
import styles from './dormant-card.module.css'
import { resumeActionLabel, type DormantAction, type DormantBar } from './dormant-bar.ts'

export interface DormantSessionCardProps {
  session: SessionRecord
  /** Why the session has stopped. */
  sentence: string | null
  /** The session's state in a few words. */
  status?: string | null
  /** The composer below says what to do, so the card only shows the state. */
  helpInBox?: boolean
  /** The label of the running action. */
  pendingLabel: string | null
  /** The id of the element that describes the buttons. */
  sentenceId: string
  tone?: 'neutral' | 'warning' | 'danger'
  icon?: IconComponent
  details?: ReactNode
  actions?: ReactNode
  /** The folder in which the session works. */
  place?: ReactNode
}

/** Says why and when a session's agent has stopped. Its `actions` start it again. */
export function DormantSessionCard({
  session,
  sentence,
  status = null,
  helpInBox = false,
  pendingLabel,
  sentenceId,
  tone = 'neutral',
  icon: given = CircleAlert,
  details,
  actions,
  place,
}: DormantSessionCardProps) {
  const resting = isAsleep(session) ? Moon : CircleStop
  const Icon = sentence === null ? resting : given
  const announced = pendingLabel ?? (helpInBox ? status : sentence)
  // Without a sentence to read out, the session's status describes the buttons.
  const isStatus = helpInBox || !announced
  return (
    <SessionFooterCard
      tone={pendingLabel === null ? tone : 'neutral'}
      status={
        <>
          {pendingLabel === null ? <Icon aria-hidden className={iconClass(undefined, styles.icon)} /> : <Spinner />}
          <span id={isStatus ? sentenceId : undefined} className={styles.words}>
            {announced && (
              <span role="status" id={isStatus ? undefined : sentenceId} className={styles.sentence}>
                {announced}
              </span>
            )}{' '}
            <ResumeStatusText session={session} />
          </span>
          {helpInBox && actions}
        </>
      }
      body={details}
      footerRow={
        !helpInBox && (
          <div className={styles.footer}>
            {place}
            {actions}
          </div>
        )
      }
    />
  )
}

/** Says when the session became dormant. */
export function ResumeStatusText({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const now = useNow()
  const { sleptAt, stoppedAt } = session
  const since = Date.parse((isAsleep(session) ? sleptAt : stoppedAt) ?? '') || lastActivityAt(session)
  const { unit, count } = relativeAge(since, now)
  const text = () => {
    if (!isAsleep(session))
      return t('chat.resume.stopped', { when: unit === 'now' ? t('time.justNow') : t(`time.${unit}Ago`, { count }) })
    return unit === 'now'
      ? t('chat.resume.asleep')
      : t('chat.resume.asleepIdle', { duration: t(`time.${unit}Long`, { count }) })
  }
  return <span className={styles.when}>{text()}</span>
}

interface SessionFooterCardProps {
  tone?: 'neutral' | 'warning' | 'danger'
  /** A strip at the top of the card. */
  status?: ReactNode
  body?: ReactNode
  /** The left and right end of the last row. */
  start?: ReactNode
  end?: ReactNode
  footer?: boolean
  /** Replaces `start` and `end`. */
  footerRow?: ReactNode
}

/** A card that takes the composer's place, and looks like it. */
export const SessionFooterCard = ({
  tone = 'neutral',
  status,
  body,
  start,
  end,
  footer = true,
  footerRow,
}: SessionFooterCardProps) => (
  <section data-slot="session-footer-card" className={mergeClassNames(styles.card, styles[tone])}>
    {status && <div className={styles.status}>{status}</div>}
    {body && <div className={styles.body}>{body}</div>}
    {footerRow ??
      (footer && (start || end) && (
        <div className={styles.footer}>
          {start}
          <div className={styles.end}>{end}</div>
        </div>
      ))}
  </section>
)

interface CardActionButtonProps extends Pick<
  DormantAction,
  'icon' | 'label' | 'pendingLabel' | 'pending' | 'disabled'
> {
  onClick: () => void
  variant: ButtonVariant
  describedBy: string
  buttonRef?: Ref<HTMLButtonElement> | undefined
}

export const CardActionButton = ({
  icon: Icon,
  label,
  pendingLabel,
  pending,
  disabled,
  onClick,
  variant,
  describedBy,
  buttonRef,
}: CardActionButtonProps) => (
  <Button
    ref={buttonRef}
    size="sm"
    variant={variant}
    // A button that is `disabled` would lose the focus while its action runs.
    aria-disabled={pending || disabled}
    aria-describedby={describedBy}
    onClick={onClick}
  >
    {pending ? <Spinner /> : <Icon aria-hidden />}
    {(pending && pendingLabel) || label}
  </Button>
)

interface BarProps {
  bar: DormantBar
  describedBy: string
}

export function DormantSecondaryActions({ bar: { diagnostics, secondary }, describedBy }: BarProps) {
  const t = useTranslation()
  return (
    <>
      {secondary.map(({ run, ...action }) => (
        <CardActionButton key={action.id} {...action} onClick={run} describedBy={describedBy} />
      ))}
      {diagnostics && (
        <CopyButton
          text={diagnostics}
          label={t('orbiter.diagnostics.copy')}
          copiedLabel={t('toast.copied')}
          announcement={t('orbiter.diagnostics.copied')}
          describedBy={describedBy}
        />
      )}
    </>
  )
}

interface DormantPrimaryRowProps extends BarProps {
  session: SessionRecord
  /** The agent's options for the resumed session. */
  agentControls?: ReactNode
  primaryRef?: Ref<HTMLButtonElement>
}

/** The last row of the card: the options for the resumed session, and the main action at the end. */
export function DormantPrimaryRow({ session, bar, describedBy, agentControls, primaryRef }: DormantPrimaryRowProps) {
  const { primary, strategySwitch } = bar
  return (
    <TooltipProvider skipDelayDuration={0} exclusiveCards>
      <div className={styles.primaryRow}>
        {strategySwitch}
        <div className={styles.end}>
          <DormantSecondaryActions bar={bar} describedBy={describedBy} />
          {agentControls}
          {primary && <PrimaryAction {...{ session, primary, describedBy, primaryRef }} />}
        </div>
      </div>
    </TooltipProvider>
  )
}

interface PrimaryActionProps extends Pick<DormantPrimaryRowProps, 'describedBy' | 'primaryRef' | 'session'> {
  primary: DormantAction
}

/** The main action, which names its account, with the menu of other accounts. */
function PrimaryAction({ session, primary, describedBy, primaryRef }: PrimaryActionProps) {
  const t = useTranslation()
  const { accountMenu, pending, run, variant, ...action } = primary
  return (
    <>
      <CardActionButton
        {...action}
        pending={pending}
        variant={variant}
        label={resumeActionLabel(t, primary)}
        onClick={run}
        describedBy={describedBy}
        buttonRef={primaryRef}
      />
      {accountMenu && accountMenu.state.rows.length > 0 && (
        <AccountMenu
          session={session}
          rows={accountMenu.state.rows}
          variant={variant}
          disabled={pending}
          onPick={accountMenu.pick}
          onPickCurrent={accountMenu.pickCurrent}
        />
      )}
    </>
  )
}
