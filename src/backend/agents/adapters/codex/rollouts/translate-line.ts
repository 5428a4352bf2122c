/*
 * Turns one record of a rollout into the session updates that a chat shows, and bundles this with
 * the readers of facts as the format `codexConversations`. `translateLine` handles response items
 * only and yields nothing for other records. Its `state` must be the same object for all lines of
 * a conversation, in file order, since a call is noted there until its output comes.
 */
import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { patchDiffs, patchedPaths } from '#backend/agents/adapters/shared/patch-text.ts'
import type { ConversationFormat } from '#backend/agents/adapters/members/conversation-format.ts'
import { endedCall, fromAgent, kindIn, messageChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { thoughtChunks, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { readQuestions, renderQuestion } from '../questions.ts'
import { observationOf, promptCacheEventOf, stopReasonOf, touchedPathsOf, turnFactsOf } from './facts.ts'
import { outputTextsOf, partTextsOf, payloadOf, typedTextsOf } from './records.ts'
import { titlePart } from './title.ts'

interface LineState {
  /** The tool of each call that has no output yet. */
  calls?: Record<string, string>
}

const toolKinds: Record<string, ToolKind> = {
  exec: 'execute',
  exec_command: 'execute',
  shell: 'execute',
  shell_command: 'execute',
  write_stdin: 'execute',
  view_image: 'read',
  update_plan: 'think',
  web_search: 'search',
}

export function translateLine(record: unknown, state: LineState): SessionUpdate[] {
  const item = payloadOf(record, 'response_item')
  const callId = textOf(item?.call_id)
  switch (item?.type) {
    case 'message':
      // Notes that the program wrote in the user's name are filtered out before the texts are
      // joined.
      if (item.role === 'user') return userChunk(typedTextsOf(item).join('\n'))
      return item.role === 'assistant' ? answerChunks(item) : []
    case 'reasoning':
      return [...partTextsOf(item.summary), ...partTextsOf(item.content)].flatMap(thoughtChunks)
    case 'custom_tool_call':
    case 'function_call': {
      // Without an id, an output could never be matched to its call.
      if (!callId) return []
      const name = textOf(item.name) ?? 'Tool'
      state.calls = { ...state.calls, [callId]: name }
      // The input of a custom tool is plain text, not JSON. It is wrapped as `input`, which is
      // where `toolCall` looks for the patch of `apply_patch`.
      if (item.type === 'custom_tool_call') return [toolCall(callId, name, { input: item.input })]
      const input = recordOf(parseJson(textOf(item.arguments) ?? '')) ?? {}
      // Questions also go out as message text, since the call alone would show only the tool's
      // name.
      const questions = readQuestions(name, input).flatMap((asked) => messageChunk(`${renderQuestion(asked)}\n\n`))
      return [toolCall(callId, name, input), ...questions, ...(name === 'update_plan' ? [planOf(input)] : [])]
    }
    case 'custom_tool_call_output':
    case 'function_call_output':
      if (!callId) return []
      delete state.calls?.[callId]
      return [endedCall(callId, { failed: false, texts: outputTextsOf(item.output) })]
    default:
      return []
  }
}

/**
 * An answer as chunks with its message id, which keeps two answers in a row apart, and is the id that a chat knows the
 * message by.
 */
function answerChunks(item: JsonRecord): SessionUpdate[] {
  const messageId = textOf(item.id)
  return partTextsOf(item.content).map((text) =>
    fromAgent({
      sessionUpdate: 'agent_message_chunk',
      content: { type: 'text', text },
      ...(messageId && { messageId }),
    }),
  )
}

function toolCall(toolCallId: string, name: string, rawInput: JsonRecord): SessionUpdate {
  // A command may be one string or a list of words: `['git', 'status']` becomes "git status".
  // Parts that aren't text are dropped.
  const command = [rawInput.cmd ?? rawInput.command].flat().filter(isText).join(' ')
  // A patch comes through a tool of its own, or as a command of the shell.
  const patch = name === 'apply_patch' ? textOf(rawInput.input) : /^apply_patch\b/.test(command) ? command : undefined
  const paths = patchedPaths(patch ?? '')
  // Only a patch that names at least one path is shown as an edit. Otherwise the call keeps its
  // command as the title, or the tool's name if there is no command.
  const shown =
    patch && paths.length > 0
      ? {
          title: `Edit ${paths.join(', ')}`,
          kind: 'edit' as const,
          content: patchDiffs(patch),
          locations: paths.map((path) => ({ path })),
        }
      : { title: command || name, kind: kindIn(toolKinds, name) }
  return fromAgent({ sessionUpdate: 'tool_call', toolCallId, status: 'pending', rawInput, ...shown })
}

function planOf({ plan }: JsonRecord): SessionUpdate {
  // A status other than `completed` or `in_progress` counts as pending, and a step without text
  // stays as an empty entry, so the plan keeps its length. The priority is the same for all, as it
  // isn't read from the record.
  const entries = recordsOf(plan).map(({ step, status }) => ({
    content: textOf(step) ?? '',
    priority: 'medium' as const,
    status: (['completed', 'in_progress'] as const).find((known) => known === status) ?? ('pending' as const),
  }))
  return fromAgent({ sessionUpdate: 'plan', entries })
}

export const codexConversations: ConversationFormat = {
  translateLine,
  stopReasonOf,
  titlePart,
  observe: observationOf,
  observeTurnFacts: turnFactsOf,
  observeTouchedPaths: touchedPathsOf,
  observePromptCache: promptCacheEventOf,
  unreadable: 'codex rollout replay unreadable',
}
