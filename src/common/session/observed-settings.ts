import type { RateLimitReading } from '#common/agents/usage.ts'

export interface ContextWindowReading {
  usedTokens: number
  sizeTokens: number
  usedPercentage: number
}

export interface Cost {
  amount: number
  currency: string
}

/** What an agent program says of itself, in its status line or its transcript. */
export interface ObservedSettings {
  modelId?: string
  modeId?: string
  effortId?: string
  collaborationModeId?: string
  cwd?: string
  conversation?: { id: string; turnActive: boolean }
  contextWindow?: ContextWindowReading
  cost?: Cost
  rateLimits?: RateLimitReading[]
  /** Milliseconds. */
  rateLimitsObservedAt?: number
  settingsObservedAt?: number
}

/** What pages see of `ObservedSettings`. */
export interface ShownObservation extends Pick<ObservedSettings, 'modelId' | 'effortId' | 'cost' | 'rateLimits'> {
  context?: { usedTokens: number; sizeTokens: number }
}

/** Undefined when there is nothing to show. */
export function projectObservation(observed: ObservedSettings | undefined): ShownObservation | undefined {
  const { modelId, effortId, contextWindow: window, cost, rateLimits } = observed ?? {}
  const shown = {
    ...(modelId && { modelId }),
    ...(effortId && { effortId }),
    ...(window && { context: { usedTokens: window.usedTokens, sizeTokens: window.sizeTokens } }),
    ...(cost && { cost }),
    ...(rateLimits && { rateLimits }),
  }
  return Object.keys(shown).length > 0 ? shown : undefined
}
