/*
 * Registers command hooks through the program's command line and turns the payloads they send into
 * the app's own signals. At launch, nativeHooks builds one override per relayed event, asks the
 * app server which hooks result from them, and hands on their hashes with the arguments. While the
 * program runs, parseNativeHookPayload tries the question and model-request readings first and
 * falls back to the shared conversion. For a held call, previewToolCall describes what is about to
 * run.
 */
import { randomUUID } from 'node:crypto'
import { recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { convertHookEvent, hookSignal } from '../hooks/convert-hook-event.ts'
import type { NativeHookEvent, TerminalHookSignal } from '../hooks/hook-event.ts'
import type { AgentHooks, HookRelay, RelayAdditions, RelayLaunch } from '../members/hooks.ts'
import { statedRetryKind } from '../shared/stated-failure.ts'
import { patchDiffs, patchedPaths } from '../shared/patch-text.ts'
import { shownPath } from '../shared/shown-path.ts'
import { formatTomlString } from '../shared/toml/values.ts'
import { askAppServer } from './app-server.ts'
import { overrideArgs } from './config/overrides.ts'
import { asyncQuestionTool, blockingQuestionTool, readQuestions } from './questions.ts'

/**
 * The overrides of these events carry the relay's held timeout; the other events get none of their
 * own.
 */
const heldEvents = ['PreToolUse', 'PermissionRequest']
const relayedEvents = [
  ...heldEvents,
  'SessionStart',
  'UserPromptSubmit',
  'PostToolUse',
  'PostModelRequest',
  'SubagentStart',
  'SubagentStop',
  'Stop',
  'Interrupt',
  'SessionEnd',
]

/**
 * The command of a hook. On Windows, hooks run in PowerShell, which takes a quoted program for a text unless it is
 * called with `&`.
 */
const hookCommand = (relay: HookRelay, event: string) => relay.command(event).replace(/^(?=")/, '& ')

/**
 * Adds Orvane's hooks to a launch. The program runs only hooks whose hash is trusted, and tells the hashes itself: we
 * vouch for our own hooks and no others.
 */
async function nativeHooks({ relay, program }: RelayLaunch): Promise<RelayAdditions> {
  // For `Stop` the key is `hooks.Stop` and the value one command entry; for `PreToolUse` the same
  // entry also ends in `,timeout=` and the seconds.
  const args = relayedEvents.flatMap((event) => {
    const timeout = heldEvents.includes(event) ? `,timeout=${relay.heldTimeoutSeconds}` : ''
    return overrideArgs(
      `hooks.${event}`,
      `[{hooks=[{type="command",command=${formatTomlString(hookCommand(relay, event))}${timeout}}]}]`,
    )
  })
  // The server is asked with the very arguments that the launch will get, so the hashes it tells
  // belong to these exact commands.
  const answer = await askAppServer({ ...program, args: [...program.args, ...args] }, 'hooks/list', {
    cwds: [program.cwd],
  })
  // Compared as plain text, before any TOML quoting, since the answer holds parsed values.
  const commands: unknown[] = relayedEvents.map((event) => hookCommand(relay, event))
  // One folder was asked about, so the first entry of `data` is the one that counts. Source and
  // command must both match, which leaves out hooks from configuration files and foreign ones
  // given by flags.
  const ours = recordsOf(recordsOf(recordOf(answer)?.data)[0]?.hooks).filter(
    ({ source, command }) => source === 'sessionFlags' && commands.includes(command),
  )
  // With no match there is no hash to pass on and the hooks would not run, so the launch fails
  // here instead of going on without them.
  if (ours.length === 0) throw new Error('This Codex takes no hooks from its command line.')
  const hookTrust = Object.fromEntries(ours.map(({ key, currentHash }) => [String(key), { trusted_hash: currentHash }]))
  return { args, settings: { hookTrust } }
}

/**
 * Undefined means that the call asks nothing, and the caller then converts it as an ordinary tool
 * call.
 */
function questionSignalOf(event: NativeHookEvent): TerminalHookSignal | undefined {
  const { toolName, hookInput } = event
  const { tool_input: originalToolInput } = hookInput
  const asked = {
    requestId: textOf(hookInput.tool_use_id) ?? randomUUID(),
    questions: readQuestions(toolName, originalToolInput),
  }
  // The blocking tool gives a signal even when no question could be read from it; the asynchronous
  // one needs at least one.
  if (toolName === blockingQuestionTool) {
    return hookSignal(event, { type: 'agent_question', ...asked, originalToolInput, answerVia: 'denial' })
  }
  const isNotice = toolName === asyncQuestionTool && asked.questions.length > 0
  return isNotice ? hookSignal(event, { type: 'question_notice', ...asked }) : undefined
}

function modelRequestSignalOf(event: NativeHookEvent): TerminalHookSignal | undefined {
  const { status, error } = event.hookInput
  // Any other status is left to the general conversion, through the `||` in
  // parseNativeHookPayload.
  if (status !== 'completed' && status !== 'failed' && status !== 'cancelled') return undefined
  // A retry kind is read from the error text of a failed request; a cancelled one has none.
  const retryKind = status === 'failed' ? statedRetryKind(textOf(error) ?? '') : undefined
  return hookSignal(event, { type: 'model_request', outcome: status, retryKind })
}

export const codexHooks = {
  nativeHooks,
  parseNativeHookPayload(sent) {
    if (!sent.sessionId) return null
    // The event's `permission_mode` is in another program's words and names none of the modes; the rollout tells those.
    const event = { ...sent, hookInput: { ...sent.hookInput, permission_mode: undefined } }
    // The question reading goes first, because convertHookEvent would otherwise take the question
    // tools for common tool calls.
    if (event.event === 'PreToolUse') return questionSignalOf(event) ?? convertHookEvent(event)
    return (event.event === 'PostModelRequest' && modelRequestSignalOf(event)) || convertHookEvent(event)
  },
  firstHookWithFirstPrompt: true,
  heldResponses: {
    hidesDialog: true,
    previewToolCall({ toolName, toolInput, cwd }) {
      const command = textOf(recordOf(toolInput)?.command)
      // For `apply_patch` the command is the patch text itself. A patch in which no path is found
      // is shown like a shell command, with its text as the title.
      const paths = toolName === 'apply_patch' ? patchedPaths(command ?? '') : []
      if (paths.length > 0)
        return {
          title: `Edit ${paths.map((path) => shownPath(path, cwd)).join(', ')}`,
          kind: 'edit',
          locations: paths.map((path) => ({ path })),
          content: patchDiffs(command!),
        }
      return command ? { title: command, kind: 'execute' } : undefined
    },
  },
} satisfies AgentHooks
