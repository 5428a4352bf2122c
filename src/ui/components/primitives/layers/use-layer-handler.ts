/*
 * Pushes a layer onto `pageLayers` from an effect and hands React the result of `push` as the
 * cleanup.
 */
import { useContext, useEffect, useEffectEvent, type RefObject } from 'react'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { LayerHostContext } from './layer-contexts.ts'
import { pageLayers, type LayerHandler } from './layer-stack.ts'

/** Puts a layer on the page's stack while the component is there and has a handler. */
export function useLayerHandler(
  handler: LayerHandler | null,
  element?: RefObject<Element | null>,
  { base = false }: { base?: boolean } = {},
): void {
  const host = useContext(LayerHostContext)
  const isActive = handler !== null
  useEndsWithView(isActive)
  // Reads the newest handler at call time, so a new function on each render doesn't push the layer
  // again and change its order.
  const handle = useEffectEvent<LayerHandler>((request) => handler?.(request))

  useEffect(() => {
    if (!isActive) return
    return pageLayers.push((request) => handle(request), element && (() => element.current), { base, host })
  }, [isActive, element, base, host])
}
