import { createPageValue } from '#ui/foundation/page-value.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createAnchorPresence, createAnchorRegistry } from './anchors.ts'

const registry = createAnchorRegistry()
export const findCalloutAnchor = registry.target

/** The ids of what callouts can point at now. */
export const presentAnchors = createPageValue<ReadonlySet<string>>(new Set())
const presence = createAnchorPresence({
  onChange: presentAnchors.set,
  onDuplicate: (id, count) => pageLog('onboarding', 'a callout has several anchors', { id, count }, 'debug'),
})

/** Lets a callout point at the element. Answers the end of it. */
export function attachCalloutAnchor(id: string, element: Element): () => void {
  const ends = [registry.attach(id, element), presence.register(id)]
  return () => ends.forEach((end) => end())
}
