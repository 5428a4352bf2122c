/*
 * Hands a function that draws the agent graph down through a context, with the view itself behind
 * a dynamic import.
 */
import type { ReactNode } from 'react'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { DrawAgentGraphContext, type AgentGraphOptions } from '../panes/agent-graph-pane.tsx'

const AgentGraphView = late(() => import('./view/agent-graph-view.tsx'), 'AgentGraphView')

/**
 * Defined outside the component, so the context value stays the same between renders.
 */
const drawAgentGraph = (options: AgentGraphOptions) => <AgentGraphView {...options} />

/** Lets sessions show the graph of their own turns and tool calls. */
const AgentGraph = ({ children }: { children: ReactNode }) => (
  <DrawAgentGraphContext value={drawAgentGraph}>{children}</DrawAgentGraphContext>
)

export default { order: 80, Component: AgentGraph } satisfies ProviderSlot
