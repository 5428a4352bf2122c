/*
 * Renders the foot of an external conversation: a row with the time of the last activity and the
 * buttons given as actions, then any children below it. The age in that row is worked out against
 * the current time from useNow, and its tooltip gives the full date in the person's locale.
 */
import type { ReactNode } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './external-foot.module.css'

interface ExternalFootProps {
  /** In milliseconds; 0 when unknown. */
  lastActiveAt: number
  /** Shown instead of an unknown time. */
  lastActiveText?: string
  /** The buttons that continue the conversation. */
  actions: ReactNode
  children?: ReactNode
}

/** Replaces the composer below a conversation that was begun outside of Orvane. */
export const ExternalFoot = ({ lastActiveAt, lastActiveText, actions, children }: ExternalFootProps) => (
  <ComposerArea>
    <div className={styles.actions}>
      <LastActive at={lastActiveAt} text={lastActiveText} />
      {actions}
    </div>
    {children}
  </ComposerArea>
)

function LastActive({ at, text }: { at: number; text: string | undefined }) {
  const t = useTranslation()
  const now = useNow()
  // Zero returns early, since as a date it would read as 1970. With no text either, the span stays
  // empty.
  if (at === 0) return <span className={styles.from}>{text && t('chat.resume.external.from', { when: text })}</span>
  // Throws a RangeError for NaN, so an unknown time has to come in as 0.
  const dateTime = new Date(at).toISOString()
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <time dateTime={dateTime} className={styles.from}>
          {t('chat.resume.external.from', { when: messageAgeText(t, dateTime, now) ?? '' })}
        </time>
      </TooltipTrigger>
      <TooltipContent>
        {new Date(at).toLocaleString(t.locale, { dateStyle: 'full', timeStyle: 'short' })}
      </TooltipContent>
    </Tooltip>
  )
}
