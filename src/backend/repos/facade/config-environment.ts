export type Environment = Readonly<Record<string, string | undefined>>

/** The variables that give git further configuration for one run, after the entries that `baseEnv` holds already. */
export function configEnvironment(
  entries: readonly (readonly [key: string, value: string])[],
  baseEnv: Environment = {},
): Record<string, string> {
  const held = /^\d+$/.test(baseEnv.GIT_CONFIG_COUNT ?? '') ? Number(baseEnv.GIT_CONFIG_COUNT) : 0
  const env: Record<string, string> = { GIT_CONFIG_COUNT: String(held + entries.length) }
  entries.forEach(([key, value], at) => {
    env[`GIT_CONFIG_KEY_${held + at}`] = key
    env[`GIT_CONFIG_VALUE_${held + at}`] = value
  })
  return env
}
