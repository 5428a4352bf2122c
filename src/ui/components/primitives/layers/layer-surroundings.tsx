import { use, type ReactNode } from 'react'
import { KeptViewContext } from '#ui/foundation/kept-view.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { FieldControlContext } from './layer-contexts.ts'

/**
 * Around the portal of a floating layer. A question may come only once its view was left, such as one that waited for the
 * back end: it would lie over another view and take the keys that are meant for that, so it waits for whoever comes back.
 */
export function LayerSurroundings({ children }: { children: ReactNode }) {
  const isShown = usePageValue(use(KeptViewContext).isShown)
  return isShown && <FieldControlContext value={null}>{children}</FieldControlContext>
}
