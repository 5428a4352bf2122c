/*
 * Follows forked threads back through the rollouts they came from, to find the turn of a message
 * or to check where a fork was cut. scanFork reads one rollout up to a bound and notes what its
 * last turn holds. Its two callers go from thread to thread with it, each time taking the next
 * thread and bound from the history base just found. `locate` turns a thread id into a path, or
 * null.
 */
import { finiteNumberOf, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readFileLines } from '#backend/foundation/files/file-lines.ts'
import { completedItemOf, eventOf, payloadOf } from './records.ts'

/**
 * The start of a forked thread: its rollout holds no copy of the history, but names the thread that it came from, and
 * how much of that counts.
 */
interface ForkBase {
  threadId: string
  /**
   * With 40, the record with ordinal 39 still counts and the one with 40 doesn't.
   */
  endOrdinalExclusive: number
}

/**
 * What one pass over a rollout found. The three flags in `newTurn` start afresh with each turn, so
 * in the end they describe the last one; the other members outlast a turn.
 */
interface ForkScan {
  turnStarted: boolean
  cutInLastTurn: boolean
  userAfterCut: boolean
  userInput: boolean
  historyBase: ForkBase | null
  /** The turn that holds the message which is looked for. */
  turnOfMessage?: string
}

type Locate = (threadId: string, cwd: string) => Promise<string | null>

/**
 * findTurnOfMessage remembers no visited threads, so this is what ends its walk if the links form
 * a circle.
 */
const chainLimit = 64
const newTurn = { cutInLastTurn: false, userAfterCut: false, userInput: false }

/**
 * Both parts are needed. The ordinal is compared with undefined because zero is a valid bound.
 */
function forkBaseOf(meta: JsonRecord): ForkBase | null {
  const { thread_id, end_ordinal_exclusive } = recordOf(meta.history_base) ?? {}
  const [threadId, endOrdinalExclusive] = [textOf(thread_id), finiteNumberOf(end_ordinal_exclusive)]
  return threadId && endOrdinalExclusive !== undefined ? { threadId, endOrdinalExclusive } : null
}

async function scanFork(path: string, messageId: string, bound?: number): Promise<ForkScan | 'unreadable'> {
  const scan: ForkScan = { turnStarted: false, ...newTurn, historyBase: null }
  let stop: 'bound' | 'unreadable' | undefined
  let turnId: string | undefined
  const take = (line: string) => {
    // Once stopped, the remaining lines still arrive but are neither parsed nor counted.
    const record = stop ? undefined : recordOf(parseJson(line))
    if (!record) return
    // Handled before the bound, so that the history base is found whatever the ordinal of this
    // record.
    if (record.type === 'session_meta') return void (scan.historyBase = forkBaseOf(recordOf(record.payload) ?? {}))
    if (bound !== undefined) {
      // Under a bound, a record without an ordinal can't be placed before or after the cut, so the
      // whole scan counts as unreadable.
      stop = typeof record.ordinal !== 'number' ? 'unreadable' : record.ordinal >= bound ? 'bound' : undefined
      if (stop) return
    }
    const [start, item] = [eventOf(record, 'task_started'), payloadOf(record, 'response_item')]
    if (start) {
      Object.assign(scan, newTurn, { turnStarted: true })
      turnId = textOf(start.turn_id)
    } else if (item?.type === 'message' && item.id === messageId) {
      Object.assign(scan, { cutInLastTurn: true, turnOfMessage: turnId })
    } else if (eventOf(record, 'user_message') ?? completedItemOf(record, 'UserMessage')) {
      // Input before the message leaves `userAfterCut` false; input after it, in the same turn,
      // sets it.
      Object.assign(scan, { userInput: true, userAfterCut: scan.cutInLastTurn })
    }
  }
  const { status } = await readFileLines(path, take, { capBytes: Infinity })
  return status !== 'ok' || stop === 'unreadable' ? 'unreadable' : scan
}

/** The turn that holds a message, in the thread or in one that it was forked from. */
export async function findTurnOfMessage(threadId: string, messageId: string, cwd: string, locate: Locate) {
  // The first thread has no bound and is read to its end.
  let next: Partial<ForkBase> | null = { threadId }
  for (let hops = 0; next && hops < chainLimit; hops++) {
    const path = await locate(next.threadId!, cwd)
    const scan: ForkScan | 'unreadable' = path
      ? await scanFork(path, messageId, next.endOrdinalExclusive)
      : 'unreadable'
    if (scan === 'unreadable') break
    if (scan.turnOfMessage) return scan.turnOfMessage
    next = scan.historyBase
  }
  return undefined
}

/** Whether a fork really ends with the turn that holds the message. */
export async function verifyFork(
  { forkId, cwd, messageId }: { forkId: string; cwd: string; messageId: string },
  locate: Locate,
): Promise<{ ok: true } | { ok: false; reason: string }> {
  const refuse = (reason: string) => ({ ok: false as const, reason })
  const path = await locate(forkId, cwd)
  if (!path) return refuse('the fork transcript was not found')
  let last = await scanFork(path, messageId)
  let base = last === 'unreadable' ? null : last.historyBase
  let inputSeen = false
  const visited = new Set<string>()
  while (base) {
    // A thread met twice would make the walk endless, so it is refused, as is a chain that is too
    // long.
    if (visited.has(base.threadId) || visited.size >= chainLimit) {
      return refuse('the fork source transcripts do not form a chain')
    }
    visited.add(base.threadId)
    const source = await locate(base.threadId, cwd)
    if (!source) return refuse('the fork source transcript was not found')
    last = await scanFork(source, messageId, base.endOrdinalExclusive)
    // The last turn lies in the first source that started one, or in the one with no base; the
    // walk ends there.
    if (last === 'unreadable' || last.turnStarted || !last.historyBase) break
    // Input in a source without a turn of its own comes after the part it inherited, so the fork
    // would carry it along.
    inputSeen ||= last.userInput
    // The tighter bound holds for the next thread: a fork cut at 30, from a source that was itself
    // cut at 50, reads up to 30.
    const endOrdinalExclusive: number = Math.min(base.endOrdinalExclusive, last.historyBase.endOrdinalExclusive)
    base = { threadId: last.historyBase.threadId, endOrdinalExclusive }
  }
  if (last === 'unreadable') return refuse('the fork transcript could not be read')
  if (!last.cutInLastTurn) return refuse('the fork does not end in the turn holding the requested message')
  // The fork passes if no input follows the message, neither in its turn nor in a thread passed on
  // the way.
  return last.userAfterCut || inputSeen ? refuse('the fork kept input sent after the requested message') : { ok: true }
}
