import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { AgentGraphView } from './view/agent-graph-view.tsx'

/** All that the person's agents do, as a page. */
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
