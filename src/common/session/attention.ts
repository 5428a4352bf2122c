import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { PermissionOption, ToolCallContent, ToolKind } from './acp.ts'

export interface PermissionAttention {
  kind: 'permission'
  requestId: string
  toolCallId: string
  title: string
  /** What the tool is given; empty when the title says it already. */
  detail: string
  description?: string
  toolKind?: ToolKind
  options: Pick<PermissionOption, 'optionId' | 'name' | 'kind'>[]
}

export interface QuestionAttention {
  kind: 'question'
  requestId: string
  summary: string
}

export interface PlanAttention {
  kind: 'plan'
  requestId: string
  /** The tool call that holds the plan. */
  sourceId: string
  summary: string
}

/** Something that an agent waits for the user to decide. */
export type AttentionItem = PermissionAttention | QuestionAttention | PlanAttention

export interface HookPermissionOption extends Pick<PermissionOption, 'optionId' | 'name' | 'kind'> {
  /** Where the program keeps what the option allows. */
  scope?: PermissionSuggestion['destination']
  suggestionIndex?: number
}

/** What an agent in a terminal has told of a request: no log holds it. */
export interface HookRequestFacts {
  options?: HookPermissionOption[]
  toolName?: string
  toolInput?: unknown
  toolCall?: { title: string; kind: string; locations?: unknown[]; content?: ToolCallContent[] }
  suggestions?: PermissionSuggestion[]
  questions?: {
    question: string
    header?: string
    options: { label: string; description: string }[]
    multiSelect: boolean
  }[]
  /** Only the program's own dialog takes the answer. */
  answerInTerminal?: true
}

export type ExposedAttention = AttentionItem &
  HookRequestFacts & {
    /** `acp`: the session's own request. `hook`: seen through the hooks of an agent in a terminal. */
    source: 'acp' | 'hook'
    /** The request outlived a restart of the back end. */
    restored?: true
  }
