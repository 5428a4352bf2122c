import {
  toAuthMethodDescriptor,
  type AdvertisedAuthMethod,
  type AuthMethodDescriptor,
} from '#common/agents/auth-methods.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AuthMethodContext } from '#backend/agents/adapters/members/sign-in.ts'

/** The ways to sign in as pages show them, with what the adapter knows better than the agent. */
export function prepareAuthMethods(
  advertised: readonly AdvertisedAuthMethod[],
  adapter: AgentAdapter,
  context: AuthMethodContext = {},
): AuthMethodDescriptor[] {
  const offered = adapter.filterAuthMethods?.([...advertised], context) ?? [...advertised]
  return offered.map((method) => {
    const isAgents = method.type !== 'env_var' && method.type !== 'terminal'
    const inputs = isAgents ? adapter.agentAuthInputs?.[method.id] : undefined
    const descriptor = toAuthMethodDescriptor({ ...method, ...inputs })
    return { ...descriptor, ...adapter.describeAuthMethod?.(method) } as AuthMethodDescriptor
  })
}
