import { isRecord, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'

/** Reads what an agent says of its modes and options, so that whoever stores or lists them can trust their form. */

interface ModeState {
  availableModes: AgentMode[]
  /** The current mode; undefined when the agent doesn't say. */
  currentModeId: string | undefined
}

/** Reads the agent's modes, without those that have no id. Undefined when the agent says nothing of modes. */
export function readModeState(value: unknown): ModeState | undefined {
  if (!isRecord(value)) return undefined
  return { availableModes: namedById(value.availableModes), currentModeId: textOf(value.currentModeId) }
}

/**
 * Reads the agent's options. Undefined when the agent says nothing of any. One of a type that the protocol doesn't know
 * passes.
 */
export function readConfigOptions(value: unknown): SessionConfigOption[] | undefined {
  if (!Array.isArray(value)) return undefined
  const options = namedById(value).map((option) => {
    if (option.type !== 'select') return option
    return { ...option, currentValue: textOf(option.currentValue) ?? '', options: readSelectValues(option.options) }
  })
  return options as unknown as SessionConfigOption[]
}

const namedById = (list: unknown) =>
  recordsOf(list).flatMap((entry) => {
    const id = textOf(entry.id)
    return id === undefined ? [] : [{ ...entry, id, name: textOf(entry.name) ?? id } as JsonRecord & AgentMode]
  })

/** The values in a list that may also hold groups of them. */
const readSelectValues = (list: unknown): JsonRecord[] =>
  recordsOf(list).flatMap((entry): JsonRecord[] => {
    if ('options' in entry) return [{ ...entry, options: readSelectValues(entry.options) }]
    return typeof entry.value === 'string' ? [{ ...entry, name: textOf(entry.name) ?? entry.value }] : []
  })
