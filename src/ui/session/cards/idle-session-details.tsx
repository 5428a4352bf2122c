/*
 * Works out the lines of an idle session's tooltip and draws them. IdleSessionDetails takes one
 * translator and one current time and passes both to the helpers, so the ages, the cache row and
 * the limit's tip agree on the moment. The helpers return undefined for whatever has nothing to
 * say, and IdleDetailsList leaves that row out. Without a last reply there is no tooltip at all,
 * whatever else is known.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { expiryToneClass } from '#ui/session/transcript/rows/context-usage/context-usage-card.tsx'
import { durationText } from '#ui/work/usage/prompt-cache.ts'
import { usageLimitWait } from '#ui/session/view/status/state-label.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './cards.module.css'
import { promptCacheDisplay } from './prompt-cache-display.ts'

export interface IdleTooltipFacts {
  lastReply: string
  lastPrompt?: string
}

/** Undefined for a session that has never answered, or is at work. */
export function idleTooltipFacts(t: Translator, session: SessionRecord, now: number): IdleTooltipFacts | undefined {
  const lastReply = messageAgeText(t, session.lastReceivedAt, now)
  const lastPrompt = messageAgeText(t, session.lastSentAt, now)
  // The key lastPrompt is left out rather than set to undefined, since spreading false adds
  // nothing.
  return lastReply === undefined ? undefined : { lastReply, ...(lastPrompt !== undefined && { lastPrompt }) }
}

interface CacheRow {
  value: string
  toneClass: string | undefined
}

export function idleCacheRow(t: Translator, { promptCache }: SessionRecord, now: number): CacheRow | undefined {
  const expiry = promptCacheDisplay(promptCache, now)?.expiry
  if (!expiry) return undefined
  const toneClass = expiryToneClass(expiry)
  // This kind carries no time, so it has to return before expiry.at is read below.
  if (expiry.kind === 'may-have-expired') return { value: t('session.idle.cacheMayHaveExpired'), toneClass }
  const time = durationText(t, expiry.at - now, 'long')
  // Both 'expires-in' and 'likely-expires-in' take the second text; only toneClass, which is
  // derived from the whole expiry, could tell them apart.
  const key = expiry.kind === 'expired' ? 'session.idle.cacheExpiredAgo' : 'session.idle.cacheExpiresIn'
  return { value: t(key, { time }), toneClass }
}

/** What the tooltip of an idle session says. */
export function IdleSessionDetails({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  // Hooks have to run in the same order on every render, so the time is read before the early
  // return.
  const now = useNow(session.lastReceivedAt !== undefined)
  const tooltip = idleTooltipFacts(t, session, now)
  if (!tooltip) return null
  return (
    <IdleDetailsList
      tooltip={tooltip}
      promptCache={idleCacheRow(t, session, now)}
      limitWait={usageLimitWait(t, session, now)?.tip}
    />
  )
}

interface IdleDetailsListProps {
  tooltip: IdleTooltipFacts
  promptCache: CacheRow | undefined
  limitWait: string | undefined
}

export function IdleDetailsList({ tooltip: { lastReply, lastPrompt }, promptCache, limitWait }: IdleDetailsListProps) {
  const t = useTranslation()
  return (
    <div className={styles.idle}>
      {limitWait && <p>{limitWait}</p>}
      <dl>
        <dt>{t('session.idle.labelLastReply')}</dt>
        <dd>{lastReply}</dd>
        {lastPrompt && (
          <>
            <dt>{t('session.idle.labelLastPrompt')}</dt>
            <dd>{lastPrompt}</dd>
          </>
        )}
        {promptCache && (
          <>
            <dt>{t('session.idle.labelCache')}</dt>
            <dd className={mergeClassNames(promptCache.toneClass)}>{promptCache.value}</dd>
          </>
        )}
      </dl>
    </div>
  )
}
