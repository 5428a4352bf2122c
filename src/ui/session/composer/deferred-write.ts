import { useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

interface PendingWrite<Payload> {
  payload: Payload
  /** The composer is being opened for this text, so the text also waits while the view is inactive. */
  expanding: boolean
}

/** Writes something into a composer as soon as that is shown. A later request replaces an earlier one. */
export function useDeferredComposerWrite<Payload>(
  composerShown: boolean,
  active: boolean,
  write: (payload: Payload) => void,
  requestComposer: () => void,
): (payload: Payload, expanding: boolean) => void {
  const pending = useRef<PendingWrite<Payload> | null>(null)
  const latest = useLatest({ write, requestComposer })

  // Runs after every drawing, since the composer may have been shown all along.
  useLayoutEffect(() => {
    if (!composerShown || !pending.current) return
    const { payload } = pending.current
    pending.current = null
    latest.current.write(payload)
  })
  useEffect(() => {
    if (!active && !pending.current?.expanding) pending.current = null
  }, [active])
  useEffect(() => () => void (pending.current = null), [])

  return useCallback(
    (payload, expanding) => {
      pending.current = { payload, expanding }
      latest.current.requestComposer()
    },
    [latest],
  )
}
