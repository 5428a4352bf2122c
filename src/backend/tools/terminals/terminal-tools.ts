/*
 * Gives agents the tools to list, read and stop terminals, and adds the one that starts Run
 * commands. List and read build their rows with `toRow`, while read and stop first pass
 * `requireTerminal`, which looks a terminal up on behalf of the calling session. A stop runs at
 * once for a terminal that the caller opened, and otherwise becomes an approval request that
 * records what ran there. `stopExecutor` compares that record with the terminal as it is later,
 * and ends in the same `stopTerminal` as the direct path.
 */
import { basename } from 'node:path'
import { z } from 'zod'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { listTaskPlaces } from '#backend/tasks/places/task-places.ts'
import { placeName, readRepoNames } from '../ports/creation/place-names.ts'
import { listAnswer, recordAnswer, recordText, textAnswer } from '../server/answers.ts'
import { approvalToolResult, badArgumentsSentence, defineExecutor } from '../server/gated.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { maxWaitSeconds } from '../server/waiting.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { cutReadPage, readLineCursor, writeLineCursor } from './read-pages.ts'
import { createRunCommandTool } from './run-command.ts'
import type { TerminalToolPorts } from './terminal-ports.ts'

const terminalIdArgument = z.string().describe('The terminal (terminal:…), from terminal_list.')
/**
 * `max` shortens a larger wish instead of refusing it: `lines: 5000` reads 1000.
 */
const lineLimits = { default: 100, max: 1000 }

/**
 * `exited` wins over `closing`, so a terminal with both flags counts as exited.
 */
const stateOf = ({ exited, closing }: ListedTerminal) => (exited ? 'exited' : closing ? 'closing' : 'running')

export function createTerminalTools(ports: TerminalToolPorts): ToolFamily {
  const { db, approvals, terminals } = ports

  // Whatever makes `find` come back empty gives the same error, which points the agent to
  // `terminal_list`.
  function requireTerminal(callerSessionId: string, argument: string) {
    const { raw } = parseToolId(argument, 'terminal', 'terminalId')
    const found = terminals.find(callerSessionId, raw)
    if (!found) throw unknownId('terminal', raw, 'terminal_list')
    return found
  }

  function toRow(terminal: ListedTerminal, screen?: string) {
    const { id, label, kind, taskId, worktreeId, repoId, commandId, agentSessionId, openedBySessionId } = terminal
    // Some places have no `worktreeId`, hence the `in` check. Without a match the row falls back
    // to the last folder of the worktree's path, so `/work/app-2` gives `app-2`.
    const place = listTaskPlaces(db, taskId!).find((one) => 'worktreeId' in one && one.worktreeId === worktreeId)
    // Without a headline `state` is undefined, and `programStatus` as a whole is then undefined
    // too.
    const { state, kind: blockedOn, progress, msg } = terminal.programStatus.headline ?? {}
    return {
      id: typedId('terminal', id),
      name: label,
      kind: agentSessionId ? 'agent' : kind,
      place: place ? placeName(place, readRepoNames(db)) : basename(terminal.worktreePath),
      state: stateOf(terminal),
      screen,
      foreground: terminal.foreground,
      programStatus: state && { state, blockedOn, progress, message: msg },
      openedBy: openedBySessionId ? typedId('session', openedBySessionId) : 'user',
      commandId: commandId && typedId('command', commandId),
      commandName: commandId && db.listRepoCommands(repoId).find((command) => command.id === commandId)?.name,
      ...(terminal.exited && { exitCode: terminal.exitCode, exitSignal: terminal.exitSignal }),
    }
  }

  const list = defineTool({
    name: 'terminal_list',
    description: "Lists a task's terminals: the user's shells, Run commands and agents.",
    readOnly: true,
    inputSchema: { taskId: taskIdArgument },
    async handler(args, { callerSessionId }) {
      const taskId = resolveTaskId(db, callerSessionId, args.taskId)
      if (!terminals.maySee(callerSessionId, taskId)) {
        throw new ToolError(
          `${typedId('task', taskId)} is outside your family, so you can't see its terminals. Ask the user.`,
        )
      }
      // The reads run side by side, and `Promise.all` keeps the order of the list. One line is
      // enough, since only the page's `screen` is used.
      const rows = terminals.list(taskId).map(async (terminal) => {
        // It may be closed before it answers.
        const page = await terminals.read(terminal.id, { lines: 1 }).catch(() => undefined)
        return toRow(terminal, page?.screen)
      })
      return listAnswer({ total: rows.length }, await Promise.all(rows))
    },
  })

  const read = defineTool({
    name: 'terminal_read',
    description:
      "Reads a terminal's last lines, or what came after a cursor; with until it waits first. Answers a record, then the text.",
    readOnly: true,
    inputSchema: {
      terminalId: terminalIdArgument,
      cursor: z.string().optional().describe('The `next` of an earlier read, for what came since.'),
      lines: z
        .int()
        .min(1)
        .optional()
        .describe(`How many lines (default ${lineLimits.default}, at most ${lineLimits.max}).`),
      until: z
        .enum(['exit', 'match', 'prompt', 'quiet'])
        .optional()
        .describe("Wait for the program's exit, the text in match, the shell's prompt, or two seconds of silence."),
      match: z.string().min(1).optional().describe('Plain text to wait for, after the cursor or in the last lines.'),
      waitSeconds: z
        .number()
        .min(0)
        .optional()
        .describe(`How long until waits (default 30, at most ${maxWaitSeconds}).`),
    },
    // With `match` alone, `until` becomes `match`. With neither, it stays undefined and the read
    // doesn't wait.
    async handler({ terminalId, cursor, match, until = match && 'match', waitSeconds = 30, ...args }, call) {
      const { callerSessionId, signal } = call
      const before = requireTerminal(callerSessionId, terminalId)
      // Refuses one half without the other: `until:"exit"` with a text compares false with true,
      // and `until:"match"` without a text compares true with false.
      if ((until === 'match') !== (match !== undefined)) throw badArgument('Pass match and until:"match" together.')
      const afterLine = cursor === undefined ? undefined : readLineCursor(cursor)
      const request = { lines: Math.min(args.lines ?? lineLimits.default, lineLimits.max), afterLine }

      let waited: string | undefined
      if (until) {
        // What a server printed before the agent came to look counts too.
        const from = afterLine ?? (match ? (await terminals.read(before.id, request)).firstLine : undefined)
        // Capped in seconds, then turned into milliseconds. A longer wish is shortened, not
        // refused.
        const timeoutMs = Math.min(waitSeconds, maxWaitSeconds) * 1000
        waited = await terminals
          .wait(before.id, { until, match, afterLine: from, timeoutMs, signal })
          .catch((err: unknown) => {
            // An abort during the wait is an outcome to report as `waited`, and the code goes on
            // to the read. Other errors are passed on.
            if (signal.aborted) return 'interrupted'
            throw err
          })
      }
      // The terminal may have gone during the wait, so it is looked up again before the read. The
      // answer then rests on `before`, which still holds its id and name.
      if (!terminals.find(callerSessionId, before.id)) {
        return recordAnswer({ id: typedId('terminal', before.id), name: before.label, state: 'closed' })
      }
      const page = await terminals.read(before.id, request)
      // Text and `next` come from the same cut, so the cursor belongs to the text that is
      // answered. The second argument is true only for a read after a cursor on the normal screen.
      const { text, next, truncated } = cutReadPage(page, afterLine !== undefined && page.screen === 'normal')
      // Looked up once more, so that the row tells the state after the wait and the read. If the
      // terminal is gone by now, the earlier record stands in.
      const row = toRow(terminals.find(callerSessionId, before.id) ?? before, page.screen)
      return textAnswer(
        `${recordText({ ...row, waited, next: writeLineCursor(next), truncated: truncated || undefined })}\n${text}`,
      )
    },
  })

  // `close` decides both what the port is told and which state is reported. The record is made
  // only after `stop` has resolved, so a failed stop reports no success.
  async function stopTerminal({ id, label }: ListedTerminal, close: boolean) {
    await terminals.stop(id, close)
    return { id: typedId('terminal', id), name: label, state: close ? 'closed' : 'stopped' }
  }

  const stop = defineTool({
    name: 'terminal_stop',
    description: 'Ends what runs in a terminal. Asks the user, unless you started it.',
    inputSchema: {
      terminalId: terminalIdArgument,
      close: z.boolean().optional().describe('Remove the terminal too. Default: it stays, with its output.'),
    },
    async handler({ terminalId, close = false }, { callerSessionId }) {
      const terminal = requireTerminal(callerSessionId, terminalId)
      // The null default matters for the request below: the executor's schema takes a null
      // `foreground`, but not a missing one.
      const { id, label: name, exited, incarnation, foreground = null } = terminal
      const isOwn = terminal.openedBySessionId === callerSessionId
      // Comes before the check of ownership, so even the session that opened an agent's terminal
      // can't end it here.
      if (terminal.agentSessionId) {
        const session = typedId('session', terminal.agentSessionId)
        throw new ToolError(`${typedId('terminal', id)} runs the agent of ${session}. End that with session_archive.`)
      }
      // An exited terminal has nothing left to end, so nobody is asked. Only the caller's own
      // terminal goes on, and only with `close`, which still has the terminal itself to remove.
      if (exited && !(close && isOwn))
        return recordAnswer({ id: typedId('terminal', id), name, state: 'exited', unchanged: true })
      if (isOwn) return recordAnswer(await stopTerminal(terminal, close))
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'terminal-stop',
          args: { terminalId: id, close },
          preconditions: { terminal: { terminalId: id, incarnation, foreground } },
          facts: { kind: 'terminal-stop', name, ...(foreground && { text: foreground }) },
        }),
      )
    },
  })

  const stopExecutor = defineExecutor({
    kind: 'terminal-stop',
    args: z.object({ terminalId: z.string(), close: z.boolean() }),
    preconditions: z.object({
      terminal: z.object({ terminalId: z.string(), incarnation: z.string(), foreground: z.string().nullable() }),
    }),
    // Gives the first reason why the request no longer fits, or null if it still does. The two ids
    // must agree, or the preconditions would describe another terminal than the one to be stopped.
    recheck({ terminalId }, { terminal: seen }, requester) {
      if (seen.terminalId !== terminalId) return badArgumentsSentence
      const terminal = terminals.find(requester, terminalId)
      if (!terminal) return 'The terminal is gone.'
      if (terminal.exited) return 'The terminal has exited.'
      if (terminal.agentSessionId) return 'The terminal now runs an agent.'
      if (terminal.incarnation !== seen.incarnation) return 'The terminal was started anew since you asked.'
      // A missing and a null foreground both read as the shell prompt, so they compare as equal.
      // If `vim` was in front and nothing is now, the texts differ and the stop is refused.
      const [before, now] = [seen, terminal].map(({ foreground }) => foreground ?? 'the shell prompt')
      return before === now ? null : `The program in front of the terminal changed from ${before} to ${now}.`
    },
    execute: async ({ terminalId, close }, requester) =>
      recordText(await stopTerminal(requireTerminal(requester, terminalId), close)),
  })

  const run = createRunCommandTool(ports)
  return { tools: [list, read, run.tool, stop], executors: [run.executor, stopExecutor] }
}
