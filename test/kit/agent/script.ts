import type { ElicitationSchema, PermissionOption, PromptResponse, ToolCall } from '@agentclientprotocol/sdk/unstable'

type Members = Record<string, unknown>

/** What the agent does, and when. It is kept as JSON in a file; everything may be left out. */
export interface AgentScript {
  /** Steps that run as soon as the program does, before it reads a line. */
  start?: ProcessStep[]
  /** Laid over the answer to `initialize`. */
  initialize?: Members
  /** No conversation opens and no prompt is taken before `authenticate` succeeded once. */
  needsSignIn?: boolean
  /** Laid over what is answered when a conversation opens: modes, options, the older `models`, `_meta`. */
  session?: Members
  /** After a conversation was opened. By default the agent tells its commands. */
  opened?: Step[]
  /** Steps by a text that the prompt contains. A prompt without any follows its own text: see `words.ts`. */
  prompts?: Record<string, Step[]>
  /** Steps for a prompt without words of the person, such as the one that points at the inbox. */
  woken?: Step[]
  /** Fixed answers by method: the protocol's own methods as well as any other. */
  answers?: Record<string, ScriptedAnswer>
  /** Laid over each hook event that the terminal program posts. */
  hook?: Members
}

export type ScriptedAnswer = { result: unknown } | { error: ScriptedError } | 'never'

export interface ScriptedError {
  message: string
  code?: number
  data?: unknown
}

/** What any program can do, whatever it speaks. */
export type ProcessStep =
  /** Prints the text as it stands, so a line needs its end: noise, half a frame, a frame that no library would send. */
  | { do: 'print'; text: string }
  | { do: 'complain'; text: string }
  | { do: 'wait'; ms: number }
  /** Goes no further until there is a file or folder at this path. */
  | { do: 'wait-for-file'; path: string }
  /** Goes no further until the turn is cancelled, or not even then. */
  | { do: 'hang'; deaf?: boolean }
  /** From now on neither signals nor the end of its input end the program; only kill -9 does. */
  | { do: 'survive' }
  /**
   * Starts a process that outlives the program, in its process group or out of it, and may keep the program's output
   * open. Its pid stands in the log.
   */
  | { do: 'leave-child'; escapes?: boolean; holdsOutput?: boolean }
  | { do: 'die'; code?: number; signal?: NodeJS.Signals }

export type Step =
  | ProcessStep
  | ({ do: 'say' } & Speech)
  | ({ do: 'think' } & Speech)
  | ({ do: 'tool'; call: Partial<ToolCall> & { title: string } } & ToolCourse)
  /** Really changes the file, which lies in the conversation's folder; without a text it gets one more line. */
  | ({ do: 'edit'; path: string; text?: string } & ToolCourse)
  /** Runs it in the conversation's folder. The turn fails with what it complained of. */
  | { do: 'run'; command: string }
  /** Works through the entries one after another. */
  | { do: 'plan'; entries: string[]; everyMs?: number }
  | { do: 'question'; message: string; schema: ElicitationSchema }
  /** Any `session/update`, of whatever kind, for this conversation or for another session. */
  | { do: 'update'; update: { sessionUpdate: string; [member: string]: unknown }; session?: string; _meta?: Members }
  /** Calls a tool of the first MCP server that the client named. The text of its result becomes `{answer}`. */
  | { do: 'call'; tool: string; args?: Members }
  /** Any request to the client. `sessionId` is added where it is missing. */
  | { do: 'request'; method: string; params?: Members }
  | { do: 'notify'; method: string; params?: Members }
  | ({ do: 'fail' } & ScriptedError)
  /** Ends the turn here, with these members laid over the answer. */
  | { do: 'end'; answer: Partial<PromptResponse> }

interface Speech {
  /** `{answer}` stands for what the client answered last. */
  text: string
  /** Characters in a chunk; without it, a word. */
  chunk?: number
  everyMs?: number
}

interface ToolCourse {
  toolCallId?: string
  permission?: {
    /** The client hears of the tool call by the question alone. */
    unannounced?: boolean
    /** Reports `in_progress` while the question is still open. */
    startsEarly?: boolean
    /** The session on whose behalf it asks; the client need not have heard of it. */
    session?: string
    options?: PermissionOption[]
  }
  /** `none` never reports an end, as agents do that forget a tool call. */
  outcome?: 'completed' | 'failed' | 'none'
}

/** A prompt that carries its own steps, for tests that reach the agent through the product alone. */
export function promptOf(...steps: Step[]): string {
  return steps.map((step) => JSON.stringify(step)).join('\n')
}
