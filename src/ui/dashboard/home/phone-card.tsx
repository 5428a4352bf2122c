/*
 * Shows a card that offers push notifications until it is dismissed or push is on. A dismissal
 * stored in the browser, the support of the device and the state of the switch decide together
 * whether it appears. Turning push on runs as a mutation, and its outcome picks the text.
 */
import { useMutation } from '@tanstack/react-query'
import { BellRing, X } from 'lucide-react'
import { OutlineCard } from '#ui/components/surfaces/outline-card.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { usePhonePushSwitch, usePushSupport } from '#ui/remote/access/phone-push.ts'
import styles from './home.module.css'

/** The person has seen the offer, and wants it no more in this browser. */
const isDismissed = createStoredValue('phoneCardDismissed', (stored) => stored === true)

/**
 * Keyed by the kinds of support for which a card is drawn. `failed` is no such kind: it takes the
 * place of `ready` after an attempt with that outcome.
 */
const bodies = {
  ready: 'phone.cards.notifications.body',
  'install-steps': 'phone.cards.notifications.iosBody',
  blocked: 'phone.cards.notifications.blocked',
  failed: 'phone.cards.notifications.failed',
} as const

/** Offers a phone to be notified while Orvane is closed. */
export function PhoneCard() {
  const t = useTranslation()
  const dismissed = usePageValue(isDismissed)
  const { support, refresh } = usePushSupport()
  const { state, turnOn } = usePhonePushSwitch(support, refresh, !dismissed)
  // onSettled runs after success and error alike. It returns the refetch, so the button keeps
  // loading until the new state is known.
  const { data: outcome, mutate, isPending } = useMutation({ mutationFn: turnOn, onSettled: () => state.refetch() })
  // While the switch is loading, data is undefined and `on !== false` holds, so the card waits for
  // a definite `false` and doesn't flash up where push is already on. The return has to stay below
  // the hooks, which React needs in the same order at each render.
  if (dismissed || support === 'none' || (support === 'ready' && state.data?.on !== false)) return null
  return (
    <OutlineCard role="region" aria-label={t('remoteAccess.notices.title')} className={styles.phoneCard}>
      <BellRing aria-hidden className={iconClass()} />
      <div>
        <h2>{t('remoteAccess.notices.title')}</h2>
        <p role="status">{t(bodies[support === 'ready' && outcome === 'failed' ? 'failed' : support])}</p>
        {support === 'ready' && (
          <Button size="sm" loading={isPending} onClick={() => mutate()}>
            {t('phone.cards.turnOn')}
          </Button>
        )}
      </div>
      <IconButton size="xs" label={t('phone.cards.dismiss')} onClick={() => isDismissed.update(() => true)}>
        <X aria-hidden />
      </IconButton>
    </OutlineCard>
  )
}
