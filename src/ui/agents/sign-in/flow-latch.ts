import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'

export interface SignInFlowLatch {
  /** The flow that is under way. */
  flowId: string | null
  /** Nobody waits for a flow any more. */
  canceled: () => boolean
  /** Takes a flow that has just started. One that comes too late is cancelled, and the answer is false. */
  adopt: (flowId: string) => boolean
  succeed: () => void
  /** The flow has ended by itself. */
  fail: () => void
  /** From now on every flow is cancelled as it starts. The caller cancels the one that is answered. @uncalled */
  latchCancel: () => string | null
}

interface FlowLatchOptions {
  cancel: (flowId: string) => void
  onUnmount?: (flowId: string | null) => void
}

/** Sees to it that a sign-in flow ends with whoever started it, unless it has succeeded. */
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
