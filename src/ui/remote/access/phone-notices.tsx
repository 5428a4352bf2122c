/*
 * Shows a switch for push notices in this browser and, while it is on, a button that sends a test.
 * Where support is 'install-steps' or 'blocked', a text takes the place of both. Both directions
 * of the switch run through one mutation that reads the state again afterwards, so the switch
 * follows what was read and not what was clicked.
 */
import { useMutation } from '@tanstack/react-query'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePhonePushSwitch, usePushSupport } from './phone-push.ts'
import styles from './access.module.css'

/**
 * Keyed by the outcome of a test. 'failed' also serves for a request that was rejected.
 */
const testResults = {
  sent: 'settings.notifications.phone.testSent',
  'no-subscription': 'settings.notifications.phone.testNoSubscription',
  failed: 'settings.notifications.phone.testFailed',
} as const satisfies Record<string, PlainMessageKey>

/** Whether this browser is notified while no page of Orvane is open, and a try of it. */
export function PhoneNotices() {
  const t = useTranslation()
  const { tunnel } = useBackendClient()
  const { support, refresh } = usePushSupport()
  // With support 'none' the query is disabled and has no data, so `state.isPending` stays true and
  // the switch can't be used.
  const { state, turnOn, turnOff } = usePhonePushSwitch(support, refresh)
  // A state that isn't known yet counts as off.
  const isOn = state.data?.on === true
  const change = useMutation({
    mutationFn: (on: boolean) => (on ? turnOn() : turnOff()),
    onSettled: () => state.refetch(),
  })
  const test = useMutation({ mutationFn: () => tunnel.sendTestPush() })
  if (support === 'install-steps') return <p>{t('phone.cards.notifications.iosBody')}</p>
  if (support === 'blocked') return <p role="status">{t('phone.cards.notifications.blocked')}</p>
  // A turn-on or turn-off that went wrong can resolve to 'failed' instead of rejecting, so the
  // outcome is looked for in `data`.
  const hasFailed = change.data === 'failed' || state.isError
  // Undefined before the first test, which leaves the status text empty.
  const result = test.isError ? 'failed' : test.data
  return (
    <div className={styles.notices}>
      <SwitchRow
        label={t('remoteAccess.notices.switch')}
        description={t(hasFailed ? 'phone.cards.notifications.failed' : 'phone.cards.notifications.body')}
        checked={isOn}
        disabled={state.isPending || change.isPending}
        onCheckedChange={(checked) => change.mutate(checked)}
      />
      {isOn && (
        <div className={styles.test}>
          <Button size="sm" loading={test.isPending} onClick={() => test.mutate()}>
            {t('settings.notifications.phone.test')}
          </Button>
          <span role="status">{result && !test.isPending && t(testResults[result])}</span>
        </div>
      )}
    </div>
  )
}
