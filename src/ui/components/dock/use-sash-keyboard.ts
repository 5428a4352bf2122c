/*
 * Keeps the attributes of a dock's sashes in step with the layout, and turns key presses into
 * drags that are replayed to it. A key press is measured, made into a step, cut to the sash's
 * range and replayed, after which `sync` writes the new values. `sync` also runs after layout
 * changes, drags and resizes of the root. Positions are read from the markup each time, so no copy
 * of them can grow stale.
 */
import { useCallback, useEffect, useEffectEvent, useRef, type RefObject } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { observeSashDrag, replaySashDrag } from './sash-drag.ts'
import { isSashDisabled, readSashMetrics, sashSelector, type ExtentOfView, type SashMetrics } from './sash-metrics.ts'

const stepPx = 16
const largeStepPx = 64

/** Arrows along the axis, further with Shift; Home and End go as far as the sash can. */
function stepOfKey({ key, shiftKey }: KeyboardEvent, { axis, position, min, max }: SashMetrics): number | undefined {
  const step = shiftKey ? largeStepPx : stepPx
  const [back, forth] = axis === 'width' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
  // At position 200 in a range of 100 to 400, Home gives -100 and End 200. Other keys give
  // undefined and keep their usual effect.
  return { [back]: -step, [forth]: step, Home: min - position, End: max - position }[key]
}

/**
 * A dock inside a panel lies within the outer root too, so the nearest root decides who owns a
 * sash.
 */
const isOwnSash = (root: Element, element: Element) =>
  element.matches(sashSelector) && element.closest('[data-dock-root]') === root

/**
 * Makes the sashes in a `DockRoot` separators that are read out and moved by key. Answers `sync`, which is to be called
 * when the layout has changed: `layout.onDidLayoutChange(sync)`.
 */
export function useSashKeyboard(
  rootRef: RefObject<HTMLElement | null>,
  ready: boolean,
  extentOf: ExtentOfView,
  labelOf?: (index: number) => string | undefined,
): () => void {
  const t = useTranslation()
  // Lets the returned function stay the same between renders. It does nothing before the dock is
  // ready and after cleanup.
  const syncRef = useRef<() => void>(undefined)
  // An effect event sees the latest `extentOf`, so a caller may pass a new function at each render
  // without the listeners being set up again.
  const measure = useEffectEvent((sash: Element) => readSashMetrics(sash, extentOf))

  const describe = useEffectEvent((sash: Element) => {
    const metrics = readSashMetrics(sash, extentOf)
    const isDisabled = isSashDisabled(sash)
    return {
      role: 'separator',
      'aria-orientation': metrics?.orientation,
      'aria-label': (metrics && labelOf?.(metrics.index)) || t('layout.sash.resize'),
      'aria-valuenow': metrics?.position,
      'aria-valuemin': metrics?.min,
      'aria-valuemax': metrics?.max,
      'aria-valuetext': metrics && t('layout.sash.value', { size: metrics.position }),
      'aria-disabled': isDisabled ? 'true' : undefined,
      tabindex: isDisabled ? undefined : 0,
    }
  })

  useEffect(() => {
    const root = rootRef.current
    if (!root || !ready) return
    const sync = () => {
      const sashes = [...root.querySelectorAll(sashSelector)].filter((sash) => isOwnSash(root, sash))
      // All are measured before any is written to.
      for (const { sash, attributes } of sashes.map((each) => ({ sash: each, attributes: describe(each) }))) {
        for (const [name, value] of Object.entries(attributes)) {
          // Removes what no longer holds, such as the `tabindex` of a sash that has been locked.
          if (value === undefined) sash.removeAttribute(name)
          else sash.setAttribute(name, String(value))
        }
      }
    }
    const moveByKey = (event: KeyboardEvent) => {
      const { target: sash } = event
      if (event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
      if (!(sash instanceof Element) || !isOwnSash(root, sash)) return
      const metrics = measure(sash)
      const step = metrics && stepOfKey(event, metrics)
      if (!metrics || step === undefined) return
      event.preventDefault()
      event.stopPropagation()
      const { position, min, max, axis } = metrics
      // From 384 with a maximum of 400, a step of 64 becomes 16. At the limit it becomes 0:
      // nothing is replayed, but the key still counts as handled.
      const pixels = Math.round(Math.min(max, Math.max(min, position + step)) - position)
      if (pixels !== 0) replaySashDrag(sash, axis, pixels)
      sync()
    }

    let frame: number | undefined
    const syncNextFrame = () => {
      // Several triggers before the next frame share one `sync`. `frame` must be cleared in the
      // callback, or no later one would be requested.
      frame ??= requestAnimationFrame(() => {
        frame = undefined
        sync()
      })
    }
    const sizes = new ResizeObserver(syncNextFrame)
    sizes.observe(root)
    const stopObservingDrags = observeSashDrag(root, () => {}, syncNextFrame)
    root.addEventListener('keydown', moveByKey)
    syncRef.current = sync
    sync()
    return () => {
      syncRef.current = undefined
      root.removeEventListener('keydown', moveByKey)
      stopObservingDrags()
      sizes.disconnect()
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [rootRef, ready, t])

  return useCallback(() => syncRef.current?.(), [])
}
