import type { ListedTerminal } from '#common/terminal/calls.ts'
import {
  createProgramScheduler,
  isNewerForm,
  recordKeyOf,
  type ProgramItem,
  type ProgramSchedulerOptions,
} from './program-scheduler.ts'

interface Claim {
  recordKey: string
  claimId: number
}

/**
 * Follows the programs that run in terminals by themselves, and takes a terminal's notice back as soon as its program no
 * longer waits on that request. Agents in terminals are told of as sessions.
 */
export function createTerminalAttentionTracker(options: ProgramSchedulerOptions) {
  const scheduler = createProgramScheduler(options)
  /** What the program of each terminal has waited for without working in between. */
  const histories = new Map<string, Set<string>>()
  const claims = new Map<string, Claim>()
  let retracted = new Set<string>()
  let lastClaimId = 0

  function follow(terminals: readonly ListedTerminal[]): readonly ListedTerminal[] {
    const programs = terminals.filter(({ agentSessionId, exited }) => agentSessionId === undefined && !exited)
    const present = new Set(programs.map(({ id }) => id))
    const renewed = new Set<string>()
    for (const { id, reconnecting, programStatus } of programs) {
      if (reconnecting) continue
      const { headline } = programStatus
      if (headline?.state !== 'blocked') {
        histories.delete(id)
        continue
      }
      const key = recordKeyOf(headline)
      const history = histories.get(id) ?? new Set()
      histories.set(id, history)
      if (history.has(key)) continue
      const merged = [...history].find((known) => isNewerForm(known, headline))
      if (merged === undefined) renewed.add(id)
      else {
        history.delete(merged)
        const claim = claims.get(id)
        if (claim?.recordKey === merged) claim.recordKey = key
      }
      history.add(key)
    }
    for (const id of histories.keys()) if (!present.has(id)) histories.delete(id)
    for (const [id, { recordKey }] of claims) {
      if (!renewed.has(id) && histories.get(id)?.has(recordKey)) continue
      claims.delete(id)
      retracted.add(id)
    }
    return programs
  }

  return {
    observe: (terminals: readonly ListedTerminal[]) => scheduler.observe(follow(terminals)),
    takeDue: (terminals: readonly ListedTerminal[]) => scheduler.takeDue(follow(terminals)),
    nextDueAt: () => scheduler.nextDueAt(),
    charge: (item: ProgramItem) => scheduler.charge(item),
    noteReconnect: () => scheduler.noteReconnect(),
    /** The terminal's notice is about this request from now on. Answers nothing for an item that asks for nothing. */
    claimAttention({ kind, terminal, record }: ProgramItem): number | undefined {
      if (kind !== 'attention') return undefined
      lastClaimId += 1
      claims.set(terminal.id, { recordKey: recordKeyOf(record), claimId: lastClaimId })
      return lastClaimId
    },
    stillWanted({ kind, terminal }: ProgramItem, claimId: number | undefined): boolean {
      const claim = claims.get(terminal.id)
      return (
        kind === 'attention' &&
        claim?.claimId === claimId &&
        claim !== undefined &&
        histories.get(terminal.id)?.has(claim.recordKey) === true
      )
    },
    /** Each is answered once. */
    takeRetractedAttentionIds(): string[] {
      const ids = [...retracted]
      retracted = new Set()
      return ids
    },
  }
}
