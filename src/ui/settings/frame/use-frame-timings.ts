/*
 * Logs how quickly the settings frame mounts, scrolls and answers the wheel. An effect starts the
 * measuring when the container arrives, and its cleanup removes every listener, observer and
 * awaited frame. Wheel and scroll each have a delay watch, which times an event up to the next
 * animation frame and warns when it was slow.
 */
import { useEffect } from 'react'
import { isDebugging, pageLog } from '#ui/foundation/diagnostics/page-log.ts'

const scope = 'settings'
const slowMs = 75
/**
 * Counted for each delay watch, so one mount gives at most ten wheel and ten scroll warnings.
 */
const maxWarnings = 10

/**
 * Keeps one decimal: 12.345 becomes 12.3.
 */
const round = (ms: number) => Math.round(ms * 10) / 10

/** Measures the frame while somebody looks into the scope `settings`; otherwise it does nothing. */
export function useFrameTimings(container: HTMLElement | null, pageCount: number): void {
  useEffect(() => {
    // Asked only when the container changes. Debugging that is turned on later has no effect until
    // the next mount.
    if (!container || !isDebugging(scope)) return undefined
    return measure(container, pageCount)
    // The count of pages is only told once.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [container])
}

function measure(container: HTMLElement, pageCount: number): () => void {
  const startedAt = performance.now()
  pageLog(scope, 'settings mounted', { pages: pageCount }, 'debug')
  const layoutFrame = requestAnimationFrame(() => {
    // Reading the heights makes the browser finish the layout, so they have to be read before the
    // time is taken.
    const { scrollHeight, clientHeight } = container
    const mountToLayoutMs = round(performance.now() - startedAt)
    pageLog(scope, 'settings first layout', { mountToLayoutMs, scrollHeight, clientHeight }, 'debug')
  })

  const removeWatches = [watchWheel(container), watchLongTasks()]
  return () => {
    cancelAnimationFrame(layoutFrame)
    for (const remove of removeWatches) remove()
    pageLog(scope, 'settings unmounted', { visibleForMs: round(performance.now() - startedAt) }, 'debug')
  }
}

function watchLongTasks(): () => void {
  try {
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) {
        pageLog(scope, 'settings long task', { durationMs: round(duration) }, 'debug')
      }
    })
    // `buffered` also delivers tasks from before this call, so the work of mounting can be among
    // them.
    observer.observe({ type: 'longtask', buffered: true })
    return () => observer.disconnect()
  } catch {
    // Not every browser tells of long tasks.
    return () => {}
  }
}

function watchWheel(container: HTMLElement): () => void {
  let lastWheel: number | undefined
  const [wheel, scroll] = [createDelayWatch(), createDelayWatch()]

  const onWheel = ({ timeStamp }: WheelEvent) => {
    const handledAt = performance.now()
    lastWheel = handledAt
    // Both times count from the same origin. An event stamped 1000 and handled at 1080 waited 80
    // ms, which is enough for a warning even if its frame came quickly.
    const inputDelayMs = round(handledAt - timeStamp)
    wheel.measure((frameDelayMs) => {
      if (frameDelayMs < slowMs && inputDelayMs < slowMs) return
      const scrollTop = Math.round(container.scrollTop)
      wheel.warn('settings wheel delayed', { frameDelayMs, inputDelayMs, scrollTop })
    })
  }
  const onScroll = () => {
    // Undefined until the first wheel event, and then counted as 0 below, so that only the frame's
    // delay can cause a warning.
    const wheelToScrollMs = lastWheel === undefined ? undefined : round(performance.now() - lastWheel)
    scroll.measure((frameDelayMs) => {
      if (frameDelayMs < slowMs && (wheelToScrollMs ?? 0) < slowMs) return
      const scrollTop = Math.round(container.scrollTop)
      scroll.warn('settings scroll delayed', { frameDelayMs, wheelToScrollMs, scrollTop })
    })
  }
  container.addEventListener('wheel', onWheel, { passive: true })
  container.addEventListener('scroll', onScroll, { passive: true })
  return () => {
    container.removeEventListener('wheel', onWheel)
    container.removeEventListener('scroll', onScroll)
    wheel.cancel()
    scroll.cancel()
  }
}

/** At most one frame is awaited at a time, and few warnings are given. */
function createDelayWatch() {
  let frame: number | undefined
  let warnings = 0
  return {
    measure(report: (frameDelayMs: number) => void) {
      // Events that come while a frame is awaited are dropped, so the first one, which waits
      // longest, is measured.
      if (frame !== undefined) return
      const handledAt = performance.now()
      frame = requestAnimationFrame((now) => {
        frame = undefined
        // A frame's timestamp is when it began, which can be before the event was handled: 1000 −
        // 1002 gives −2, reported as 0.
        report(round(Math.max(0, now - handledAt)))
      })
    },
    warn(message: string, fields: Record<string, unknown>) {
      if (warnings++ < maxWarnings) pageLog(scope, message, fields, 'warn')
    },
    cancel: () => frame !== undefined && cancelAnimationFrame(frame),
  }
}
