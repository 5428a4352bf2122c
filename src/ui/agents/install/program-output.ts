import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

const maxLength = 64 * 1024

/** What installers and updates have printed, by agent. It stays until somebody has read it. */
const outputs = createPageValue<Readonly<Record<string, string>>>({})

const write = (adapterId: string, text: string) => outputs.set({ ...outputs.read(), [adapterId]: text })

export function useFollowProgramOutput(): void {
  const { events } = useBackendClient()
  useEffect(() => {
    const subscriptions = [
      events.onAgentInstallStarted(({ adapterId }) => write(adapterId, '')),
      events.onAgentInstallOutput(({ adapterId, chunk }) =>
        write(adapterId, ((outputs.read()[adapterId] ?? '') + chunk).slice(-maxLength)),
      ),
    ]
    return () => subscriptions.forEach((unsubscribe) => unsubscribe())
  }, [events])
}

export const useProgramOutput = (adapterId: string): { text: string; dismiss: () => void } => ({
  text: usePageValue(outputs)[adapterId] ?? '',
  dismiss: () => write(adapterId, ''),
})
