import { useState } from 'react'
import type { AgentGraph, AgentGraphNode } from '../model/graph.ts'
import { repairSelection } from '../model/selection.ts'

interface KeptSelection {
  selectedId: string | null
  /** The selected node as it was in the last build that had it, and that build. */
  remembered: AgentGraphNode | null
  graph: AgentGraph | null
  /** How often the selected node disappeared without a node to replace it. */
  lost: number
}

/** Keeps the selection when the graph is built anew. */
export function useKeptSelection(graph: AgentGraph) {
  const [kept, setKept] = useState<KeptSelection>({ selectedId: null, remembered: null, graph: null, lost: 0 })
  const current = kept.graph === graph ? kept : keepGraphSelection(kept, graph)
  if (current !== kept) setKept(current)
  const select = (selectedId: string | null) =>
    setKept({ ...current, selectedId, remembered: selectedId === null ? null : (graph.byId.get(selectedId) ?? null) })
  return { selectedId: current.selectedId, select, lost: current.lost }
}

export function keepGraphSelection(kept: KeptSelection, graph: AgentGraph): KeptSelection {
  const { selectedId, remembered, lost } = kept
  if (selectedId === null) return { ...kept, graph, remembered: null }
  const found = graph.byId.get(selectedId)
  if (found) return { ...kept, graph, remembered: found }
  const replacement = remembered && repairSelection(graph, remembered, kept.graph)
  return {
    graph,
    selectedId: replacement,
    remembered: replacement === null ? null : graph.byId.get(replacement)!,
    lost: replacement === null ? lost + 1 : lost,
  }
}
