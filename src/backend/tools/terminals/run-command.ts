/*
 * Lets an agent start one of a repository's Run commands in a terminal of its task, at once or
 * after the user agrees. The handler resolves command and place, and goes straight to `start` when
 * nothing new would run or the command is marked as startable without asking. Otherwise it files
 * an approval request that carries the arguments. The executor of the same kind,
 * `terminal-command`, resolves those arguments afresh and compares the command's text with the one
 * in the request. Both paths end in `start`, so they answer with the same record.
 */
import { z } from 'zod'
import { errorMessage } from '#common/text/error-message.ts'
import { unknownPlace } from '../ports/creation/place-names.ts'
import type { RunTarget } from '../ports/terminals/terminal-port.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, badArgumentsSentence, defineExecutor } from '../server/gated.ts'
import { notAttached } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import type { TerminalToolPorts } from './terminal-ports.ts'

/**
 * The arguments as an approval request stores them. `runCommandId` is optional, so a request
 * without one still parses and is then refused by `recheck` and `execute`.
 */
const runArgs = z.object({
  runCommandId: z.string().optional(),
  place: z.string().optional(),
  command: z.string(),
  restart: z.boolean().optional(),
  focus: z.boolean().optional(),
})
type RunArgs = z.infer<typeof runArgs>

const commandGone = 'The Run command is no longer on the task.'

/**
 * The tool that starts a Run command. Agents start only commands that the person wrote, and only with the person's
 * approval.
 */
export function createRunCommandTool({ db, approvals, terminals }: TerminalToolPorts) {
  /** The target of a Run command, or a sentence that says how it differs from what the person was shown. */
  function checkTarget({ runCommandId = '', place, command }: RunArgs, requester: string): RunTarget | string {
    // A throw while resolving becomes the sentence it carries, so callers have two outcomes to
    // tell apart: an object is a target, a string is a refusal.
    try {
      const found = terminals.resolveRun(requester, { runCommand: typedId('command', runCommandId), place })
      if (found.kind !== 'found') {
        return found.kind === 'no-place' ? 'The place the user was asked about is no longer on the task.' : commandGone
      }
      // The id alone doesn't prove that this is what was shown, as the text behind it can change.
      // If the request holds `npm run dev` and the command now reads `npm run build`, nothing
      // starts.
      const isSame = found.target.command.command === command
      return isSame ? found.target : 'The Run command was changed since the user was asked about it.'
    } catch (err) {
      return errorMessage(err)
    }
  }

  async function start(requester: string, target: RunTarget, { restart = false, focus }: Partial<RunArgs>) {
    const run = await terminals.startRun(requester, target, { restart })
    if (run.kind === 'gone') throw new ToolError(commandGone)
    const id = typedId('terminal', run.terminalId)
    if (run.kind === 'still-stopping') {
      throw new ToolError(
        `The old run has not exited yet. Read ${id} with terminal_read until:"exit", then start it again.`,
      )
    }
    // Reached only after both refusals, so a terminal is shown only for a run that exists.
    if (focus) terminals.reveal(target.taskId, run.terminalId)
    const state = run.kind === 'started' ? { state: 'started' } : { state: 'running', alreadyRunning: true }
    return { id, name: run.name, ...state, hint: 'Read its output with terminal_read.' }
  }

  // Builds the error and leaves the throwing to the caller. The Set folds equal entries into one,
  // so a command that is listed for two places is named once.
  function unknownCommand(taskId: string, asked: string): ToolError {
    const known = new Set(
      terminals.listRunTargets(taskId).map(({ command }) => `${typedId('command', command.id)} (${command.name})`),
    )
    const advice = known.size > 0 ? `Pass one of these: ${[...known].join(', ')}.` : 'It has none: use your own shell.'
    return new ToolError(`Your task has no Run command ${JSON.stringify(asked)} there. ${advice}`, 'unknownId')
  }

  const tool = defineTool({
    name: 'terminal_run',
    description:
      "Starts one of a repository's Run commands (repo_get lists them), such as a dev server, in a terminal of your task that the user sees and that outlives your turn. Asks the user, unless they allowed that command. For any other command use your own shell.",
    inputSchema: {
      runCommand: z.string().describe('The Run command: command:… or its name.'),
      place: z.string().optional().describe('A worktree of your task: id, name or path. Default: the one you work in.'),
      restart: z.boolean().optional().describe('If it runs already, stop it and start it again.'),
      focus: z.boolean().optional().describe('Show the terminal to the user.'),
    },
    async handler({ runCommand, place, restart, focus }, { callerSessionId }) {
      const taskId = terminals.callerTask(callerSessionId)
      if (!taskId) throw notAttached()
      const found = terminals.resolveRun(callerSessionId, { runCommand, place })
      if (found.kind !== 'found') {
        throw found.kind === 'no-place' ? unknownPlace(db, taskId, place!, 'place') : unknownCommand(taskId, runCommand)
      }
      const { target } = found
      const { id: runCommandId, command, agentsStartWithoutAsking } = target.command
      // True only for a run that is up and not closing, when no restart is asked for: `start` then
      // merely reports it. With no run found the comparison is `undefined === false`, so the user
      // is asked unless the command's own setting says otherwise.
      const startsNothing = !restart && terminals.findRunning(target)?.closing === false
      if (startsNothing || agentsStartWithoutAsking === true) {
        return recordAnswer(await start(callerSessionId, target, { restart, focus }))
      }
      // The request holds the resolved id and place, not the words the agent passed, so the later
      // check looks at the same command and place that the user is shown.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'terminal-command',
          args: { runCommandId, place: target.place, command, restart, focus } satisfies RunArgs,
          preconditions: {},
          facts: { kind: 'terminal-command', command, placeName: target.placeName, reason: 'asks' },
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'terminal-command',
    args: runArgs,
    preconditions: z.unknown(),
    recheck(args, _preconditions, requester) {
      if (!terminals.callerTask(requester)) return notAttached().message
      if (!args.runCommandId) return 'Only a Run command can be started, and the request names none, so nothing ran.'
      const checked = checkTarget(args, requester)
      return typeof checked === 'string' ? checked : null
    },
    // Resolves the target again instead of relying on `recheck`, so the comparison of the
    // command's text holds for the very target that is started.
    async execute(args, requester) {
      const target = args.runCommandId ? checkTarget(args, requester) : badArgumentsSentence
      if (typeof target === 'string') throw new Error(target)
      return recordText(await start(requester, target, args))
    },
    // Any choice but `allow-command` has no effect here. A target that no longer matches comes
    // back as a string, so a command whose text has changed since is not allowed.
    applyChoice(choice, args, requester) {
      const target = choice === 'allow-command' && args.runCommandId ? checkTarget(args, requester) : undefined
      if (typeof target === 'object') terminals.allowCommand(target)
    },
  })

  return { tool, executor }
}
