import { AutomationsView } from './view/automations-view.tsx'

/** The segment of the dashboard. */
export default function AutomationsSegment() {
  return <AutomationsView />
}
