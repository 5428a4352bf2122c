import { useEffect, useEffectEvent, useRef } from 'react'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { useBackendClient, type BackendClient, type Unsubscribe } from '#ui/foundation/client/backend-client.ts'

/** A terminal that has just started may not be listed yet. */
const missingGraceMs = 3000
const pollMs = 2000

/** Calls back once when a terminal's program has ended, with null for a terminal that is gone. */
export function watchSignInTerminalExit(
  { events, terminal }: Pick<BackendClient, 'events' | 'terminal'>,
  terminalId: string,
  onExit: (exited: Pick<TerminalRecord, 'exitCode' | 'exitSignal'> | null) => void,
): Unsubscribe {
  let isOver = false
  let missing: ReturnType<typeof setTimeout> | undefined
  const report: typeof onExit = (exited) => {
    if (isOver) return
    stop()
    onExit(exited)
  }
  /** Reads the list, for an end whose event was missed. */
  async function look(): Promise<void> {
    const listed = await terminal.list().catch(() => null)
    if (isOver || !listed) return
    const found = listed.find(({ id }) => id === terminalId)
    if (found?.exited) return report(found)
    if (!found) missing ??= setTimeout(() => report(null), missingGraceMs)
  }
  const subscriptions = [
    events.onTerminalStateChanged((changed) => {
      if (changed.id === terminalId && changed.exited) report(changed)
    }),
    events.onReconnect?.(() => void look()),
    events.onDeliveryGap?.(({ all }) => void (all && look())),
  ]
  function stop() {
    isOver = true
    clearTimeout(missing)
    for (const unsubscribe of subscriptions) unsubscribe?.()
  }
  return stop
}

interface AuthPollOptions {
  adapterId: string
  accountId: string | null
  /** Null while no sign-in program runs; nothing is asked then. */
  terminalId: string | null
  onAuthenticated: () => void
}

/**
 * Asks whether an account is signed in while its sign-in program runs in a terminal. An account that was signed in before
 * counts only after it has been seen signed out; the answered function tells whether it has.
 */
export function useAdapterAuthPoll({ adapterId, accountId, terminalId, onAuthenticated }: AuthPollOptions) {
  const { agent } = useBackendClient()
  const wasSignedOut = useRef(false)
  const report = useEffectEvent(onAuthenticated)
  useEffect(() => {
    wasSignedOut.current = false
    if (terminalId === null) return
    let isCurrent = true
    const ask = async () => {
      // A check that fails says nothing of the sign-in.
      const isSignedIn = await agent.checkAdapterAuth(adapterId, accountId).catch(() => null)
      if (!isCurrent || isSignedIn === null) return
      if (!isSignedIn) wasSignedOut.current = true
      else if (wasSignedOut.current) report()
    }
    void ask()
    const timer = setInterval(() => void ask(), pollMs)
    return () => {
      isCurrent = false
      clearInterval(timer)
    }
  }, [agent, adapterId, accountId, terminalId])
  return () => wasSignedOut.current
}
