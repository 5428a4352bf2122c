/*
 * Draws a dismissible card whose kind is worked out from push support, the state of the push
 * subscription, the outcome of the last try to turn it on, and a waiting install offer. Turning on
 * runs as a mutation, after which the push state is read again. Dismissal is a stored value: once
 * it is set, the card renders nothing and its push query is disabled.
 */
import { BellRing, CircleCheck, Download, X } from 'lucide-react'
import { useMutation } from '@tanstack/react-query'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { IconTile } from '#ui/components/primitives/dialog/icon-tile.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { installApp, installPrompt } from './install-prompt.ts'
import { phoneCardBodyKey, phoneCardState, type PhoneCardState } from './phone-card-state.ts'
import { usePhonePushSwitch, usePushSupport } from './phone-push.ts'
import styles from './access.module.css'

/** Whoever closes the card finds the same in the settings. */
const isDismissed = createStoredValue('phone-card-dismissed', (stored) => stored === true)

/** On a phone: offers notifications, and Orvane as an app. */
export function PhoneCard() {
  const t = useTranslation()
  const { support, refresh } = usePushSupport()
  const dismissed = usePageValue(isDismissed)
  const installable = usePageValue(installPrompt) !== null
  // A dismissed card disables the query, which would otherwise register the service worker and ask
  // the back end for the push state.
  const { state: push, turnOn } = usePhonePushSwitch(support, refresh, !dismissed)
  // The returned refetch is awaited, so the button goes on loading until the new state has been
  // read.
  const change = useMutation({ mutationFn: turnOn, onSettled: () => push.refetch() })
  // While `push.data` is undefined nobody is asked to turn anything on. With support 'ready' and
  // `on` false the card is 'ready'; after a successful turn-on `change.data` is 'on' and the
  // refetch gives true, so it becomes 'on'. When the card is mounted anew, `change.data` is gone,
  // and only 'install' or no card is left.
  const card = phoneCardState({
    support,
    isOn: push.data?.on,
    hasFailed: change.data === 'failed' || push.isError,
    isNew: change.data === 'on',
    installable,
  })
  // Stays below the hooks, which have to run in the same order on every render.
  if (dismissed || !card) return null
  const { kind } = card
  return (
    <section aria-label={t(titleKeys[kind])} className={styles.card}>
      <PhoneCardIcon kind={kind} />
      <div className={styles.words}>
        <span>{t(titleKeys[kind])}</span>
        <small>{t(phoneCardBodyKey(card))}</small>
        {(kind === 'ready' || kind === 'failed') && (
          <Button size="sm" variant="primary" loading={change.isPending} onClick={() => change.mutate()}>
            {t('phone.cards.turnOn')}
          </Button>
        )}
        {(kind === 'install' || (kind === 'on' && installable)) && (
          <Button size="sm" onClick={installApp}>
            {t('phone.drawer.installApp')}
          </Button>
        )}
      </div>
      <IconButton size="xs" label={t('common.dismiss')} onClick={() => isDismissed.update(() => true)}>
        <X aria-hidden />
      </IconButton>
    </section>
  )
}

/**
 * The push kinds share one title, and the body text tells them apart. A new kind without a title
 * doesn't compile.
 */
const titleKeys = {
  ready: 'phone.cards.notifications.title',
  'install-steps': 'phone.cards.notifications.title',
  blocked: 'phone.cards.notifications.title',
  failed: 'phone.cards.notifications.title',
  on: 'phone.cards.on.title',
  install: 'phone.cards.install.title',
} as const satisfies Record<PhoneCardState['kind'], string>

function PhoneCardIcon({ kind }: { kind: PhoneCardState['kind'] }) {
  if (kind === 'on') return <IconTile icon={CircleCheck} tone="info" />
  return <IconTile icon={kind === 'install' ? Download : BellRing} tone="brand" />
}
