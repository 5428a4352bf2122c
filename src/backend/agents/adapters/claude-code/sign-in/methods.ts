/*
 * Defines the sign-in methods that work through environment variables, and tells from an
 * environment where model requests go. `entry` builds a method from its fields and adds the block
 * for additional variables. `cloudProviders` serves both halves: its variables become fields and
 * flags of the methods, and `detectModelRoute` looks for the same ones.
 */
import type { AdvertisedAuthVariable } from '#common/agents/auth-methods.ts'
import type { AgentAuthMethod } from '#common/records/agent-auth-method.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'

/**
 * A variable without `kind` is an ordinary field; `env_block` marks the one whose text holds
 * further variables.
 */
export interface SignInVariable extends AdvertisedAuthVariable {
  kind?: 'env_block'
  /** The field says where the secrets are sent, so stored secrets are dropped when it changes. */
  bindsSecrets?: true
}

export interface SignInEntry {
  id: string
  label: string
  /** A variable that is set to "1" whenever the method is used. */
  flag?: string
  /**
   * For a method without a flag, the first of `vars` shows whether it is stored. That must
   * therefore be a required field that no other method uses.
   */
  method: { id: string; name: string; type: 'env_var'; vars: SignInVariable[] }
}

/**
 * Names the form's text block. Its lines are stored as variables of their own, not under this
 * name.
 */
export const envBlockField = 'ORVANE_ADDITIONAL_ENV'
export const baseUrlVariable = 'ANTHROPIC_BASE_URL'

const plain = (name: string, label: string, optional = false): SignInVariable => ({
  name,
  label,
  secret: false,
  optional,
})
const place = (name: string, label: string): SignInVariable => ({ ...plain(name, label), bindsSecrets: true })
const secret = (name: string, label: string, optional = false): SignInVariable => ({
  name,
  label,
  secret: true,
  optional,
})

function entry(id: string, label: string, fields: SignInVariable[], flag?: string): SignInEntry {
  // The block goes last, so that it never takes the first place in `vars`, and it is optional, so
  // that a form can leave it empty.
  const block: SignInVariable = { ...plain(envBlockField, 'Additional environment variables', true), kind: 'env_block' }
  return {
    id,
    label,
    ...(flag && { flag }),
    method: { id: `claude-${id}`, name: label, type: 'env_var', vars: [...fields, block] },
  }
}

const gateway = entry('gateway', 'LLM gateway', [
  place(baseUrlVariable, 'Gateway URL'),
  secret('ANTHROPIC_AUTH_TOKEN', 'Token'),
])

/**
 * The order matters: the entries are taken apart by position below, and where several flags are
 * on, the first one decides the route.
 */
const cloudProviders = [
  {
    flag: 'CLAUDE_CODE_USE_BEDROCK',
    label: 'Amazon Bedrock',
    identityVar: 'AWS_REGION',
    identityFallbackVar: 'AWS_DEFAULT_REGION',
  },
  {
    flag: 'CLAUDE_CODE_USE_VERTEX',
    label: 'Google Vertex AI',
    identityVar: 'ANTHROPIC_VERTEX_PROJECT_ID',
    identityFallbackVar: 'GOOGLE_CLOUD_PROJECT',
  },
  {
    flag: 'CLAUDE_CODE_USE_FOUNDRY',
    label: 'Microsoft Foundry',
    identityVar: 'ANTHROPIC_FOUNDRY_RESOURCE',
    identityFallbackVar: 'ANTHROPIC_FOUNDRY_BASE_URL',
  },
] as const
const [bedrock, vertex, foundry] = cloudProviders

export const signInEntries: readonly SignInEntry[] = [
  entry('api-key', 'Anthropic API key', [secret('ANTHROPIC_API_KEY', 'API key')]),
  gateway,
  entry(
    'bedrock',
    bedrock.label,
    [
      plain(bedrock.identityVar, 'Region'),
      plain('AWS_PROFILE', 'Profile', true),
      secret('AWS_BEARER_TOKEN_BEDROCK', 'API key', true),
    ],
    bedrock.flag,
  ),
  entry(
    'vertex',
    vertex.label,
    [plain(vertex.identityVar, 'Project ID'), plain('CLOUD_ML_REGION', 'Region')],
    vertex.flag,
  ),
  entry(
    'foundry',
    foundry.label,
    [place(foundry.identityVar, 'Resource name'), secret('ANTHROPIC_FOUNDRY_API_KEY', 'API key', true)],
    foundry.flag,
  ),
]

/** Variables that mean something only together with a route. */
const relatedVariables = ['ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_CUSTOM_HEADERS', 'ANTHROPIC_MODEL']

export const isWebAddress = (text = '') => /^https?:\/\//i.test(text.trim()) && URL.canParse(text)

/** Where model requests go, unless that is Anthropic itself. `names` are the variables that the account sets. */
export function detectModelRoute(env: Environment, names: ReadonlySet<string>): AgentAuthMethod | null {
  // A flag counts only with one of these words, in any case and with blanks around it: ` TRUE `
  // does, `0` doesn't.
  const clouds = cloudProviders.filter(({ flag }) => /^(1|true|yes|on)$/i.test(env[flag]?.trim() ?? ''))
  // Clouds come before the base URL, so a cloud wins where both are set.
  const active = [...clouds.map(({ flag }) => flag), ...(isWebAddress(env[baseUrlVariable]) ? [baseUrlVariable] : [])]
  const [variable] = active
  if (!variable) return null
  // Undefined when only the base URL is active, which makes the route a gateway.
  const [cloud] = clouds
  const route = cloud
    ? {
        kind: 'cloud' as const,
        label: cloud.label,
        endpoint: env[cloud.identityVar]?.trim() || env[cloud.identityFallbackVar]?.trim() || null,
      }
    : { kind: 'gateway' as const, label: gateway.label, endpoint: env[baseUrlVariable] ?? null }
  // A route that the account itself sets is intended, so nothing is listed for removal.
  if (names.has(variable)) return { ...route, variable, source: 'account' }
  // What would have to go for the inherited route to end, apart from what the account sets. If a
  // Bedrock flag and a base URL are inherited but `ANTHROPIC_MODEL` is the account's own, the
  // first two are listed and the model stays.
  const removeVariables = [...active, ...relatedVariables.filter((name) => env[name]?.trim())].filter(
    (name) => !names.has(name),
  )
  return { ...route, variable, source: 'environment', removeVariables }
}

/** Whether the environment alone signs the program in. */
export const hasSignInVariables = (env: Environment) =>
  Boolean(
    env.CLAUDE_CODE_OAUTH_TOKEN ||
    env.ANTHROPIC_API_KEY ||
    env.ANTHROPIC_AUTH_TOKEN ||
    detectModelRoute(env, new Set()),
  )
