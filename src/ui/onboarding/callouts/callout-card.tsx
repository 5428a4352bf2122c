/*
 * Draws a dismissible hint anchored to an element elsewhere on the page. The element is looked up
 * by id and handed to the popper as a virtual reference, while title and body come from
 * translation keys built from the callout id. What a dismissal means is left to the caller.
 */
import { useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { AnchoredLayerArrow, AnchoredLayerContent } from '#ui/components/primitives/layers/anchored-layer.tsx'
import { Popper, PopperAnchor } from '#ui/components/primitives/layers/popper.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { findCalloutAnchor } from '#ui/tasks/guidance/callout-anchors.ts'
import type { CalloutId } from './catalogue.ts'
import styles from './callouts.module.css'

interface CalloutCardProps {
  callout: { id: CalloutId; anchorId: string }
  onDismiss: () => void
}

/** A hint beside a part of the page. It takes neither the focus nor a press from what the person is doing. */
export function CalloutCard({ callout: { id, anchorId }, onDismiss }: CalloutCardProps) {
  const t = useTranslation()
  // useRef keeps the result of the first lookup, so the card stays with that element. Another
  // callout needs a fresh mount, which the key in Callouts gives.
  const anchor = useRef(findCalloutAnchor(anchorId)?.element ?? null)
  return (
    <Popper>
      <PopperAnchor virtualRef={anchor as React.RefObject<Element>} />
      <AnchoredLayerContent hideWhenDetached align="center" sideOffset={10} className={styles.callout}>
        <div role="note" aria-label={t(`onboarding.callout.${id}.title`)}>
          <strong>{t(`onboarding.callout.${id}.title`)}</strong>
          <p>{t(`onboarding.callout.${id}.body`)}</p>
          <Button size="xs" onClick={onDismiss}>
            {t('onboarding.callout.dismiss')}
          </Button>
        </div>
        <AnchoredLayerArrow />
      </AnchoredLayerContent>
    </Popper>
  )
}
