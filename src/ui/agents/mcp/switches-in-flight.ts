import type { QueryClient } from '@tanstack/react-query'

interface Switching {
  count: number
  /** By name: what is read again once no switch is on its way. */
  afterwards: Map<string, () => void>
}
const switchingOf = new WeakMap<QueryClient, Switching>()

/**
 * Runs `read` once no switch of an MCP server is on its way to the back end: the answer of an earlier read would show those
 * switches as they were. Of several reads with one name, one runs.
 */
export function readAfterMcpSwitches(queryClient: QueryClient, name: string, read: () => void): void {
  const switching = switchingOf.get(queryClient)
  if (switching) switching.afterwards.set(name, read)
  else read()
}

/** Answers the function that ends it. */
export function beginMcpSwitch(queryClient: QueryClient): () => void {
  const switching = switchingOf.getOrInsertComputed(queryClient, () => ({ count: 0, afterwards: new Map() }))
  switching.count++
  return () => {
    if (--switching.count > 0) return
    switchingOf.delete(queryClient)
    for (const read of switching.afterwards.values()) read()
  }
}
