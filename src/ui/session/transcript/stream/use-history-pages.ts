/*
 * Hooks that page through a session's history and through the conversations of its subagents. They
 * share a reader made of the query client, the back end's agent and the session id, which the
 * loading functions receive. A source pairs one page load with the sequence number at which the
 * loaded part begins, and useEarlierPages turns such a source into buttons' state and actions.
 * Subagent panels live in the query cache, so the hooks that look for a tool call read the same
 * entries that the panel hook fills.
 */
import { skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ToolCallEntry } from './entries.ts'
import { loadLaterAnchoredHistory } from './history/anchored-view.ts'
import { loadEarlierSessionHistory, type LoadedPage } from './history/earlier-pages.ts'
import type { HistoryReader } from './history/live-stream.ts'
import { fetchSubagentPanel, loadEarlierSubagentPanel } from './history/subagent-panels.ts'
import type { SubagentPanelData } from './stream-state.ts'

export function useHistoryReader(sessionId: string): HistoryReader {
  const queryClient = useQueryClient()
  const { agent } = useBackendClient()
  // The reader keeps its identity until one of its parts changes. The memos below depend on it and
  // would otherwise be rebuilt on each render.
  return useMemo(() => ({ queryClient, agent, sessionId }), [queryClient, agent, sessionId])
}

/** Loads earlier history, of a session or of a subagent. */
export interface EarlierPagesSource {
  loadPage(): Promise<LoadedPage>
  /**
   * Above 0 there are earlier rows to load; 0 means that the beginning is reached.
   */
  baseSeq: number
}

/** Loads earlier pages of the shown transcript, whether that is live or a part of the older history. */
export function useSessionPages(sessionId: string, baseSeq: number): EarlierPagesSource {
  const reader = useHistoryReader(sessionId)
  return useMemo(() => ({ loadPage: () => loadEarlierSessionHistory(reader), baseSeq }), [reader, baseSeq])
}

export function useEarlierPages(pages: EarlierPagesSource) {
  const { mutateAsync, isPending, error } = useMutation({
    async mutationFn({ all }: { all: boolean }) {
      // The page is loaded before `all` is looked at, so one page is read in either case. With
      // `all` the loop goes on until a load answers something other than "loaded"; a load that
      // throws ends it too and lands in `error`.
      while ((await pages.loadPage()) === 'loaded' && all);
    },
  })
  // Callers show `error`, so the promise never fails.
  const load = useCallback((all: boolean) => mutateAsync({ all }).catch(() => {}), [mutateAsync])
  return {
    loadEarlier: useCallback(() => load(false), [load]),
    loadAllEarlier: useCallback(() => load(true), [load]),
    isLoading: isPending,
    error,
    hasEarlier: pages.baseSeq > 0,
    baseSeq: pages.baseSeq,
  }
}

export function useLoadLater(sessionId: string) {
  const reader = useHistoryReader(sessionId)
  const { mutateAsync, isPending, error } = useMutation({ mutationFn: () => loadLaterAnchoredHistory(reader) })
  // Unlike the loaders of earlier pages, `loadLater` rejects when the load fails, so a caller has
  // to handle the promise as well as `error`.
  return { loadLater: mutateAsync, isLoading: isPending, error }
}

/** The conversation of a subagent, kept up to date while a view shows it. */
export function useSubagentPanel(
  sessionId: string,
  toolCallId: string,
): { panel: SubagentPanelData | undefined; pages: EarlierPagesSource } {
  const reader = useHistoryReader(sessionId)
  const { data: panel } = useQuery({
    queryKey: queryKeys.subagentPanel(sessionId, toolCallId),
    queryFn: () => fetchSubagentPanel(reader, toolCallId),
    staleTime: Infinity,
  })
  // A panel that is still loading or wasn't served counts as starting at 0, which keeps
  // useEarlierPages from offering earlier pages for it.
  const baseSeq = panel?.served ? (panel.stream.baseSeq ?? 0) : 0
  const pages = useMemo(
    () => ({ loadPage: () => loadEarlierSubagentPanel(reader, toolCallId), baseSeq }),
    [reader, toolCallId, baseSeq],
  )
  return { panel, pages }
}

/** The tool call that has started a subagent, also when it lies before the loaded history. */
export function useSubagentCall(
  sessionId: string,
  toolCallId: string | null,
  loaded: readonly ToolCallEntry[],
): ToolCallEntry | undefined {
  const reader = useHistoryReader(sessionId)
  const call = loaded.find((each) => each.toolCallId === toolCallId)
  // Null when the call is among the loaded rows or none is asked for. The query below then gets
  // skipToken and fetches nothing; its empty key part is just a placeholder.
  const missing = call ? null : toolCallId
  const { data: panel } = useQuery({
    queryKey: queryKeys.subagentPanel(sessionId, missing ?? ''),
    queryFn: missing === null ? skipToken : () => fetchSubagentPanel(reader, missing),
    staleTime: Infinity,
  })
  return call ?? (missing === null ? undefined : findCall(panel, missing))
}

const findCall = (panel: SubagentPanelData | undefined, toolCallId: string) =>
  panel?.stream.messages.find((row): row is ToolCallEntry => row.type === 'tool_call' && row.toolCallId === toolCallId)

/** A tool call that only a subagent's panel has loaded. @uncalled */
export function useSubagentToolCall(sessionId: string, toolCallId: string | null): ToolCallEntry | null {
  const queryClient = useQueryClient()
  const subscribe = useCallback(
    (listener: () => void) => queryClient.getQueryCache().subscribe(listener),
    [queryClient],
  )
  // Runs again on each event of the query cache, whichever query it concerns. It returns the
  // cached row itself and not a copy, so React renders again only when a different row is found.
  return useSyncExternalStore(subscribe, () => {
    if (toolCallId === null) return null
    // The key is a prefix that matches the panels of the whole session, since the call may lie in
    // any of them. Panels without data yet are skipped by findCall.
    const panels = queryClient.getQueriesData<SubagentPanelData>({ queryKey: queryKeys.subagentPanels(sessionId) })
    for (const [, panel] of panels) {
      const call = findCall(panel, toolCallId)
      if (call) return call
    }
    return null
  })
}
