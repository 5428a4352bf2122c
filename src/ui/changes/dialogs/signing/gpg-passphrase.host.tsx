import { Suspense, useEffect, useRef, useState } from 'react'
import type { PassphraseRequestedEvent } from '#common/git/signing.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { withoutPrompt, withPrompt } from '#ui/shell/hosts/prompt-queue.ts'
import { createTabIds } from './tab-ids.ts'

const GpgPassphraseModal = trackLazyResidency(() => import('./gpg-passphrase-modal.tsx'), 'GpgPassphraseModal')

/** Git waits on when the page that asked it to sign is loaded anew. */
const tabIds = createTabIds()

type Prompt = PassphraseRequestedEvent & { id: string }

/** Asks for the passphrase of a signing key, in the tab whose request is to be signed and in no other. */
function GpgPassphraseHost() {
  const t = useTranslation()
  const client = useBackendClient()
  const [queue, setQueue] = useState<readonly Prompt[]>([])
  /** The request is repeated until the answer has arrived. */
  const answered = useRef(new Set<string>())

  useEffect(() => {
    const known = client.getCallerId().then(tabIds.add)
    const whenMeant = (originatorId: string, act: () => void) => {
      const actWhenKnown = async () => {
        await known
        if (tabIds.has(originatorId)) act()
      }
      logFailure('GpgPassphraseHost.getCallerId', actWhenKnown())
    }
    const { events } = client
    const stops = [
      events.onGpgPassphraseRequested((request) =>
        whenMeant(request.originatorId, () => {
          const id = request.sessionId
          if (!answered.current.has(id)) setQueue(withPrompt({ ...request, id }))
        }),
      ),
      events.onGpgPassphraseCancelled(({ sessionId, originatorId }) =>
        whenMeant(originatorId, () => setQueue(withoutPrompt(sessionId))),
      ),
    ]
    return () => stops.forEach((stop) => stop())
  }, [client])

  const [prompt] = queue
  if (!prompt) return null
  // Not a mutation: those stay in a cache, with what they were given.
  const answer = async (passphrase: string | null) => {
    answered.current.add(prompt.id)
    setQueue(withoutPrompt(prompt.id))
    try {
      await client.git.provideGpgPassphrase(prompt.sessionId, passphrase)
    } catch {
      // The failure itself isn't shown or logged: it may hold what was sent.
      toast.error({ title: t('gpgPassphrase.sendFailed') })
      // As long as git waits, the next request opens the prompt again.
      answered.current.delete(prompt.id)
    }
  }
  return (
    <Suspense>
      {/* What was typed for one prompt must not stand in the next. */}
      <GpgPassphraseModal key={prompt.id} request={prompt} onAnswer={(passphrase) => void answer(passphrase)} />
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: GpgPassphraseHost } satisfies HostSlot
