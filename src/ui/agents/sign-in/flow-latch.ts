import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'

export interface SignInFlowLatch {
  /** The id of the flow that is under way. */
  flowId: string | null
  /** Whether the person has left the sign-in. */
  canceled: () => boolean
  /**
   * Takes over a flow that has just started. When the person has left meanwhile, it cancels the flow and answers false.
   */
  adopt: (flowId: string) => boolean
  succeed: () => void
  /** The flow has ended by itself. */
  fail: () => void
  /**
   * Makes every flow that starts from now on be cancelled. Answers the running flow, which the caller cancels.
   * @uncalled
   */
  latchCancel: () => string | null
}

interface FlowLatchOptions {
  cancel: (flowId: string) => void
  onUnmount?: (flowId: string | null) => void
}

/** Cancels a sign-in flow when the component that started it unmounts, unless the flow has succeeded. */
export function useSignInFlowLatch(options: FlowLatchOptions): SignInFlowLatch {
  const [flowId, setFlowId] = useState<string | null>(null)
  const latest = useRef(options)
  useLayoutEffect(() => void (latest.current = options))
  const latch = useRef({ current: null as string | null, isLatched: false })

  useEffect(() => {
    const state = latch.current
    state.isLatched = false
    return () => {
      const { current } = state
      Object.assign(state, { current: null, isLatched: true })
      const { cancel, onUnmount } = latest.current
      if (current !== null) cancel(current)
      onUnmount?.(current)
    }
  }, [])

  const actions = useMemo(() => {
    const forget = () => {
      latch.current.current = null
      setFlowId(null)
    }
    return {
      canceled: () => latch.current.isLatched,
      adopt(started: string) {
        if (latch.current.isLatched) {
          latest.current.cancel(started)
          return false
        }
        latch.current.current = started
        setFlowId(started)
        return true
      },
      succeed: forget,
      fail: forget,
      latchCancel() {
        const { current } = latch.current
        latch.current.isLatched = true
        forget()
        return current
      },
    }
  }, [])
  return { flowId, ...actions }
}
