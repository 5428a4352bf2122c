/*
 * Turns the summary of this window and the list of other machines into what the top bar shows,
 * with no state and no React. `commandCenterStatus` picks a single state for the field, and
 * `commandCenterTipRows` lists everything above zero for the tooltip. Both take an undefined
 * summary as not loaded yet. The types are unions by `state` or `kind`, so the drawing code can
 * switch on them.
 */
import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import type { WaitingMachine } from '#common/attention/other-windows.ts'
import type { Translator } from '#contract/messages/translator.ts'

export type AttentionShape = 'failed' | 'answer'
export type MachineIcon = 'monitor' | 'server'

export type CommandCenterChip = { count: number; words: string } & (
  | { kind: 'attention'; shape: AttentionShape }
  | { kind: 'unread' }
  | { kind: 'machines'; icon: MachineIcon }
)

/**
 * 'loading' declares `sentence` as undefined so that callers can read it without checking the
 * state first.
 */
export type CommandCenterStatus =
  | { state: 'loading'; sentence?: undefined }
  | { state: 'waiting'; chips: readonly CommandCenterChip[]; sentence: string }
  | { state: 'working'; count: number; words: string; sentence: string }
  | { state: 'quiet'; sentence: string }

export type CommandCenterTipRow = { label: string; count: number } & (
  | { kind: 'attention'; shape: AttentionShape }
  | { kind: 'unread' | 'working' }
  | { kind: 'machine'; icon: MachineIcon }
)

/**
 * Anything but 'failed' counts as 'answer', null included. That does no harm when nothing is
 * urgent, since both callers drop the entry at zero.
 */
const shapeOf = ({ urgent }: NeedsYouReport): AttentionShape => (urgent === 'failed' ? 'failed' : 'answer')
const machineName = ({ name }: WaitingMachine, t: Translator) => name ?? t('remote.chip.local')
const machineIcon = ({ remote }: WaitingMachine): MachineIcon => (remote === null ? 'monitor' : 'server')

/** What the middle of the top bar says. */
export function commandCenterStatus(
  summary: NeedsYouReport | undefined,
  machines: readonly WaitingMachine[],
  t: Translator,
): CommandCenterStatus {
  if (!summary) return { state: 'loading' }
  const { attention, count, working } = summary
  const chips: CommandCenterChip[] = []
  if (attention > 0) {
    const words = t('titleBar.commandCenter.needYou', { count: attention })
    chips.push({ kind: 'attention', shape: shapeOf(summary), count: attention, words })
  }
  // `count` covers both sorts: 5 in all with 3 that need the person leaves 2 unread.
  const unread = count - attention
  if (unread > 0) {
    chips.push({ kind: 'unread', count: unread, words: t('titleBar.commandCenter.unread', { count: unread }) })
  }
  const waiting = machines.reduce((sum, machine) => sum + machine.waiting, 0)
  // The first two are enough to tell none, one and several apart.
  const [machine, another] = machines
  if (machine && waiting > 0) {
    // One machine is named, several are only counted: 'box' with 2 and 'lab' with 1 give "3 on 2
    // machines" and the server icon. `machines.length` counts each entry, so the list should hold
    // only machines where something waits.
    const words = another
      ? t('titleBar.commandCenter.onMachines', { count: waiting, machines: machines.length })
      : t('titleBar.commandCenter.onMachine', { count: waiting, machine: machineName(machine, t) })
    chips.push({ kind: 'machines', icon: another ? 'server' : machineIcon(machine), count: waiting, words })
  }
  // Waiting wins over working. With 1 unread and 4 working the field says only "1 unread", and the
  // 4 are found in the tooltip.
  if (chips.length > 0) return { state: 'waiting', chips, sentence: chips.map(({ words }) => words).join(', ') }
  if (working > 0) {
    const words = t('titleBar.commandCenter.working', { count: working })
    return { state: 'working', count: working, words, sentence: words }
  }
  return { state: 'quiet', sentence: t('titleBar.commandCenter.none') }
}

/** The status row by row, with what works beside what waits. */
export function commandCenterTipRows(
  summary: NeedsYouReport | undefined,
  machines: readonly WaitingMachine[],
  t: Translator,
): CommandCenterTipRow[] | undefined {
  if (!summary) return undefined
  const { attention, count, working } = summary
  // The order here is the order in the tooltip. Machines get a row each, unlike the single chip
  // that adds them up.
  const rows: CommandCenterTipRow[] = [
    { kind: 'attention', shape: shapeOf(summary), label: t('titleBar.commandCenter.tip.needYou'), count: attention },
    { kind: 'unread', label: t('titleBar.commandCenter.tip.unread'), count: count - attention },
    { kind: 'working', label: t('titleBar.commandCenter.tip.working'), count: working },
    ...machines.map((machine) => {
      const label = machineName(machine, t)
      return { kind: 'machine', icon: machineIcon(machine), label, count: machine.waiting } as const
    }),
  ]
  // Rows at zero are dropped, so an empty result means that nothing waits or works, while
  // undefined means not known yet.
  return rows.filter((row) => row.count > 0)
}
