/*
 * Builds what a person is shown of a request that came through a hook: a question, a plan to
 * approve or a permission for a tool. `openRequest` calls it whenever a request arrives, also when
 * it is sent again, and keeps the result as `shown`. Plans are a special case of permissions,
 * taken only where the adapter declares a plan proposal; all other tools get the options made from
 * their suggestions.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { AgentQuestionSignal, PermissionRequestSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { HeldResponses } from '#backend/agents/adapters/members/hooks.ts'
import { editOnDisk } from '#backend/agents/sessions/content/edit-on-disk.ts'
import { toPermissionAttention } from '#backend/agents/sessions/tracking/pending-attention.ts'
import { terminalPermissionOptions } from './permission-options.ts'

const planExitTool = 'ExitPlanMode'
const maxSummaryLength = 300
/** How much is shown of a file that is written anew. It goes out with each change of the session's record. */
const maxShownBytes = 32 * 1024

export function buildPendingQuestion({ requestId, questions }: AgentQuestionSignal): ExposedAttention {
  const summary = clipText(questions[0]?.question ?? '', maxSummaryLength)
  return { source: 'hook', kind: 'question', requestId, summary, questions }
}

export function buildPendingPermission(
  { requestId, toolName, toolInput, toolUseId = '', permissionSuggestions: suggestions }: PermissionRequestSignal,
  { held, cwd, modeOutsidePlan }: { held: HeldResponses | undefined; cwd: string; modeOutsidePlan: string | undefined },
): ExposedAttention {
  if (held?.planProposal && toolName === planExitTool) {
    const { approveModes } = held.planProposal
    // Modes tied to the mode held outside the plan come first, since the first entry becomes
    // `allow_once` below. With A unconditional and B only after `x`, a `modeOutsidePlan` of `x`
    // gives B, A; another value gives A alone. Without the check for undefined, an unknown outer
    // mode would list A twice.
    const modes = [
      ...approveModes.filter(({ onlyAfterMode }) => onlyAfterMode !== undefined && onlyAfterMode === modeOutsidePlan),
      ...approveModes.filter(({ onlyAfterMode }) => onlyAfterMode === undefined),
    ]
    const options = modes.map(({ optionId, modeId }, index) => ({
      optionId,
      name: modeId,
      kind: index === 0 ? ('allow_once' as const) : ('allow_always' as const),
    }))
    // Starts at the first character that is neither white space nor `#`, and stops at the line's
    // end, so `## Fix login` gives `Fix login`. A plan without such a character gives an empty
    // summary.
    const firstLine = /[^\s#].*/.exec(textOf(recordOf(toolInput)?.plan) ?? '')?.[0] ?? ''
    const summary = clipText(firstLine, maxSummaryLength)
    return { source: 'hook', kind: 'plan', requestId, sourceId: toolUseId, summary, options }
  }

  const toolCall = held?.previewToolCall?.({ toolName, toolInput, cwd })
  // Without a preview the tool's name serves as title and the kind stays undefined.
  const { title = toolName, kind } = toolCall ?? {}
  const content = editOnDisk({ content: toolCall?.content, rawInput: toolInput }, cwd, { maxBytes: maxShownBytes })
  const call = { toolCallId: toolUseId, title, kind: kind as ToolKind | undefined, rawInput: toolInput }
  // The order matters: the fields after the spread replace those of the attention, among them its
  // empty `options`. The preview's own content stays unless `editOnDisk` gave some.
  return {
    ...toPermissionAttention(requestId, { toolCall: call, options: [] }),
    source: 'hook',
    options: terminalPermissionOptions(suggestions),
    toolName,
    toolInput,
    ...(toolCall && { toolCall: { ...toolCall, ...(content && { content }) } }),
    ...(suggestions && { suggestions }),
  }
}
