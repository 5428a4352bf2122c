/*
 * Turns the sign-in methods that an agent advertises, which arrive as unknown data, into
 * descriptors for pages. Reading comes first and keeps only members of the expected form;
 * preparing then lets the adapter filter the methods and lay its own inputs and descriptions over
 * them. Nothing is stored between the two steps.
 */
import {
  toAuthMethodDescriptor,
  type AdvertisedAuthMethod,
  type AdvertisedAuthVariable,
  type AuthMethodDescriptor,
} from '#common/agents/auth-methods.ts'
import { isText } from '#common/json/checks.ts'
import { isRecord, recordOf, recordsOf, textOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AuthMethodContext } from '#backend/agents/adapters/members/sign-in.ts'

/**
 * Reads the ways to sign in that an agent advertises, so that everybody else can trust their form. One without an id is
 * left out.
 */
export const readAdvertisedMethods = (value: unknown): AdvertisedAuthMethod[] =>
  recordsOf(value).flatMap((given) => {
    const id = textOf(given.id)
    if (id === undefined) return []
    const { vars, args, env, _meta: meta } = given
    return {
      id,
      name: textOf(given.name) ?? id,
      description: textOf(given.description),
      type: textOf(given.type),
      link: textOf(given.link),
      vars: Array.isArray(vars) ? recordsOf(vars).flatMap(readVariable) : undefined,
      args: Array.isArray(args) ? textsOf(args) : undefined,
      env: isRecord(env) ? textMembersOf(env) : undefined,
      _meta: recordOf(meta),
    }
  })

/**
 * A variable without a textual name is dropped, while a malformed member only becomes undefined: a
 * `secret` of "yes" is not read as true.
 */
function readVariable({ name: given, label, secret, optional, kind }: JsonRecord): AdvertisedAuthVariable[] {
  const name = textOf(given)
  if (name === undefined) return []
  return [
    {
      name,
      label: textOf(label),
      secret: typeof secret === 'boolean' ? secret : undefined,
      optional: typeof optional === 'boolean' ? optional : undefined,
      kind: kind === 'env_block' ? kind : undefined,
    },
  ]
}

/**
 * Drops members that aren't text instead of converting them: { A: '1', B: 2 } becomes { A: '1' }.
 */
const textMembersOf = (record: JsonRecord): Record<string, string> =>
  Object.fromEntries(Object.entries(record).filter((member): member is [string, string] => isText(member[1])))

/** The ways to sign in as pages show them, with what the adapter knows better than the agent. */
export function prepareAuthMethods(
  advertised: readonly AdvertisedAuthMethod[],
  adapter: AgentAdapter,
  context: AuthMethodContext = {},
): AuthMethodDescriptor[] {
  // The adapter gets a copy, so a filter that sorts or splices can't change the caller's list.
  // Without a filter, all methods stay.
  const offered = adapter.filterAuthMethods?.([...advertised], context) ?? [...advertised]
  return offered.map((method) => {
    // A method with no type, or an unfamiliar one, counts as the agent's own and can receive the
    // adapter's inputs.
    const isAgents = method.type !== 'env_var' && method.type !== 'terminal'
    const inputs = isAgents ? adapter.agentAuthInputs?.[method.id] : undefined
    const descriptor = toAuthMethodDescriptor({ ...method, ...inputs })
    // Later spreads win, so the adapter's description overrides the descriptor. It is given the
    // method without the added inputs. The cast skips the compiler's check, so adapters must
    // return members that still fit the descriptor's type.
    return { ...descriptor, ...adapter.describeAuthMethod?.(method) } as AuthMethodDescriptor
  })
}
