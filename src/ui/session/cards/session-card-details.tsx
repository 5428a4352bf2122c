/*
 * Draws what stands below a session card's title: facts, background tasks, the session it
 * continues, and its usage. Facts and background come from the caller's data, while the limit and
 * the context's fill are derived from the session record. Each part disappears when it has nothing
 * to show, and the whole block does so when there is no part to draw and no session.
 */
import type { ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRecord } from '#ui/session/transcript/requests/session-record.ts'
import { timeText } from '#ui/work/time/time-text.ts'
import { shortSessionId } from '#ui/session/view/status/session-facts.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './cards.module.css'
import { contextPercent, useRateLimitedUntil } from './session-usage.ts'

export interface SessionCardFact {
  /**
   * Serves as the React key, so it has to be unique among the facts of one card.
   */
  id: string
  icon?: ReactNode
  text: ReactNode
}

/** Facts about a session that its record lacks. */
export interface SessionCardData {
  facts: readonly SessionCardFact[]
  /**
   * The number in more counts tasks beyond those in shown; it can be above zero while shown is
   * empty, and the block is still drawn.
   */
  background: { shown: readonly string[]; more: number }
  /** The id of the session that this one continues. */
  sourceSessionId?: string
}

interface SessionCardDetailsProps {
  data: SessionCardData
  session?: SessionRecord
  showFacts?: boolean
  showContext?: boolean
}

/** The lines below the title of a session's card. */
export function SessionCardDetails({ data, session, showFacts = false, showContext = false }: SessionCardDetailsProps) {
  const t = useTranslation()
  const { background, sourceSessionId } = data
  const facts = showFacts ? data.facts : []
  const hasBackground = background.shown.length > 0 || background.more > 0
  if (facts.length === 0 && !hasBackground && !sourceSessionId && !session) return null
  return (
    <div className={styles.details}>
      {facts.map(({ id, icon, text }) => (
        <span key={id} className={styles.fact}>
          {icon}
          <span className={styles.cut}>{text}</span>
        </span>
      ))}
      {hasBackground && (
        <div className={styles.background}>
          <span>{t('session.card.background')}</span>
          <ul>
            {background.shown.map((description, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- two tasks may be described alike
              <li key={`${index}:${description}`} className={styles.cut}>
                {description}
              </li>
            ))}
          </ul>
          {background.more > 0 && <span>{t('session.card.backgroundMore', { count: background.more })}</span>}
        </div>
      )}
      {sourceSessionId && <ContinuedFromLine sourceSessionId={sourceSessionId} />}
      {session && <SessionCardUsage session={session} showContext={showContext} />}
    </div>
  )
}

export function ContinuedFromLine({ sourceSessionId }: { sourceSessionId: string }) {
  const t = useTranslation()
  // An empty label falls back to the short id too, which ?? would not do.
  const name = useSessionRecord(sourceSessionId)?.label || shortSessionId(sourceSessionId)
  return <span className={styles.cut}>{t('session.card.continuedFrom', { name })}</span>
}

const [fullPercent, nearlyFullPercent] = [90, 75]

export function SessionCardUsage({ session, showContext }: { session: SessionRecord; showContext: boolean }) {
  const t = useTranslation()
  const limit = useRateLimitedUntil(session)
  // The current time matters only for the text of the limit, so the flag is false while there is
  // no limit.
  const now = useNow(limit !== undefined)
  const percent = showContext ? contextPercent(session) : undefined
  // A context of 0 per cent is still shown, hence the comparison with undefined.
  if (!limit && percent === undefined) return null
  const isFull = percent !== undefined && percent >= fullPercent
  // Also true for a full context, so isFull has to be asked first below: 95 gets the danger class,
  // 80 the warning class, and 60 none.
  const isNearlyFull = percent !== undefined && percent >= nearlyFullPercent
  return (
    <span className={styles.usage}>
      {limit && (
        <span className={styles.warning}>
          {t('session.card.rateLimited', { time: timeText(limit.resetAt, now, t.locale) })}
        </span>
      )}
      {percent !== undefined && (
        <span className={mergeClassNames(isFull ? styles.danger : isNearlyFull && styles.warning)}>
          {t('session.card.context', { percent })}
        </span>
      )}
    </span>
  )
}
