import type { RowComponents } from './entry-row.tsx'
import { PlainRow } from './plain-row.tsx'

/**
 * Which component draws which kind of entry. To draw a kind in another way, write a component that takes
 * `RowProps<kind>` and name it here. What several rows share is in `transcript-scope.ts`.
 */
export const rowComponents: RowComponents = {
  user: PlainRow,
  assistant: PlainRow,
  thought: PlainRow,
  system: PlainRow,
  plan: PlainRow,
  compaction: PlainRow,
  shared_context: PlainRow,
  loading: PlainRow,
  tool_call: PlainRow,
  tool_cluster: PlainRow,
  permission_request: PlainRow,
  elicitation_request: PlainRow,
}
