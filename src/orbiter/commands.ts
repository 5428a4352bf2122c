/*
 * Turns one line from a back end into a typed command, or throws a `CommandError`. The line is
 * parsed as JSON, its `t` picks an entry of `checks`, and that entry judges the other fields. The
 * parsed frame itself is returned, so a field that no check looks at, such as `probe` of a hello,
 * arrives unverified and its reader has to test it.
 */
import type { OrbiterCommand } from '#common/orbiter/frames.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isCount, isOptional, isText } from '#common/json/checks.ts'
import { isSize } from '#common/orbiter/checks.ts'

const isMark = (value: unknown) => isRecord(value) && isCount(value.epoch) && isCount(value.line)

const isLaunch = (launch: unknown) =>
  isRecord(launch) &&
  Array.isArray(launch.argv) &&
  launch.argv.length > 0 &&
  launch.argv.every(isText) &&
  isText(launch.cwd) &&
  isRecord(launch.env) &&
  Object.values(launch.env).every(isText) &&
  isOptional(launch.pty, (pty) => isRecord(pty) && isSize(pty.cols) && isSize(pty.rows))

/** What every command must hold. An ordered action may hold anything: its producer is told what is wrong with it. */
const checks: Record<OrbiterCommand['t'], (frame: JsonRecord) => boolean> = {
  hello: ({ token }) => isText(token),
  spawn: ({ launch }) => isLaunch(launch),
  stop: () => true,
  attach: ({ fromRx, fromTx, fromStderr }) => isCount(fromRx) && isCount(fromTx) && isOptional(fromStderr, isCount),
  // `HostedAgent` ends what it writes with a line break, so one inside the text would reach the
  // agent as two messages.
  send: ({ line }) => isText(line) && !/[\r\n]/.test(line),
  ack: ({ rx, tx, stderr }) => isCount(rx) && isCount(tx) && isOptional(stderr, isCount),
  mcp_upstream: ({ port }) => port === null || isSize(port),
  process_list: ({ id }) => isCount(id),
  pty_attach: ({ heldThrough }) => isOptional(heldThrough, isCount),
  pty_input: ({ b64 }) => isText(b64),
  pty_resize: ({ cols, rows }) => isSize(cols) && isSize(rows),
  pty_action: ({ producerId, seq, action }) => isText(producerId) && isCount(seq) && isRecord(action),
  pty_screen: ({ id }) => isCount(id),
  pty_text: ({ id, rows, after }) => isCount(id) && isCount(rows) && isOptional(after, isMark),
  pty_wait: ({ id, needle, from }) => isCount(id) && isText(needle) && needle !== '' && isOptional(from, isMark),
  pty_hangup: () => true,
}

export class CommandError extends Error {}

export function parseCommand(line: string): OrbiterCommand {
  let frame: unknown
  try {
    frame = JSON.parse(line)
  } catch {
    throw new CommandError('a line is no JSON')
  }
  // Without `Object.hasOwn`, a `t` of "toString" would find the function that every object
  // inherits and pass for a known kind.
  const kind =
    isRecord(frame) && isText(frame.t) && Object.hasOwn(checks, frame.t) ? (frame.t as OrbiterCommand['t']) : null
  // A known kind is named in the error, as in "a send is not valid"; anything else is just "a
  // frame".
  if (!kind || !checks[kind](frame as JsonRecord)) throw new CommandError(`a ${kind ?? 'frame'} is not valid`)
  return frame as OrbiterCommand
}
