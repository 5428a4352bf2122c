/*
 * Finds out from the host window whether a reconnect is pending, and covers the page with the
 * screen for it until it ends or the person leaves. The state starts as 'unknown' or 'none' from a
 * first peek, is settled by a second peek in the effect, and follows change events after that. The
 * outcome is also published through isReconnectPending.
 */
import { Suspense, useEffect, useState } from 'react'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import { getHostWindow } from '#ui/components/primitives/hotkeys/host-commands.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { isReconnectPending } from '#ui/shell/commands/app-command.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { WindowDragBackdrop } from './window-overlays.tsx'

type Pending = PendingReconnect | 'unknown' | 'none'

/** A bridge that answers at once spares the window from being drawn behind the backdrop first, and then again. */
function peekPending(): Pending {
  try {
    const answer: unknown = getHostWindow().peekPendingReconnect?.()
    return answer === undefined ? 'none' : 'unknown'
  } catch {
    return 'none'
  }
}

/** Covers a window that waits for its connection to another machine. */
export function PendingReconnectHost({ plateWhilePeeking }: { plateWhilePeeking: boolean }) {
  const { 'pending-reconnect': Screen } = useFlows()
  const [state, setState] = useState<Pending>(peekPending)
  useEffect(() => {
    const host = getHostWindow()
    let isMounted = true
    // A change counts only while a reconnect is shown. Both string states stay as they are, so
    // after 'none' a late event can't cover the window again.
    const stop = host.onPendingReconnectChanged?.((next) =>
      setState((shown) => (typeof shown === 'string' ? shown : (next ?? 'none'))),
    )
    // Promise.try accepts a plain value, a promise or a throw alike, and a failure counts as no
    // reconnect.
    void Promise.try(() => host.peekPendingReconnect?.())
      .catch(() => undefined)
      .then((pending) => isMounted && setState(pending ?? 'none'))
    return () => {
      isMounted = false
      stop?.()
    }
  }, [])

  const isPending = state !== 'none' && Screen !== undefined
  useEffect(() => {
    isReconnectPending.set(isPending)
    return () => isReconnectPending.set(false)
  }, [isPending])

  if (!isPending) return null
  if (state === 'unknown') return plateWhilePeeking && <WindowDragBackdrop />
  return (
    <Suspense fallback={<WindowDragBackdrop />}>
      <Screen pending={state} onLeave={() => setState('none')} />
    </Suspense>
  )
}

export default {
  windows: ['main'],
  gates: 'outside',
  Component: () => <PendingReconnectHost plateWhilePeeking />,
} satisfies HostSlot
