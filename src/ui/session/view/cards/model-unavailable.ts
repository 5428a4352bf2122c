import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** Who answered that a model isn't available, and which setting sends the agent there. */
export interface ModelUnavailableDetail {
  /** `account`: the account's own settings; `environment`: the agent's environment variables. */
  source: 'account' | 'environment'
  /** `gateway`: a proxy for models; `cloud`: a cloud provider. */
  kind: 'gateway' | 'cloud'
  /** The name of the host or provider. */
  target: string
  variable: string
  removeVariables?: readonly string[]
}

export function modelUnavailableDetailOf({
  lastError,
}: Pick<SessionRecord, 'lastError'>): ModelUnavailableDetail | undefined {
  const route = lastError?.modelRoute
  if (!route) return undefined
  const host = route.kind === 'gateway' ? URL.parse(route.endpoint ?? '')?.host : undefined
  return { ...route, target: host ?? route.label }
}

export function modelUnavailableText(t: Translator, detail: ModelUnavailableDetail | undefined, name: string): string {
  if (!detail) return t('agent.error.modelUnavailable')
  const { kind, removeVariables, source, target, variable } = detail
  if (source === 'account') {
    return t(
      kind === 'gateway' ? 'agent.error.claudeModelUnavailableGateway' : 'agent.error.modelUnavailableProvider',
      {
        target,
      },
    )
  }
  const remove = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(removeVariables ?? [variable])
  const key = kind === 'gateway' ? 'agent.error.modelUnavailableEnvGateway' : 'agent.error.modelUnavailableEnvCloud'
  return t(key, { adapter: name, target, variable, remove })
}
