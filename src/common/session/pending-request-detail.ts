import type { PermissionOption, ToolKind } from './acp.ts'
import type { OverwriteMark } from './overwrite-mark.ts'

/** All that a person needs in order to answer an agent from elsewhere. */
export interface PendingRequestDetail {
  kind: 'permission' | 'question' | 'plan'
  /** `acp`: it stands in the session's log. `hook`: an agent program in a terminal raised it. */
  source: 'acp' | 'hook'
  requestId: string
  title: string
  description?: string
  toolKind?: ToolKind
  /** What the tool is given. */
  command?: string
  commandTruncated: boolean
  diffs?: { path: string; oldText: string | null; newText: string; overwrites?: OverwriteMark }[]
  /** Some text was cut or left out. */
  diffsTruncated: boolean
  locations?: { path: string; line?: number }[]
  /** Empty for questions. */
  options: Pick<PermissionOption, 'optionId' | 'name' | 'kind'>[]
  /** The questions as the agent sent them. */
  questions?: unknown[]
  plan?: string
  planTruncated?: boolean
}
