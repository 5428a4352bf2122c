import type { ContextLoadEvent, EventBase, LoadPhase } from './events.ts'
import type { TurnFacts } from './turn-facts.ts'

/** Gathers what was loaded into the context beside the conversation: instructions, skills, listings. */
export interface ContextLoadCollector {
  add(record: TurnFacts, at: number | null, turnKey?: number): void
  events(): ContextLoadEvent[]
  /** The size of each tool call's result, by the call's key. */
  resultChars(): ReadonlyMap<string, number>
}

/** Categories that count once for each session: an agent that resumes writes them into its transcript again. */
const oncePerSession = new Set(['instructions'])

/**
 * `startKnown`: whether the file is read from its beginning. Then whatever is loaded before the first request belongs
 * to the start.
 */
export function createContextLoadCollector({
  startKnown,
  base,
}: {
  startKnown: boolean
  base: EventBase
}): ContextLoadCollector {
  const events = new Map<string, ContextLoadEvent>()
  const resultChars = new Map<string, number>()
  let requested = false
  let compactions = 0
  let reloading = false

  function phaseOfLoad(): LoadPhase {
    if (reloading) return 'reload'
    if (requested) return 'later'
    return startKnown ? 'start' : null
  }

  return {
    add(record, at, turnKey) {
      if (record.compaction) {
        compactions += 1
        reloading = true
      }
      const phase = phaseOfLoad()
      for (const { category, chars, callId, skill } of record.contextLoads ?? []) {
        let key = `${category}:${phase}:${phase === 'reload' ? compactions : 0}`
        if (oncePerSession.has(category)) key = category
        else if (category === 'skill_body') key = `skill_body:${callId ?? `${skill ?? ''}@${compactions}`}`
        else if (category === 'nested_instructions') key = `nested_instructions:${phase}:${chars}:${callId ?? ''}`

        const known = events.get(key)
        if (known) {
          if (!oncePerSession.has(category)) known.chars = Math.max(known.chars, chars)
          continue
        }
        events.set(key, {
          ...base,
          type: 'context_load',
          at,
          category,
          chars,
          phase,
          ...(callId !== undefined && { callKey: callId }),
          ...(skill !== undefined && { skill }),
          ...(turnKey !== undefined && { turnKey }),
        })
      }
      for (const { callId, chars } of record.toolResults ?? []) resultChars.set(callId, chars)
      if (record.request) {
        requested = true
        reloading = false
      }
    },
    events: () => [...events.values()],
    resultChars: () => resultChars,
  }
}
