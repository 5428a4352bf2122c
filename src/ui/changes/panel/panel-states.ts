import { useLayoutEffect, useMemo } from 'react'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { reducePanelState, type ChangesPanelAction, type ChangesPanelState } from './panel-state.ts'

const states = new Map<string, PageValue<ChangesPanelState | null>>()

/** What a changes panel shows, by the worktree's resource id. It lives as long as the page. */
export const panelStateOf = (panelKey: string): PageValue<ChangesPanelState | null> =>
  states.getOrInsertComputed(panelKey, () => createPageValue<ChangesPanelState | null>(null))

/** Does nothing before a view has shown the panel. */
export function changePanelState(panelKey: string, action: ChangesPanelAction): void {
  const state = panelStateOf(panelKey)
  const current = state.read()
  if (current) state.set(reducePanelState(current, action))
}

/** The first view decides how the panel begins; others join it as it is. */
export function useChangesPanelState(
  panelKey: string,
  createInitial: () => ChangesPanelState,
): [ChangesPanelState | null, (action: ChangesPanelAction) => void] {
  const state = panelStateOf(panelKey)
  const current = usePageValue(state)
  useLayoutEffect(() => {
    if (!state.read()) state.set(createInitial())
  })
  return [current, useMemo(() => (action) => changePanelState(panelKey, action), [panelKey])]
}
