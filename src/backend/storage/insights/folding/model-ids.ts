import type { ModelColumns } from '../store/rows.ts'

export interface ModelName {
  family: string | null
  version: string | null
  variant: string | null
}

const claudeFamily = '(?<family>opus|sonnet|haiku|fable)'
const claudeVersion = String.raw`(?<version>\d+(?:-\d+)?)`
const forms = [
  new RegExp(`^${claudeFamily}$`),
  new RegExp(`^claude-${claudeFamily}-${claudeVersion}$`),
  new RegExp(`^claude-${claudeVersion}-${claudeFamily}$`),
  /^(?<family>gpt)-(?<version>\d+(?:\.\d+)*)(?:-(?<suffix>[a-z][a-z0-9]*))?$/,
  /^(?<family>gpt-oss)-(?<size>\d+b)$/,
]

/** Splits the id by which a provider names a model. `opus[1m]` is the variant `1m` of the family `opus`. */
export function parseModelId(id: string | null): ModelName {
  const [, name = '', inBrackets = null] = /^(.*?)(?:\[([^[\]]*)\])?$/s.exec(id?.trim().toLowerCase() ?? '') ?? []
  const model = name.replace(/^.*\//s, '').replace(/-\d{8}$/, '')
  for (const form of forms) {
    const found = form.exec(model)?.groups
    if (!found) continue
    const { family, version, suffix, size } = found
    return {
      family: suffix ? `${family}-${suffix}` : family!,
      version: version?.replace('-', '.') ?? null,
      variant: inBrackets ?? size ?? null,
    }
  }
  return { family: null, version: null, variant: null }
}

export function modelColumns(id: string | null): ModelColumns {
  const { family, version, variant } = parseModelId(id)
  return { model_family: family, model_version: version, model_variant: variant }
}
