import { connectStages, type ConnectStage } from '#common/remote/connect-progress.ts'

type Field<Stage extends string> = Stage extends `${infer Head}-${infer Tail}`
  ? `${Head}${Capitalize<Tail>}Ms`
  : `${Stage}Ms`

/** How long a connect was in each stage; null for one that it never came to. */
export type ConnectStageTimings = Record<Field<ConnectStage>, number | null>

const fieldOf = (stage: ConnectStage) =>
  `${stage.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase())}Ms` as Field<ConnectStage>

export function createStageTimer(now: () => number = Date.now) {
  /** In the order in which they were first entered. */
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
          ...connectStages.map((stage) => [fieldOf(stage), null]),
          ...rounded.map(([stage, ms]) => [fieldOf(stage), ms]),
        ]) as ConnectStageTimings,
        summary: rounded.map(([stage, ms]) => `${stage} ${ms}ms`).join(', '),
      }
    },
  }
}
