/*
 * Keeps one warning toast up while there are agents whose hooks have gone silent, and draws
 * nothing itself. The notice hook supplies the observation; the role and the agents' names are
 * loaded only when there is something to report. An effect then shows or dismisses the toast under
 * its fixed id. A successful repair or a dismissal by the person acknowledges the observation the
 * toast was shown for.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useConnectionRole } from '#ui/work/machines/reads.ts'
import { useHookHealthNotice } from '#ui/shell/hosts/use-hook-health-notice.ts'

const toastId = 'hook-health'

/** Reports agents whose hooks have stopped reporting, until the person has seen the notice or repaired the hooks. */
function HookHealth() {
  const t = useTranslation()
  const client = useBackendClient()
  const { observedAt, adapterIds, acknowledge } = useHookHealthNotice()
  const isDue = observedAt !== undefined && adapterIds.length > 0
  const role = useConnectionRole({ enabled: isDue })
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: isDue })

  async function repair(at: number): Promise<void> {
    try {
      // The repairs run side by side. If one call fails or one agent ends up without hooks, the
      // whole repair counts as failed and nothing is acknowledged.
      const answers = await Promise.all(adapterIds.map((id) => client.app.repairHooks(id)))
      if (!answers.every(({ hooksInstalled }) => hooksInstalled)) throw new Error(t('hookHealth.toast.failed'))
      acknowledge(at)
      toast.success({ title: t('hookHealth.toast.repaired') })
    } catch (err) {
      toast.error({ title: t('hookHealth.toast.failed'), cause: err })
    }
  }
  const show = useEffectEvent((at: number) => {
    // An agent missing from the list is named by its id.
    const names = adapterIds.map((id) => agents?.find((agent) => agent.id === id)?.name ?? id)
    toast.warning({
      id: toastId,
      title: t('hookHealth.session.title', { agent: new Intl.ListFormat(t.locale).format(names) }),
      message: t('hookHealth.toast.message'),
      duration: Infinity,
      ...(role === 'owner' && {
        actions: [{ label: t('hookHealth.toast.action'), effect: 'in-place', onClick: () => void repair(at) }],
      }),
      onUserDismiss: () => acknowledge(at),
    })
  })
  // Joined to one text, so that the notice changes when another agent has gone silent.
  const silent = isDue && agents && role ? adapterIds.join() : ''
  useEffect(() => {
    if (silent && observedAt !== undefined) show(observedAt)
    else toast.dismiss(toastId)
  }, [silent, observedAt])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: HookHealth } satisfies HostSlot
