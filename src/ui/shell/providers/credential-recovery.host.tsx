/*
 * Ties the watch for recovered credentials to the life of a component that draws nothing. The
 * effect hands back the watch's own stop function, so a change of client, router or page directory
 * ends one watch before the next begins.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { watchCredentialRecovery } from './credential-recovery.ts'

function CredentialRecovery() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const hasPage = usePages().has('settings-integrations')
  useEffect(() => {
    const open = () => void openSettingsPlace(router, { href: '/settings/integrations' })
    // Null leaves the notice without a button where this window has no integrations page.
    return watchCredentialRecovery(client, queryClient, hasPage ? open : null)
  }, [client, queryClient, router, hasPage])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: CredentialRecovery } satisfies HostSlot
