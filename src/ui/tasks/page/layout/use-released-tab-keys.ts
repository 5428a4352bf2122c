import { useEffect } from 'react'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

const maxRecent = 30

/**
 * The tabs of each task that hold something, the latest last. They outlive the page, to which the person comes back.
 */
const heldKeys = new Map<string, readonly string[]>()

interface ReleasedTabsOptions {
  /**
   * Tabs that were shown before are held, too: whoever goes from one session to another and back finds their place
   * again.
   */
  keepsRecent: boolean
}

/** Releases what tabs have held once they are gone, and not when the page is left. */
export function useReleasedTabKeys(
  taskId: string,
  keys: readonly string[],
  { keepsRecent }: ReleasedTabsOptions,
  release: (key: string) => void,
): void {
  const joined = keys.join('\n')
  const latest = useLatest(release)
  useEffect(() => {
    const open = joined === '' ? [] : joined.split('\n')
    const before = heldKeys.get(taskId) ?? []
    const recent = keepsRecent ? before.filter((key) => !open.includes(key)) : []
    const held = [...recent, ...open].slice(-maxRecent)
    heldKeys.set(taskId, held)
    for (const key of before) if (!held.includes(key)) latest.current(key)
  }, [taskId, joined, keepsRecent, latest])
}
