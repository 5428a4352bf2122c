/*
 * Takes the links waiting in pendingLinks and follows them one by one, and shows the dialog for
 * the first of the linked sessions. Closing it removes that session, which brings up the next.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { pendingLinks } from '#ui/foundation/links/open-app-link.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '../frame/flows.ts'
import { linkedSessions } from './linked-session.ts'

/** Follows the links that were opened in this window. */
function DeepLinksHost() {
  const t = useTranslation()
  const router = useRouter()
  const waiting = usePageValue(pendingLinks)
  const [session] = usePageValue(linkedSessions)
  const SessionDialog = useFlows()['linked-session']

  // Reads the current router and translation without making the effect depend on them, so a change
  // of language doesn't start it again.
  const followWaiting = useEffectEvent(async () => {
    const links = pendingLinks.read()
    if (links.length === 0) return
    // Emptied before the first await, so that a link arriving meanwhile doesn't cause the earlier
    // ones to be followed twice.
    pendingLinks.set([])
    const { followLink } = await import('./follow-link.ts')
    for (const link of links) await followLink({ router, t }, link)
  })
  useEffect(() => {
    if (waiting.length > 0) logFailure('following a link', followWaiting())
  }, [waiting])

  if (!session || !SessionDialog) return null
  const close = () => linkedSessions.set(linkedSessions.read().filter((each) => each !== session))
  // The key gives each session a fresh dialog, so nothing is carried over from the one before.
  return <SessionDialog key={session.id} session={session} onClose={close} />
}

export default { windows: ['main'], gates: 'inside', Component: DeepLinksHost } satisfies HostSlot
