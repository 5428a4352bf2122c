import { terminalName, type ListedTerminal } from '#common/terminal/calls.ts'
import { programStates, type ProgramState } from '#common/terminal/program-status.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './rows.module.css'

type TerminalShape = 'command' | 'shell'

/** Terminals of a task that are of one kind and in one state. */
export interface TerminalChip {
  shape: TerminalShape
  tone: ProgramState
  count: number
  /** Null when there are several. */
  only: ListedTerminal | null
}

/** The most pressing first. */
const toneOrder = ['blocked', 'error', 'working', 'done', 'idle'] as const satisfies (typeof programStates)[number][]

/** A program that says nothing of itself simply works. */
const toneOf = ({ programStatus: { headline } }: ListedTerminal): ProgramState => headline?.state ?? 'working'

export function terminalCommandChips(terminals: readonly ListedTerminal[]): TerminalChip[] {
  const chips = new Map<string, TerminalChip>()
  for (const terminal of terminals) {
    const shape = terminal.kind === 'command' ? 'command' : 'shell'
    const tone = toneOf(terminal)
    const known = chips.get(`${shape} ${tone}`)
    chips.set(`${shape} ${tone}`, { shape, tone, count: (known?.count ?? 0) + 1, only: known ? null : terminal })
  }
  const rank = ({ shape, tone }: TerminalChip) => toneOrder.indexOf(tone) * 2 + Number(shape === 'command')
  return [...chips.values()].toSorted((one, other) => rank(one) - rank(other))
}

/** A shell that waits for a command is nothing that runs. */
const counts = ({ agentSessionId, exited, foreground, kind, programStatus }: ListedTerminal) =>
  !exited && !agentSessionId && (kind === 'command' || foreground !== undefined || programStatus.headline !== undefined)

export interface TaskTerminals {
  /** The oldest first. */
  entries: readonly ListedTerminal[]
  /** The one that matters most. */
  leadId: string
}

/** Finds what runs in the terminals of each task, by its id. */
export function terminalsByTask(terminals: readonly ListedTerminal[]): ReadonlyMap<string, TaskTerminals> {
  const byTask = Map.groupBy(
    terminals.filter((terminal) => terminal.taskId && counts(terminal)),
    ({ taskId }) => taskId!,
  )
  const age = ({ createdAt, id }: ListedTerminal) => `${createdAt} ${id}`
  return new Map(
    [...byTask].map(([taskId, own]) => {
      const entries = own.toSorted((one, other) => Number(age(one) > age(other)) - Number(age(one) < age(other)))
      const lead = entries.reduce((best, next) =>
        toneOrder.indexOf(toneOf(next)) <= toneOrder.indexOf(toneOf(best)) ? next : best,
      )
      return [taskId, { entries, leadId: lead.id }]
    }),
  )
}

/** What runs in the terminals of a task, each kind as one mark. */
export function CommandChips({ terminals }: { terminals: readonly ListedTerminal[] }) {
  const t = useTranslation()
  return terminalCommandChips(terminals).map(({ shape, tone, count, only }) => {
    const label = only ? terminalName(only) : t(`dashboard.row.${shape}s`, { count })
    return (
      <OptionalTooltip key={`${shape} ${tone}`} content={label}>
        <span role="img" aria-label={label} className={styles.command}>
          <CommandChipGlyph shape={shape} tone={tone} />
          {count > 1 && count}
        </span>
      </OptionalTooltip>
    )
  })
}

const CommandChipGlyph = ({ shape, tone }: Pick<TerminalChip, 'shape' | 'tone'>) => (
  <span aria-hidden data-tone={tone} className={mergeClassNames(styles.glyph, tone === 'working' && styles.pulsing)}>
    {shape === 'shell' ? (
      <span className={styles.shell} />
    ) : (
      <svg width="9" height="10" viewBox="0 0 9 10" fill="currentColor">
        <path d="M1.5 1.2 Q1 0.9 1 1.5 V8.5 Q1 9.1 1.5 8.8 L8 5.4 Q8.5 5 8 4.6 Z" />
      </svg>
    )}
  </span>
)
