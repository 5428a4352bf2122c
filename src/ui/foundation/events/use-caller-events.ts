import { useEffect, useEffectEvent } from 'react'
import { recordOf } from '#common/json/read.ts'
import { useBackendClient, type BackendEvents, type Unsubscribe } from '../client/backend-client.ts'
import { logFailure } from '../diagnostics/page-log.ts'

/** Hears those events of a kind that are addressed to this page. Nothing is heard before its caller id is known. */
export function useCallerEvents<Payload>(
  subscribe: (events: BackendEvents, listener: (payload: Payload) => void) => Unsubscribe,
  handler: (payload: Payload) => void,
): void {
  const client = useBackendClient()
  const listen = useEffectEvent(subscribe)
  const handle = useEffectEvent(handler)
  useEffect(() => {
    let isMounted = true
    let stop: Unsubscribe | undefined
    const start = async () => {
      const callerId = await client.getCallerId()
      if (!isMounted) return
      stop = listen(client.events, (payload) => recordOf(payload)?.callerId === callerId && handle(payload))
    }
    logFailure('reading the caller id', start())
    return () => {
      isMounted = false
      stop?.()
    }
  }, [client])
}
