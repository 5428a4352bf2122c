import { connectStages, type ConnectStage } from '#common/remote/connect-progress.ts'

const timingFields = {
  detecting: 'detectingMs',
  authenticating: 'authenticatingMs',
  probing: 'probingMs',
  downloading: 'downloadingMs',
  uploading: 'uploadingMs',
  extracting: 'extractingMs',
  starting: 'startingMs',
  'waiting-lock': 'waitingLockMs',
  tunneling: 'tunnelingMs',
  updating: 'updatingMs',
} as const satisfies Record<ConnectStage, string>

/** How long a connect attempt was in each stage; null for a stage that it never entered. */
export type ConnectStageTimings = Record<(typeof timingFields)[ConnectStage], number | null>

export function createStageTimer(now: () => number = Date.now) {
  /** Milliseconds per stage, in the order in which the stages were first entered. */
  const totals = new Map<ConnectStage, number>()
  let current: { stage: ConnectStage; since: number } | undefined

  function leave(at: number) {
    if (current) totals.set(current.stage, (totals.get(current.stage) ?? 0) + at - current.since)
    current = undefined
  }
  return {
    enter(stage: ConnectStage): void {
      if (current?.stage === stage) return
      const at = now()
      leave(at)
      if (!totals.has(stage)) totals.set(stage, 0)
      current = { stage, since: at }
    },
    finish(): { fields: ConnectStageTimings; summary: string } {
      leave(now())
      const rounded = [...totals].map(([stage, ms]) => [stage, Math.round(ms)] as const)
      return {
        fields: Object.fromEntries([
          ...connectStages.map((stage) => [timingFields[stage], null]),
          ...rounded.map(([stage, ms]) => [timingFields[stage], ms]),
        ]) as ConnectStageTimings,
        summary: rounded.map(([stage, ms]) => `${stage} ${ms}ms`).join(', '),
      }
    },
  }
}
