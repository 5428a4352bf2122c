import { useEffect, useEffectEvent, useId, useRef } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionAgentControls } from '#ui/session/composer/agent/use-session-agent-controls.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { findCutOffField } from '#ui/components/primitives/layers/writing-place.ts'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useMissingSessionPlace } from '#ui/session/data/missing-place.ts'
import { ArchivedSessionCard } from '#ui/session/resume/resume-card.tsx'
import { useResumeState } from '#ui/session/resume/resume-states.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { sessionCardBadge, sessionCardSentence, type SessionCardFacts } from '../cards/card-facts.ts'
import { sessionCardFacts, takesPrompts } from '../cards/facts-of-session.ts'
import { modelUnavailableDetailOf, modelUnavailableText } from '../cards/model-unavailable.ts'
import { DormantPrimaryRow, DormantSecondaryActions, DormantSessionCard } from '../dormant/dormant-card.tsx'
import { useDormantBar } from '../dormant/use-dormant-bar.tsx'
import styles from './resting-session.module.css'

interface RestingSessionProps {
  session: SessionRecord
  /** The person works in this pane. */
  active: boolean
  /** The controls for the resumed agent. */
  controls: Pick<SessionAgentControls, 'agentControls' | 'strategySwitch'>
  onAuthRecoveryRequired?: ((session: SessionRecord) => void) | undefined
}

/**
 * Shown above the composer, or instead of it, while no agent runs: it says why, and offers to resume. When the next
 * prompt starts the agent, it is only a line.
 */
export const RestingSession = (props: RestingSessionProps) =>
  props.session.archived ? <ArchivedSessionCard {...props} /> : <DormantSession {...props} />

function DormantSession({ session, active, controls, onAuthRecoveryRequired }: RestingSessionProps) {
  const t = useTranslation()
  const sentenceId = useId()
  const taskArchived = useTask(session.taskId).data?.status === 'archived'
  const place = useMissingSessionPlace(session, { enabled: session.taskId !== undefined })
  const facts = sessionCardFacts(session, {
    canSignIn: onAuthRecoveryRequired !== undefined,
    taskArchived,
    missingPlace: place.kind && { kind: place.kind, autoRestore: place.autoRestore },
  })
  const { dialog, ...bar } = useDormantBar(
    session,
    facts,
    place,
    onAuthRecoveryRequired && (() => onAuthRecoveryRequired(session)),
    controls.strategySwitch,
  )
  // The way to run is chosen only for an agent that comes back.
  const comesBack = bar.primary?.id === 'resume' || bar.primary?.id === 'restart'
  const pending = [bar.primary, ...bar.secondary].find((action) => action?.pending)
  const sentence = sentenceOf(t, session, facts)
  const badge = sessionCardBadge(facts, facts.state, false, facts.restoresArchivedHome || facts.resumesReclaimedHome)
  const wakes = takesPrompts(session) && place.kind === undefined
  const isComingBack = useResumeState(session.id) !== undefined
  const pendingLabel = pending?.pendingLabel ?? (isComingBack ? t('session.resume.pending') : null)
  const shared = { session, sentence, sentenceId, pendingLabel }
  const tone = facts.state === 'process-ended' ? 'danger' : 'neutral'
  // One line is enough where the composer below wakes the session.
  if (wakes) {
    const actions = bar.primary
      ? {
          ...bar,
          primary: null,
          secondary: [{ ...bar.primary, variant: 'quiet' as const }, ...bar.secondary],
        }
      : bar
    return (
      <>
        <DormantSessionCard
          {...shared}
          tone={tone}
          helpInBox
          status={sentence}
          actions={<DormantSecondaryActions bar={actions} describedBy={sentenceId} />}
        />
        {dialog}
      </>
    )
  }
  return (
    <>
      <DormantSessionCard
        {...shared}
        tone={tone}
        details={<FailureDetails session={session} />}
        place={
          <div className={styles.place}>
            {badge && <Badge variant={badge.tone}>{t(badge.badgeKey)}</Badge>}
            <PathLabel path={session.worktreePath} />
          </div>
        }
        actions={
          <PrimaryRow
            session={session}
            active={active}
            bar={comesBack ? bar : { ...bar, strategySwitch: null }}
            describedBy={sentenceId}
            agentControls={comesBack && controls.agentControls}
          />
        }
      />
      {dialog}
    </>
  )
}

function sentenceOf(t: Translator, session: SessionRecord, facts: SessionCardFacts): string | null {
  const { adapterName: name } = session
  const sentence = sessionCardSentence(facts)
  if (!sentence) return null
  return sentence.kind === 'model-unavailable'
    ? modelUnavailableText(t, modelUnavailableDetailOf(session), name)
    : t(sentence.key, { name })
}

/** The row with the main action. It takes the focus when it replaces the composer in which the person was working. */
function PrimaryRow({ active, ...props }: Parameters<typeof DormantPrimaryRow>[0] & { active: boolean }) {
  const button = useRef<HTMLButtonElement>(null)
  const takeLostFocus = useEffectEvent(() => {
    if (active && isFocusLost() && findCutOffField() === null) button.current?.focus({ preventScroll: true })
  })
  useEffect(() => takeLostFocus(), [])
  return <DormantPrimaryRow {...props} primaryRef={button} />
}

/** Errors whose message contains the output of the agent's program. */
const withProgramOutput = new Set(['spawn_failed', 'incompatible_runtime'])

function FailureDetails({ session: { adapterId, adapterName, lastError } }: { session: SessionRecord }) {
  const t = useTranslation()
  if (!lastError || !withProgramOutput.has(lastError.code)) return null
  const [reason, ...said] = lastError.message.split('\n\n')
  const output = said.join('\n\n').trim()
  // An agent that is gone keeps its id for a name.
  const advice =
    adapterName === adapterId
      ? t('session.card.hint.agentRemoved', { action: t('taskDetail.action.newSessionFrom') })
      : t('session.card.hint.checkCommand')
  // Advice about the command helps only with an agent that the person has added (`custom:`).
  const hint = adapterId.startsWith('custom:') ? advice : reason
  return (
    <>
      <p className={styles.hint}>
        {hint} {output && t('session.card.hint.output')}
      </p>
      {output && <pre className={styles.output}>{output}</pre>}
    </>
  )
}
