import { isRecord, parseJson, textOf } from '#common/json/read.ts'

/** A switch of the account service for an installation or an account. */
export interface FeatureFlag {
  key: string
  enabled: boolean
  /** The arm of an experiment. */
  variant?: string
}

/** Reads the service's answer, `{ "flags": [{ "key", "enabled", "variant" }] }`. Undefined when it holds no list. */
export function parseFlagList(body: string): FeatureFlag[] | undefined {
  const answer = parseJson(body)
  if (!isRecord(answer) || !Array.isArray(answer.flags)) return undefined
  return answer.flags.filter(isRecord).flatMap(({ key, enabled, variant }) => {
    const name = textOf(key)
    if (!name || typeof enabled !== 'boolean') return []
    const arm = textOf(variant)
    return [{ key: name, enabled, ...(arm && { variant: arm }) }]
  })
}
