import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** Who answered that a model isn't available, and what sends the agent there. */
export interface ModelUnavailableDetail {
  /** `account`: the account's own settings; else the agent's environment. */
  source: 'account' | 'environment'
  /** `gateway`: a proxy before the models; else a provider's cloud. */
  kind: 'gateway' | 'cloud'
  /** The host or provider, as people know it. */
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
