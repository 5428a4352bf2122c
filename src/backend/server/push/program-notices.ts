/*
 * Turns the status changes of programs in task terminals into notices, one per terminal. `note`
 * compares each reported state with the last one in `known`, withdraws a notice about a block that
 * is over, and raises a new one if the change is worth telling. `withdrawOver` does the same
 * clearing for notices that the schedule took over from the store, and relies on the states read
 * at creation.
 */
import { descriptors, type NoticeDescriptor } from '#common/attention/notice-rule.ts'
import type { ProgramState, ProgramStatus, ProgramStatusSummary } from '#common/terminal/program-status.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { NoticeSchedule } from './notice-schedule.ts'
import type { WordsFor } from './notice-words.ts'

interface ProgramNoticeOptions {
  schedule: NoticeSchedule
  wordsFor: WordsFor
  listTerminals: () => readonly (TerminalRecord & { programStatus: ProgramStatusSummary })[]
}

const keyPrefix = 'term:'

/**
 * How long a program's state must last before a notice is sent. If it changes sooner, somebody is at the keyboard, or
 * the state flickers.
 */
const quietPeriodMs = 10_000

function describeTransition(before: ProgramState | undefined, { state, kind }: ProgramStatus) {
  if (state === before) return undefined
  if (state === 'done') return descriptors.reply
  if (state === 'error') return descriptors.error
  // Coming to rest counts as a reply only after work: 'working' to 'idle' is told, 'blocked' to
  // 'idle' is not.
  if (state === 'idle' && before === 'working') {
    return { ...descriptors.reply, status: 'programStatus.state.idle' } satisfies NoticeDescriptor
  }
  if (state !== 'blocked') return undefined
  // A block without a kind, or of kind 'input', gets the general 'waiting' texts. Kind 'auth'
  // keeps its own.
  const blocker = kind && kind !== 'input' ? kind : 'waiting'
  return { ...descriptors[blocker], status: `notification.program.status.${blocker}` } satisfies NoticeDescriptor
}

/**
 * Sends a notice when a program in a task's terminal waits or has finished. For agents in terminals, their sessions do
 * that.
 */
export function createProgramNotices({ schedule, wordsFor, listTerminals }: ProgramNoticeOptions) {
  // The zero lies far in the past, so the first change of a program that was already there has no
  // quiet period to wait for.
  const known = new Map<string, { state: ProgramState | undefined; changedAt: number }>(
    listTerminals().map(({ id, programStatus }) => [id, { state: programStatus.headline?.state, changedAt: 0 }]),
  )

  function note({ terminalId, summary: { headline } }: { terminalId: string; summary: ProgramStatusSummary }) {
    const key = keyPrefix + terminalId
    const terminal = listTerminals().find(({ id }) => id === terminalId)
    if (!terminal) {
      known.delete(terminalId)
      return schedule.withdraw(key)
    }
    const before = known.get(terminalId)
    if (terminal.agentSessionId !== undefined || terminal.reconnecting || before?.state === headline?.state) return
    // Recorded before the checks below, so that states are tracked even while no device listens.
    known.set(terminalId, { state: headline?.state, changedAt: Date.now() })
    // A notice about a finished program stays when the program goes on. It gives way only to the
    // next notice of its terminal.
    if (schedule.find(key)?.kind === 'program-block') schedule.withdraw(key)

    const descriptor = headline && describeTransition(before?.state, headline)
    const words = descriptor && wordsFor(descriptor.category)
    if (!words || !terminal.taskId) return
    const program = cleanNoticeText(headline.app || headline.title || words.t('notification.program.unnamed'), 80)
    schedule.raise({
      key,
      kind: headline.state === 'blocked' ? 'program-block' : 'program-done',
      title: words.title(terminal.taskId, descriptor.status),
      body: cleanNoticeText(words.t('notification.push.programIn', { program, terminal: terminal.label })),
      icon: descriptor.icon,
      target: { taskId: terminal.taskId, terminalId },
      // Checked when a delayed notice falls due. If the program has moved on by then, the schedule
      // drops it unsent.
      isCurrent: () => known.get(terminalId)?.state === headline.state,
      notBefore: (before?.changedAt ?? 0) + quietPeriodMs,
    })
  }

  return {
    note,
    /** Withdraws notices about programs that continued while no back end was running. */
    withdrawOver() {
      // A terminal that no longer exists has no known state, so its notice is withdrawn too.
      const isBlocked = (id: string) => known.get(id)?.state === 'blocked'
      for (const key of schedule.listKeys(keyPrefix))
        if (!isBlocked(key.slice(keyPrefix.length))) schedule.withdraw(key)
    },
  }
}
