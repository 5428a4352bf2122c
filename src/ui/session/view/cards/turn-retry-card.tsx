/*
 * Shows a failed turn that waits for another attempt, is being sent again or has run out of tries,
 * and announces the same words to screen readers. One hook derives the state from the session, the
 * app setting and the clock; the card and the announcement both use that result, so what is seen
 * and heard agree. A map shared by all views of this module remembers what was announced for each
 * session.
 */
import { CloudAlert } from 'lucide-react'
import { useEffect, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { settings } from '#contract/settings/values.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  turnRetryBodyLines,
  turnRetryState,
  turnRetryTitle,
  type TurnRetryState,
} from '#ui/session/transcript/stream/turn-retry/card.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useKeepRetryingTurn, useRetryTurnNow, useStopTurnRetry } from '../actions/turns.ts'

/** The state of a failed turn that is or can be retried; null when there is none. */
export function useTurnRetryState(session: SessionRecord): { state: TurnRetryState | null; now: number } {
  // The setting counts as on until it has loaded; after that only an explicit `false` turns it
  // off.
  const retries = useAppSetting(settings['agents.overload-retry'].key)
  // A date that can't be parsed gives NaN and is filtered out, so the list holds one deadline or
  // none.
  const now = useNextDeadlineNow([Date.parse(session.turnRetry?.nextRetryAt ?? '')].filter((at) => !Number.isNaN(at)))
  return { state: turnRetryState(session, now, !retries.loaded || retries.value !== false), now }
}

export function TurnRetryCard({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const { id: sessionId, adapterName } = session
  const { state, now } = useTurnRetryState(session)
  const retry = useRetryTurnNow()
  const keep = useKeepRetryingTurn()
  const stop = useStopTurnRetry()
  // Stands before the early return because it must also run without a notice: that is when it
  // forgets the last announcement.
  useSessionStatusAnnouncement(session, state, { t, now })
  if (!state) return null

  // Picks only the wording of the last button, which calls the same mutation either way. While the
  // turn is being sent no buttons are drawn, so "stop" appears only in the `waiting` state.
  const isRetrying = state.kind === 'waiting' || state.kind === 'sending'
  return (
    <NoticeCard
      tone="warning"
      icon={CloudAlert}
      title={turnRetryTitle(t, state, now)}
      actions={
        state.kind !== 'sending' && (
          <>
            <TurnRetryButton
              waiting={state.kind === 'waiting'}
              pending={retry.isPending}
              onRetry={() => retry.mutate({ sessionId })}
            />
            {state.kind === 'exhausted' && (
              <Button variant="quiet" size="xs" loading={keep.isPending} onClick={() => keep.mutate({ sessionId })}>
                {t('session.turnRetry.keep')}
              </Button>
            )}
            <Button variant="quiet" size="xs" loading={stop.isPending} onClick={() => stop.mutate({ sessionId })}>
              {t(isRetrying ? 'session.turnRetry.stop' : 'common.dismiss')}
            </Button>
          </>
        )
      }
    >
      {turnRetryBodyLines(t, state, adapterName, now).map((line) => (
        <p key={line}>{line}</p>
      ))}
    </NoticeCard>
  )
}

interface TurnRetryButtonProps {
  /** Another attempt is planned. */
  waiting: boolean
  /**
   * Disables the button while the request runs, so a second click can't send another.
   */
  pending: boolean
  onRetry: () => void
}

export function TurnRetryButton({ waiting, pending, onRetry }: TurnRetryButtonProps): ReactNode {
  const t = useTranslation()
  const button = (
    <Button variant="quiet" size="xs" disabled={pending} onClick={onRetry}>
      {t(waiting ? 'session.turnRetry.retryNow' : 'session.turnRetry.retry')}
    </Button>
  )
  // With an attempt already planned the button stands alone; the tooltip is added only where the
  // person would start a retry themselves.
  if (waiting) return button
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>{t('session.turnRetry.retryTip')}</TooltipContent>
    </Tooltip>
  )
}

/** The last announcement for each session, so that a second view doesn't repeat it. */
const announcedStatusBySession = new Map<string, string>()

/** Tells screen reader users once that a failed turn waits, continues or was given up. */
export function useSessionStatusAnnouncement(
  { adapterName, id, lastError, state }: SessionRecord,
  notice: TurnRetryState | null,
  { t, now }: { t: Translator; now: number },
): void {
  // The identity leaves out the text, which can change as `now` moves on. The effect then runs
  // again, but finds the same identity and stays silent.
  const identity = notice && identityOf(notice)
  const text = notice && [turnRetryTitle(t, notice, now), ...turnRetryBodyLines(t, notice, adapterName, now)].join('. ')
  const isActive = state === 'running' || state === 'spawning'
  // A turn that runs again isn't over, nor is one in the `errored` state or with a
  // `program_error`. In these cases the map keeps its entry.
  const isOver = !isActive && state !== 'errored' && lastError?.code !== 'program_error'
  useEffect(() => {
    // A notice can vanish while its turn is tried again. The entry is dropped only once the
    // session is over its failure; dropping it sooner would repeat an unchanged notice when it
    // comes back.
    if (!identity || !text) {
      if (isOver) announcedStatusBySession.delete(id)
      return
    }
    // The identity is stored before the text is announced, so the effect of a second view of this
    // session stops here.
    if (announcedStatusBySession.get(id) === identity) return
    announcedStatusBySession.set(id, identity)
    announceText(text)
  }, [id, identity, text, isOver])
}

/**
 * Kind `waiting`, family `f` and attempt 2 give `waiting:f:2`, so the next attempt, `waiting:f:3`,
 * is announced again. `tries` is used where there is no `attempt`, and a notice with neither ends
 * in a colon.
 */
const identityOf = (notice: TurnRetryState): string =>
  [notice.kind, notice.family, 'attempt' in notice ? notice.attempt : 'tries' in notice ? notice.tries : ''].join(':')
