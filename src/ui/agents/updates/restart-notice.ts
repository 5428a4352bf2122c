/*
 * After an agent's update, finds its sessions that began before and offers to restart those at
 * rest. The hook returns a function that reads agents and sessions, sorts the sessions by state
 * and shows a toast; the restart itself happens later, from the toast's button, and checks the
 * sessions anew.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { settings } from '#contract/settings/values.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

const resting: readonly SessionRecord['state'][] = ['initialized', 'idle', 'unread']
/**
 * Every state in which a session counts as having a live program; `resting` is the part of it that
 * may be restarted.
 */
const running: readonly SessionRecord['state'][] = [...resting, 'running', 'waiting']

/**
 * Answers what to call after an agent's update: it tells which sessions still run the old program, and offers to
 * restart them.
 */
export function useRestartNotice(): (adapterId: string) => Promise<void> {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // A setting that was never stored counts as wanted.
  const isWanted = useSettingWithLocal(settings['agents.updates-restart-notice'].key).value !== false

  return async (adapterId) => {
    if (!isWanted) return
    // Both reads start together. If either fails, the promise rejects before any notice is shown,
    // and the caller has to handle that.
    const [agents, sessions] = await Promise.all([
      queryClient.fetchQuery(agentsQuery(client)),
      queryClient.fetchQuery(agentSessionsQuery(client)),
    ])
    // A session that sleeps is left out, whatever its state says. The same test is used again at
    // the time of the restart.
    const isOld = ({ adapterId: id, state, sleptAt }: SessionRecord) =>
      id === adapterId && !sleptAt && running.includes(state)
    const old = sessions.filter(isOld)
    if (old.length === 0) return
    const atRest = old.filter(({ state }) => resting.includes(state))
    // The notice stays until somebody comes back to it. By then, some sessions may have ended or be at work again.
    const restart = async () => {
      // Read from the cache at the press, not from `sessions`, which is as old as the notice. A
      // session that has ended drops out here; one that went back to work stays in, and
      // `unlessAtWork` leaves it to the back end to refuse it.
      const remaining = new Set(cachedSessions(queryClient).flatMap((session) => (isOld(session) ? session.id : [])))
      const restarts = atRest
        .filter(({ id }) => remaining.has(id))
        .map(({ id }) => client.agent.restartSession(id, { unlessAtWork: true }))
      // `allSettled` lets each restart finish on its own, so one refusal doesn't hide how the
      // others went.
      const failures = (await Promise.allSettled(restarts)).flatMap((one) =>
        one.status === 'rejected' ? one.reason : [],
      )
      const isBusy = (error: unknown) => errorCodeOf(error) === 'session_busy'
      if (failures.some(isBusy)) toast.info({ title: t('agentUpdate.old.atWork') })
      // However many restarts fail, one error is shown. A busy session isn't an error and has its
      // own message above.
      const cause = failures.find((error) => !isBusy(error))
      if (cause) toast.error({ title: t('session.restartFailed'), cause })
    }
    // With three old sessions of which two rest, the title counts 3, the button offers 2, and the
    // message tells that some are at work. With none at rest there is no button.
    toast.info({
      id: `old-agent:${adapterId}`,
      title: t('agentUpdate.old.title', {
        count: old.length,
        name: agents.find(({ id }) => id === adapterId)?.name ?? adapterId,
      }),
      message: atRest.length < old.length ? t('agentUpdate.old.atWork') : undefined,
      duration: Infinity,
      ...(atRest.length > 0 && {
        actions: [{ label: t('agentUpdate.old.restart', { count: atRest.length }), onClick: restart }],
      }),
    })
  }
}
