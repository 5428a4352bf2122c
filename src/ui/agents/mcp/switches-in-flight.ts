import type { QueryClient } from '@tanstack/react-query'

interface Switching {
  count: number
  /** Reads to run once no switch is on its way, by their name. */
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

/** Call it when a switch is sent to the back end, and the answered function when it has arrived or failed. */
export function beginMcpSwitch(queryClient: QueryClient): () => void {
  const switching = switchingOf.getOrInsertComputed(queryClient, () => ({ count: 0, afterwards: new Map() }))
  switching.count++
  return () => {
    if (--switching.count > 0) return
    switchingOf.delete(queryClient)
    for (const read of switching.afterwards.values()) read()
  }
}
