export interface ShownTip {
  trigger(): Element | null
  content(): Element | null
}

/**
 * While the pointer crosses from a trigger to its tooltip, the toolkit opens no other one. The tooltips on screen are
 * known here, so that a pointer which arrives at another trigger ends the crossing.
 */
export interface ShownTips {
  /** Takes from the toolkit's contexts the one that knows about crossings. */
  attach(contexts: readonly unknown[]): void
  endCrossing(): void
  /** Answers the function that takes the tip off again. */
  show(tip: ShownTip): () => void
  /** Whether a tooltip is shown that has nothing to do with `node`. */
  besideShown(node: Node): boolean
}

interface CrossingContext {
  onPointerInTransitChange(isCrossing: boolean): void
}

const isCrossingContext = (value: unknown): value is CrossingContext =>
  typeof (value as Partial<CrossingContext> | undefined)?.onPointerInTransitChange === 'function'

export function createShownTips(): ShownTips {
  const tips = new Set<ShownTip>()
  let crossing: CrossingContext | undefined

  return {
    attach(contexts) {
      crossing ??= contexts.find(isCrossingContext)
    },
    endCrossing: () => crossing?.onPointerInTransitChange(false),
    show(tip) {
      tips.add(tip)
      return () => void tips.delete(tip)
    },
    besideShown: (node) =>
      [...tips].some((tip) => {
        const trigger = tip.trigger()
        if (!trigger || trigger.contains(node) || node.contains(trigger)) return false
        return !tip.content()?.contains(node)
      }),
  }
}
