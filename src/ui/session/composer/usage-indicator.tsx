/*
 * Draws a ring button with a hover card that tells how full the context is. The usage and the cost
 * come in unchecked, so each is tested before it is used. Unusable usage hides the whole
 * indicator, while an unusable cost is only left out of the card.
 */
import { isRecord } from '#common/json/read.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { HoverCardAnchor } from '#ui/components/primitives/hover-cards/hover-card.tsx'
import { UsageRing } from '#ui/components/surfaces/meters.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  ContextUsageCard,
  ContextUsageCardContent,
  type SessionCost,
} from '#ui/session/transcript/rows/context-usage/context-usage-card.tsx'
import type { SessionUsage } from './session-draft-composer.tsx'

/** Shows how much of the model's context is used. Draws nothing until the agent reports it. */
export function UsageIndicator({ contextUsage, contextCost, resting }: SessionUsage & { resting: boolean }) {
  const t = useTranslation()
  if (!isRecord(contextUsage)) return null
  const { used, size } = contextUsage
  // A size of zero would make the division below meaningless. With 61,000 used of 200,000 the ring
  // gets 30.5; a `used` above `size` gives more than 100.
  if (typeof used !== 'number' || typeof size !== 'number' || size <= 0) return null
  return (
    <ContextUsageCard usage={{ used, size }} cost={readCost(contextCost)} resting={resting}>
      <HoverCardAnchor>
        <Button variant="ghost" size="sm" iconOnly aria-label={t('aiElements.context.title')}>
          <UsageRing percent={(used / size) * 100} />
        </Button>
      </HoverCardAnchor>
      <ContextUsageCardContent />
    </ContextUsageCard>
  )
}

/**
 * Copies just the two checked fields, so anything else in the reported cost stays behind.
 */
const readCost = (cost: unknown): SessionCost | undefined =>
  isRecord(cost) && typeof cost.amount === 'number' && typeof cost.currency === 'string'
    ? { amount: cost.amount, currency: cost.currency }
    : undefined
