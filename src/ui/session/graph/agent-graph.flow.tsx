import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { AgentGraphView } from './view/agent-graph-view.tsx'

/** The page with the graph of all tasks and sessions. */
export default function AgentGraphPage({ viewOptions }: FlowProps['agent-graph']) {
  return (
    <AgentGraphView
      toolbarEnd={viewOptions}
      showRail
      showTitle
      inspector="beside"
      persist
      defaultLiveOnly={false}
      collapsePastTurns
      defaultDepth={4}
      defaultOrientation="horizontal"
    />
  )
}
