import { PermissionRequestRow } from '../requests/permissions/permission-request-row.tsx'
import { QuestionRow } from '../requests/questions/question-row.tsx'
import { ToolCallEntryRow } from '../requests/tools/tool-call-entry-row.tsx'
import { ToolClusterRow } from '../requests/tools/tool-cluster-row.tsx'
import type { RowComponents } from './entry-row.tsx'
import { AssistantRow } from './messages/assistant-row.tsx'
import { CompactionRow } from './messages/compaction-row.tsx'
import { LoadingRow } from './messages/loading-row.tsx'
import { PlanRow } from './messages/plan-row.tsx'
import { SharedContextRow } from './messages/shared-context-row.tsx'
import { SystemRow } from './messages/system-row.tsx'
import { ThoughtRow } from './messages/thought-row.tsx'
import { UserRow } from './messages/user-row.tsx'

/**
 * Maps each kind of entry to its component. To draw a kind differently, write a component that takes `RowProps<kind>`
 * and enter it here. What several rows share is in `transcript-scope.ts`.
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
  tool_call: ToolCallEntryRow,
  tool_cluster: ToolClusterRow,
  permission_request: PermissionRequestRow,
  elicitation_request: QuestionRow,
}
