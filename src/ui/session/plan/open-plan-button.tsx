/*
 * Draws the button that opens a plan, and offers it separately when the latest plan belongs to no
 * tool call.
 */
import { ClipboardList } from 'lucide-react'
import { use } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PlanOfferContext } from './open-plan.ts'

export function OpenPlanButton({ onOpen }: { onOpen: () => void }) {
  const t = useTranslation()
  return (
    <Button variant="outline" size="xs" onClick={onOpen}>
      <ClipboardList aria-hidden />
      {t('chat.plan.open')}
    </Button>
  )
}

/** Offers to open a plan that no row of the transcript shows. */
export function LoosePlanOffer() {
  const offer = use(PlanOfferContext)
  // Without an offer the left side is undefined, which isn't null, so nothing is drawn.
  return offer?.toolCallId === null && <OpenPlanButton onOpen={offer.open} />
}
