import { recordOf, textOf } from '#common/json/read.ts'
import { emitUpdate, publishState } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { findModelOption, nameOfValue } from '#common/agents/selection/config-options.ts'

/** Reads from a turn's metadata which model answers, and tells the user when the model has changed. */
export function observeTurnModel(session: ChatSession, meta: unknown, at: number): void {
  const report = session.initializedAdapter.resolvedModelReport
  const facts = recordOf(meta)
  const model = report && textOf(facts?.[report.turnModelMetaKey])
  if (!model || model === session.turnModelId) return
  const origin = facts?.[report.originMetaKey]
  const originKind = textOf(recordOf(origin)?.kind) ?? textOf(origin)
  if (originKind && report.autonomousOriginKinds.includes(originKind)) return
  // Somebody picked a model while the turn ran, so this is the one before.
  if (session.modelPickGeneration !== session.turnStartModelPickGeneration) return

  const before = session.turnModelId
  session.turnModelId = model
  if (before) {
    const option = findModelOption(session.configOptions)
    const names = [before, model].map((id) => nameOfValue(option, id))
    const [from, to] = (names[0] === names[1] ? [before, model] : names) as [string, string]
    emitUpdate(
      session,
      {
        type: 'status',
        state: session.state,
        message: `Model changed from ${from} to ${to}.`,
        notice: { kind: 'turn_model_changed', from, to },
      },
      at,
    )
  }
  publishState(session)
}
