import { textOf } from '#common/json/read.ts'
import type { BlockKind, BlockRow, TurnRow } from '../store/rows.ts'
import type { InsightsEvent } from './events.ts'
import type { SessionFact, SessionFacts } from './session-facts.ts'
import { countOf } from './tool-calls.ts'
import { isCostBaseline } from './turn-costs.ts'
import { turnInEffect } from './turns.ts'

/** How far apart hooks and transcripts may time the same moment. */
const toleranceMs = 2000

/** Makes turns for a session of which nothing is known but what its hooks reported. */
export function turnsFromHookFacts(
  sessionId: string,
  { hooks, statuses }: Pick<SessionFacts, 'hooks' | 'statuses'>,
): InsightsEvent[] {
  const events: InsightsEvent[] = []
  let turnKey = 0
  let isOpen = false
  let lastFactAt: number | null = null

  function end(at: number | null, implicit: boolean) {
    if (isOpen) events.push({ type: 'turn', phase: 'end', sessionId, turnKey, at, ...(implicit && { implicit }) })
    isOpen = false
  }

  const isHook = new Set(hooks)
  for (const fact of [...hooks, ...statuses].toSorted((one, other) => one.at - other.at)) {
    const type = isHook.has(fact) ? fact.value.type : undefined
    if (type === 'prompt_submitted') {
      end(lastFactAt, true)
      turnKey += 1
      isOpen = true
      lastFactAt = null
      events.push({ type: 'turn', phase: 'start', sessionId, turnKey, at: fact.at, source: 'hooks' })
      continue
    }
    if (type === 'idle' || type === 'turn_interrupted') end(fact.at, false)
    else if (type === 'session_end') end(fact.at, true)
    lastFactAt = fact.at
  }
  return events
}

const blockKinds: Record<string, BlockKind> = {
  permission_request: 'permission',
  agent_question: 'question',
  question_notice: 'question',
}

/** What the person has answered, as far as that follows from why the agent stopped waiting. */
const outcomesOfClearing: Record<string, string> = {
  activity: 'allow',
  permission_denied: 'reject',
  idle: 'cancelled',
  turn_interrupted: 'cancelled',
  session_end: 'abandoned',
}

export interface BlockRules {
  /** Names what a permission for a tool is counted under. */
  subjectOf: (tool: string) => string | undefined
  /** Whether the tool asks for a plan to be approved. */
  isPlanTool: (tool: string) => boolean
}

export function blocksFromHookFacts(
  hooks: readonly SessionFact[],
  { subjectOf, isPlanTool }: BlockRules,
): Omit<BlockRow, 'turn_key'>[] {
  const firstOf = (type: string) => {
    const found = new Map<string, SessionFact>()
    for (const fact of hooks) {
      const requestId = textOf(fact.value.requestId)
      if (fact.value.type === type && requestId && !found.has(requestId)) found.set(requestId, fact)
    }
    return found
  }
  const clears = firstOf('block_cleared')
  const answers = firstOf('answered')
  const seen = new Set<string>()

  return hooks.flatMap((fact) => {
    const { at, value } = fact
    const type = textOf(value.type) ?? ''
    const requestId = textOf(value.requestId)
    if (!Object.hasOwn(blockKinds, type) || !requestId) return []
    const clear = clears.get(requestId)
    if (!clear && fact !== hooks.at(-1)) return []
    // A program that finds Orvane again asks again.
    if (seen.has(requestId)) return []
    seen.add(requestId)
    const answer = answers.get(requestId)
    const tool = textOf(value.tool)
    const kind = blockKinds[type] === 'permission' && tool && isPlanTool(tool) ? 'plan' : blockKinds[type]!
    const clearedBy = textOf(clear?.value.by)
    const isAnswered = clearedBy !== 'session_end' && type !== 'question_notice'
    const byClearing = clearedBy ? (outcomesOfClearing[clearedBy] ?? null) : null
    const inferred = kind === 'question' && byClearing === 'allow' ? 'answered' : byClearing
    const ofPermission = (member: string) => (kind === 'permission' ? (countOf(value[member]) ?? null) : null)
    return [
      {
        block_key: requestId,
        kind,
        asked_at: at,
        seen_at: null,
        answered_at: isAnswered ? (clear?.at ?? answer?.at ?? null) : null,
        outcome: textOf(answer?.value.outcome) ?? inferred,
        subject: (kind !== 'question' && tool && subjectOf(tool)) || null,
        answered_by: answer ? 'user' : 'inferred',
        shape: ofPermission('shape'),
        shape_parts: ofPermission('parts'),
        reason_kind: null,
        suggested_rules: ofPermission('suggested'),
      },
    ]
  })
}

export function mergeHookFactsIntoTurns(
  turns: readonly TurnRow[],
  output: BlockRow[],
  { hooks, statuses }: Pick<SessionFacts, 'hooks' | 'statuses'>,
  rules: BlockRules,
): void {
  if (hooks.length === 0 && statuses.length === 0) return

  for (const block of blocksFromHookFacts(hooks, rules)) {
    const askedAt = block.asked_at!
    const turn = turnInEffect(turns, askedAt) ?? turnInEffect(turns, askedAt + toleranceMs)
    const endedAt = turn?.ended_at ?? Infinity
    const inTurn = turn && askedAt <= endedAt + toleranceMs ? turn : undefined
    let answeredAt = block.answered_at
    if (inTurn && answeredAt !== null) answeredAt = askedAt > endedAt ? null : Math.min(answeredAt, endedAt)
    output.push({ turn_key: inTurn?.turn_key ?? null, ...block, answered_at: answeredAt })
  }

  for (const { at, value } of hooks) {
    if (value.type !== 'turn_interrupted' && !(value.type === 'idle' && value.cancelled === true)) continue
    const turn = turnInEffect(turns, at)
    if (!turn || (turn.stop_reason ?? 'end_turn') !== 'end_turn') continue
    if (turn.ended_at === null || at - turn.ended_at <= toleranceMs) turn.stop_reason = 'cancelled'
  }

  const told = statuses.filter((status) => !isCostBaseline(status))
  const lastStatus = new Map(told.map((status) => [turnInEffect(turns, status.at), status]))
  for (const turn of turns) {
    const status = lastStatus.get(turn)
    if (!status) continue
    const context = status.value.context as { usedTokens?: unknown; sizeTokens?: unknown } | null | undefined
    turn.context_used_end ??= countOf(context?.usedTokens) ?? null
    turn.context_size ??= countOf(context?.sizeTokens) ?? null
    turn.model_reported ??= textOf(status.value.modelId) ?? null
  }
}
