import type { RowComponents } from './entry-row.tsx'
import { AssistantRow } from './messages/assistant-row.tsx'
import { CompactionRow } from './messages/compaction-row.tsx'
import { LoadingRow } from './messages/loading-row.tsx'
import { PlanRow } from './messages/plan-row.tsx'
import { SharedContextRow } from './messages/shared-context-row.tsx'
import { SystemRow } from './messages/system-row.tsx'
import { ThoughtRow } from './messages/thought-row.tsx'
import { UserRow } from './messages/user-row.tsx'
import { PlainRow } from './plain-row.tsx'

/**
 * Which component draws which kind of entry. To draw a kind in another way, write a component that takes
 * `RowProps<kind>` and name it here. What several rows share is in `transcript-scope.ts`.
 */
export const rowComponents: RowComponents = {
  user: UserRow,
  assistant: AssistantRow,
  thought: ThoughtRow,
  system: SystemRow,
  plan: PlanRow,
  compaction: CompactionRow,
  shared_context: SharedContextRow,
  loading: LoadingRow,
  tool_call: PlainRow,
  tool_cluster: PlainRow,
  permission_request: PlainRow,
  elicitation_request: PlainRow,
}
