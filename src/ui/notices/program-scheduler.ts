import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'

/** Something that a program in a terminal is to be told of. */
export interface ProgramItem {
  /** `attention`: it waits for the person. `completion`: it has finished. */
  kind: 'attention' | 'completion'
  terminal: ListedTerminal
  record: ProgramStatusRecord
}

/** Tells one request of a program from the next, however often the program repeats it. */
export const recordKeyOf = ({ id, app, kind, title, msg }: ProgramStatusRecord): string =>
  JSON.stringify([id, app ?? '', kind ?? '', title ?? '', msg ?? ''])

/** The program says more of the request with this key. */
export function isNewerForm(known: string, record: ProgramStatusRecord): boolean {
  const [knownId, knownApp, knownKind, knownTitle, knownMsg] = JSON.parse(known) as string[]
  const [id, app, kind, title, msg] = JSON.parse(recordKeyOf(record)) as string[]
  const isSameSource = knownId === id && knownApp === app && knownKind === kind
  return isSameSource && title!.startsWith(knownTitle!) && msg!.startsWith(knownMsg!)
}

export interface ProgramSchedulerOptions {
  now: () => number
  /** Whoever sits at the terminal answers within this time, and needs no notice. */
  attentionDelayMs: number
  /** What took less has somebody in front of it. */
  minWorkMs: number
  /** A terminal is quiet for so long after a notice, unless it waits. */
  quietMs: number
}

export const programSchedule = { now: Date.now, attentionDelayMs: 3_000, minWorkMs: 10_000, quietMs: 10_000 }

interface TrackedProgram {
  state: string | undefined
  key: string
  since: number
  /** When it began to work, for as long as it does. */
  workingSince: number | undefined
  due: { at: number; kind: ProgramItem['kind'] } | undefined
  quietUntil: number
}

/** Decides when a program's state is worth a notice. What it was at first sight is no news. */
export function createProgramScheduler({ now, attentionDelayMs, minWorkMs, quietMs }: ProgramSchedulerOptions) {
  let programs = new Map<string, TrackedProgram>()
  let isCatchingUp = false

  function track(known: TrackedProgram | undefined, { programStatus: { headline } }: ListedTerminal): TrackedProgram {
    const { state } = headline ?? {}
    const key = headline?.state === 'blocked' ? recordKeyOf(headline) : ''
    const at = now()
    const workingSince = state === 'working' ? (known?.workingSince ?? at) : undefined
    const isSameRequest =
      known?.state === 'blocked' && headline?.state === 'blocked' && isNewerForm(known.key, headline)
    if (known && known.state === state && (known.key === key || isSameRequest)) return { ...known, key, workingSince }
    const next = { state, key, since: at, workingSince, due: undefined, quietUntil: known?.quietUntil ?? 0 }
    if (!known || isCatchingUp) return next
    if (state === 'blocked') return { ...next, due: { at: at + attentionDelayMs, kind: 'attention' } }
    const hasEnded = state === 'done' || state === 'error' || state === 'idle'
    const hasWorked = known.workingSince !== undefined && at - known.workingSince >= minWorkMs
    if (!hasEnded || !hasWorked) return next
    return { ...next, due: { at: Math.max(at, next.quietUntil), kind: 'completion' } }
  }

  function takeDue(terminals: readonly ListedTerminal[]): ProgramItem[] {
    return terminals.flatMap((terminal) => {
      const program = programs.get(terminal.id)
      const record = terminal.programStatus.headline
      if (!program?.due || program.due.at > now() || !record) return []
      const { kind } = program.due
      program.due = undefined
      return [{ kind, terminal, record }]
    })
  }

  return {
    /** Takes the terminals as they are now, and answers what is due. */
    observe(terminals: readonly ListedTerminal[]): ProgramItem[] {
      programs = new Map(
        terminals.map((terminal) => {
          const known = programs.get(terminal.id)
          return [terminal.id, known && terminal.reconnecting ? known : track(known, terminal)]
        }),
      )
      isCatchingUp = false
      return takeDue(terminals)
    },
    takeDue,
    nextDueAt(): number | undefined {
      const times = [...programs.values()].flatMap(({ due }) => (due ? [due.at] : []))
      return times.length > 0 ? Math.min(...times) : undefined
    },
    /** The person is told of it now. */
    charge({ terminal }: ProgramItem): void {
      const program = programs.get(terminal.id)
      if (program) program.quietUntil = now() + quietMs
    },
    /** What changed while the page was cut off is old by now. */
    noteReconnect(): void {
      isCatchingUp = true
    },
  }
}
