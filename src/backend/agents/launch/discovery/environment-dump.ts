import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'

export interface EnvironmentDump {
  env: Environment
  /** Variables that are set, but to values that the dump doesn't give for certain. */
  unreadable: string[]
  /** A line in between was no variable, so a variable that is missing here may still be set. */
  noisy: boolean
}

const variableName = /^[A-Za-z_][A-Za-z0-9_]*$/
/** Matches other names that an environment may hold, such as those of the functions that bash exports. */
const nameLike = /^[A-Za-z_][^\s"'`$;&|<>]*$/

export const isVariableName = (name: string) => variableName.test(name)

/** Reads what `env` prints, with values ended by NUL characters or, from an older `env`, by line breaks. */
export function parseEnvDump(text: string): EnvironmentDump {
  return text.includes('\0') ? parseEndedValues(text) : parseLines(text)
}

function parseEndedValues(text: string): EnvironmentDump {
  const variables = text
    .split('\0')
    .filter((piece) => piece !== '')
    .map(splitVariable)
  const valid = variables.filter(([name]) => isVariableName(name))
  return { env: Object.fromEntries(valid), unreadable: [], noisy: valid.length < variables.length }
}

/**
 * Reads variables that are ended by line breaks. A line that is no variable may belong to the value above it, or may
 * not, so that value counts as unreadable.
 */
function parseLines(text: string): EnvironmentDump {
  const env = new Map<string, string>()
  const unreadable = new Set<string>()
  let current: string | undefined
  for (const line of text.replace(/\n$/, '').split('\n')) {
    const [name, value] = splitVariable(line)
    if (line.includes('=') && isVariableName(name)) {
      current = name
      env.set(name, value)
      unreadable.delete(name)
    } else if (line.includes('=') && nameLike.test(name)) {
      current = undefined
    } else if (current !== undefined) {
      unreadable.add(current)
    }
  }
  for (const name of unreadable) env.delete(name)
  return { env: Object.fromEntries(env), unreadable: [...unreadable], noisy: false }
}

function splitVariable(text: string): [name: string, value: string] {
  const end = text.indexOf('=')
  return end === -1 ? ['', ''] : [text.slice(0, end), text.slice(end + 1)]
}
