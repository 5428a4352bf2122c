/*
 * Draws one card for each start failure it is given and passes clicks and swipes to the callbacks
 * in the model. It keeps no state: whether a retry is possible or pending is decided by whoever
 * builds the models. A failure caused by missing trust gets a card that asks for it, and other
 * failures show their message with a retry button.
 */
import { CircleAlert } from 'lucide-react'
import { findMissingTrust, TrustNotice } from '#ui/changes/trust/trust-notice.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSideSwipe } from '../phone/swipes.ts'
import type { StartFailureCardModel } from './start-failures.ts'
import styles from './start-failures.module.css'

/** Why agents of the task did not start, with a way to try each again. */
export function StartFailureCards({ failures }: { failures: readonly StartFailureCardModel[] }) {
  // Without failures there is no empty container left in the layout.
  if (failures.length === 0) return null
  return (
    <div className={styles.cards}>
      {failures.map((model) => (
        <StartFailureCard key={model.failure.failureId} {...model} />
      ))}
    </div>
  )
}

/**
 * The trust question is shown only while a retry is available. Once trust is given and the retry
 * is pending, the same failure falls through to the ordinary card, whose button shows the loading
 * state.
 */
function StartFailureCard({ failure, agentName, retry, onRetry, onDismiss }: StartFailureCardModel) {
  const t = useTranslation()
  // A swipe to the side dismisses just as the button does. consumeSwiped is taken out so that the
  // remaining props can be spread onto the wrapper.
  const { consumeSwiped, ...swipe } = useSideSwipe(onDismiss)
  const missingTrust = findMissingTrust(failure.error)
  // Built once, because either card offers it among its actions.
  const dismiss = (
    <Button variant="ghost" size="sm" onClick={onDismiss}>
      {t('taskDetail.startFailed.dismiss')}
    </Button>
  )
  return (
    <div
      {...swipe}
      // The click that ends a swipe presses nothing.
      onClickCapture={(event) => consumeSwiped() && event.stopPropagation()}
    >
      {missingTrust.length > 0 && retry === 'available' ? (
        <TrustNotice locations={missingTrust} onTrusted={onRetry} otherActions={dismiss} />
      ) : (
        <NoticeCard
          tone="danger"
          icon={CircleAlert}
          title={t('taskDetail.startFailed.title', { agent: agentName })}
          actions={
            <>
              {dismiss}
              <Button size="sm" loading={retry === 'pending'} onClick={onRetry}>
                {t(retry === 'pending' ? 'taskDetail.startFailed.retrying' : 'taskDetail.startFailed.retry')}
              </Button>
            </>
          }
        >
          <p className={styles.reason}>{failure.error.message}</p>
        </NoticeCard>
      )}
    </div>
  )
}
