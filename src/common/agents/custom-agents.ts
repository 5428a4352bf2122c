import { isRecord, parseJson, textMembersOf } from '#common/json/read.ts'
import type { SessionStrategy } from '#common/session/state.ts'

/** A program that the user made an agent of. */
export interface CustomAgentServer {
  id: string
  name: string
  /** A program name or an absolute path. */
  command: string
  args: string[]
  env: Record<string, string>
  /** `acp`: it speaks the Agent Client Protocol. `terminal`: it runs as a terminal program. */
  kind: SessionStrategy
}

/** The setting that holds them all, as one JSON list. */
export const customAgentsKey = 'agent.customServers'

export const customAgentAdapterId = (id: string) => `custom:${id}`

/** Reads the stored list; whatever is not an agent is left out, and of two with the same id the first counts. */
export function readCustomAgents(stored: string | null | undefined): CustomAgentServer[] {
  return readCustomAgentEntries(stored).map(({ agent }) => agent)
}

/** The custom agents, each with the stored entry that it was read from. */
export function readCustomAgentEntries(
  stored: string | null | undefined,
): { agent: CustomAgentServer; entry: Record<string, unknown> }[] {
  const list = parseJson(stored ?? '')
  if (!Array.isArray(list)) return []
  const taken = new Set<string>()
  return list.filter(isRecord).flatMap((entry) => {
    const [id, name, command] = [entry.id, entry.name, entry.command].map(trimmedTextOf)
    if (!id || !name || !command || taken.has(id)) return []
    taken.add(id)
    const args = Array.isArray(entry.args) ? entry.args.filter((arg) => typeof arg === 'string') : []
    const kind = entry.kind === 'terminal' ? 'terminal' : 'acp'
    return [{ agent: { id, name, command, args, env: textMembersOf(entry.env), kind }, entry }]
  })
}

const trimmedTextOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** The list with this agent in the place of the one with its id, or at the end. */
export function putCustomAgent(agents: readonly CustomAgentServer[], agent: CustomAgentServer): CustomAgentServer[] {
  const isKnown = agents.some(({ id }) => id === agent.id)
  return isKnown ? agents.map((known) => (known.id === agent.id ? agent : known)) : [...agents, agent]
}

/** A custom agent as a person enters it. */
export interface CustomAgentForm {
  name: string
  command: string
  /** One argument a line. */
  args: string
  /** One `NAME=value` a line. */
  env: string
  kind: SessionStrategy
}

export const isCustomAgentFormReady = ({ name, command }: CustomAgentForm) =>
  name.trim() !== '' && command.trim() !== ''

/** `id` is the agent's own when it is edited, else a fresh one. Answers the lines that are no variable, if any. */
export function customAgentFromForm(
  id: string,
  { name, command, args, env, kind }: CustomAgentForm,
): { agent: CustomAgentServer } | { badEnvLines: string[] } {
  const variables = parseEnvironmentLines(env)
  if (variables.badLines.length > 0) return { badEnvLines: variables.badLines }
  return {
    agent: {
      id,
      name: name.trim(),
      command: command.trim(),
      args: args.split(lineBreak).flatMap((line) => line.trim() || []),
      env: variables.env,
      kind,
    },
  }
}

const lineBreak = /\r\n|\r|\n/

/** Blank lines don't count. What follows the first `=` is the value, blanks and all. */
export function parseEnvironmentLines(text: string): { env: Record<string, string>; badLines: string[] } {
  const lines = text.split(lineBreak).filter((line) => line.trim() !== '')
  const variables = lines.map((line) => /^\s*([^\s=#][^\s=]*)=(.*)$/.exec(line))
  return {
    env: Object.fromEntries(variables.flatMap((match) => (match ? [[match[1]!, match[2]!]] : []))),
    badLines: lines.filter((_, index) => !variables[index]).map((line) => line.trim()),
  }
}

/** Stands for a stored value, which pages only know in its sealed form. */
const maskedValue = '••••••••'

export const emptyCustomAgentForm: CustomAgentForm = { name: '', command: '', args: '', env: '', kind: 'acp' }

/** A stored agent as it is edited. Its variables are named, and their values stay hidden. */
export const toCustomAgentForm = ({ name, command, args, env, kind }: CustomAgentServer): CustomAgentForm => ({
  name,
  command,
  args: args.join('\n'),
  env: Object.keys(env)
    .map((variable) => `${variable}=${maskedValue}`)
    .join('\n'),
  kind,
})

/** The agent without the values of its variables, as its form knows it. */
export const hideValues = (agent: CustomAgentServer): CustomAgentServer => ({
  ...agent,
  env: Object.fromEntries(Object.keys(agent.env).map((variable) => [variable, maskedValue])),
})

/** Gives back the stored values that nobody has typed anew. `unknown`: variables whose hidden value belongs to another name. */
export function restoreHiddenValues(
  agent: CustomAgentServer,
  before: CustomAgentServer | undefined,
): { agent: CustomAgentServer } | { unknown: string[] } {
  const hidden = Object.keys(agent.env).filter((variable) => agent.env[variable] === maskedValue)
  const unknown = hidden.filter((variable) => before?.env[variable] === undefined)
  if (unknown.length > 0) return { unknown }
  const stored = Object.fromEntries(hidden.map((variable) => [variable, before!.env[variable]!]))
  return { agent: { ...agent, env: { ...agent.env, ...stored } } }
}
