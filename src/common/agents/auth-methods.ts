/** One way to sign an agent in, as pages show it. */
export type AuthMethodDescriptor = AuthMethodTexts &
  AuthMethodFlags &
  (
    | { type: 'agent'; vars?: AuthVariable[] }
    | { type: 'env_var'; vars: AuthVariable[]; link: string | null }
    | { type: 'terminal'; args?: string[]; env?: Record<string, string> }
  )

interface AuthMethodTexts {
  id: string
  name: string
  description: string | null
}

/** What an adapter knows of a method beyond what the agent says. */
interface AuthMethodFlags {
  /** The method has a form whose values the back end stores and tells again. */
  editable?: boolean
  /** The method signs in the program's own login, never a named account. */
  defaultAccountOnly?: boolean
  /** What the program printed counts only after `confirmAdapterTerminalAuth`. */
  successRequiresConfirmation?: boolean
  /** A regular expression for the output of a sign-in terminal. */
  successPattern?: { source: string; flags?: string }
  cancellable?: boolean
  /** The windows that offer it: those on the back end's computer, or elsewhere. Without it, all. */
  bindings?: ('local' | 'remote')[]
  /** The steps that the page shows for it, where they are not those of its type. */
  flow?: string
}

/** A value that the user enters to sign in. */
export interface AuthVariable {
  name: string
  label: string | null
  description: null
  secret: boolean
  optional: boolean
  /** `env_block`: many lines of `NAME=value`. */
  kind?: 'env_block'
}

/** A sign-in method as an agent advertises it. */
export interface AdvertisedAuthMethod {
  id: string
  name: string
  description?: string | null
  /** Anything but `env_var` and `terminal`: the agent sees to it itself. */
  type?: string
  vars?: AdvertisedAuthVariable[] | null
  link?: string | null
  args?: string[]
  env?: Record<string, string>
  _meta?: Record<string, unknown> | null
}

export type AdvertisedAuthVariable = Pick<AuthVariable, 'name' | 'kind'> & {
  label?: string | null
  secret?: boolean
  optional?: boolean
}

export function toAuthMethodDescriptor(method: AdvertisedAuthMethod): AuthMethodDescriptor {
  const { type, vars, args, env } = method
  const texts = { id: method.id, name: method.name, description: method.description ?? null }
  if (type === 'env_var') return { ...texts, type, vars: (vars ?? []).map(toAuthVariable), link: method.link ?? null }
  if (type === 'terminal') return { ...texts, type, ...(args && { args }), ...(env && { env }) }
  return { ...texts, type: 'agent', ...(vars && { vars: vars.map(toAuthVariable) }) }
}

function toAuthVariable({ name, label, secret, optional, kind }: AdvertisedAuthVariable): AuthVariable {
  return {
    name,
    label: label ?? null,
    description: null,
    secret: secret ?? true,
    optional: optional ?? false,
    ...(kind && { kind }),
  }
}
