import { use, useLayoutEffect, type Context, type ReactNode } from 'react'

/** A toolkit's scope: the contexts through which the parts of one root find each other. */
export type ToolkitScope = Readonly<Record<string, readonly Context<unknown>[]>> | undefined

type CapturedContext = readonly [context: Context<unknown>, value: unknown]

/**
 * What the contexts of a toolkit's root hold. Parts that stand beside the root, not in it, are drawn in `BridgedRoot`
 * and find the root all the same. So a root can come later than its parts, and they keep their elements.
 */
export type ContextBridge = readonly CapturedContext[]

/** Stands inside the root, and reports its contexts whenever one of them has changed. */
export function ContextCapture({
  scope,
  onCapture,
}: {
  scope: ToolkitScope
  onCapture: (bridge: ContextBridge) => void
}) {
  const bridge = Object.values(scope ?? {}).flatMap((contexts) =>
    contexts.map((context): CapturedContext => [context, use(context)]),
  )
  useLayoutEffect(() => onCapture(bridge))
  return null
}

export const isSameBridge = (a: ContextBridge, b: ContextBridge): boolean =>
  a.length === b.length && a.every(([, value], index) => Object.is(value, b[index]?.[1]))

export function BridgedRoot({ bridge, children }: { bridge: ContextBridge; children: ReactNode }): ReactNode {
  return bridge.reduceRight<ReactNode>((inner, [Context, value]) => <Context value={value}>{inner}</Context>, children)
}
