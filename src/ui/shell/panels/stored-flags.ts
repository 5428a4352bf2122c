import { useMemo } from 'react'
import { readStoredLayout, storeLayout } from '#ui/components/panes/stored-layout.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** What was folded or unfolded since the page was opened; it holds where the browser stores nothing. */
const changed = createPageValue<ReadonlyMap<string, boolean>>(new Map())

export interface StoredFlags {
  isCollapsed: (key: string) => boolean
  toggle: (key: string) => void
  expand: (key: string) => void
}

/** Which of several groups are folded. The answer stays the same object until one is folded or unfolded. */
export function useStoredFlags(scope: string, id: string, defaultFor?: (key: string) => boolean): StoredFlags {
  const flags = usePageValue(changed)
  return useMemo(() => storedFlags(flags, scope, id, defaultFor), [flags, scope, id, defaultFor])
}

function storedFlags(
  flags: ReadonlyMap<string, boolean>,
  scope: string,
  id: string,
  defaultFor?: (key: string) => boolean,
): StoredFlags {
  const storageKey = (key: string) => `${scope}:${id}:${key}`
  function isCollapsed(key: string): boolean {
    const stored = readStoredLayout(storageKey(key))
    return flags.get(storageKey(key)) ?? (stored === null ? (defaultFor?.(key) ?? false) : stored === 'true')
  }
  function set(key: string, isFolded: boolean): void {
    storeLayout(storageKey(key), isFolded)
    changed.set(new Map(changed.read()).set(storageKey(key), isFolded))
  }
  return {
    isCollapsed,
    toggle: (key) => set(key, !isCollapsed(key)),
    expand: (key) => isCollapsed(key) && set(key, false),
  }
}
