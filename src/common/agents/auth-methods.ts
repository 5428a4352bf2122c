/** One way to sign an agent in, as pages show it. */
export type AuthMethodDescriptor = AuthMethodTexts &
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

/** A value that the user enters to sign in. */
export interface AuthVariable {
  name: string
  label: string | null
  description: null
  secret: boolean
  optional: boolean
}

/** As an agent advertises it. */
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

export type AdvertisedAuthVariable = Pick<AuthVariable, 'name'> & {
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

function toAuthVariable({ name, label, secret, optional }: AdvertisedAuthVariable): AuthVariable {
  return { name, label: label ?? null, description: null, secret: secret ?? true, optional: optional ?? false }
}
