/*
 * Renders nothing itself, but keeps one toast in step with two facts: a stored notice that is not
 * acknowledged, and credits that are used up. When both hold the toast appears, and when either
 * ends it is taken away. Dismissing it stores the acknowledgement, which in turn ends the first
 * fact.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useRef } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { settingsLocation } from '#ui/foundation/settings/settings-entries.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAiCreditsExhausted, useAiQuotaNotice } from './ai-credits.ts'

/** Tells once in each cycle that the credits for the maker's models are used up, until the person has seen it. */
function AiQuotaToast() {
  const t = useTranslation()
  const router = useRouter()
  const credits = settingsLocation(usePages(), { sectionId: 'ai-credits', id: 'account.ai-credits' })
  const { acknowledge, pending } = useAiQuotaNotice()
  const { exhausted, resetsOn } = useAiCreditsExhausted()
  // The id of the open toast. A ref is enough, since nothing drawn depends on it.
  const shown = useRef<string>(undefined)
  const seen = useEffectEvent(acknowledge)

  const show = useEffectEvent(() => {
    // A date that can't be parsed gives NaN, which counts as false and leads to the text without a
    // date. "2026-05-01" is midnight in UTC, so formatting in UTC keeps May 1 where local time
    // would say April 30.
    const reset =
      resetsOn && Date.parse(resetsOn)
        ? new Intl.DateTimeFormat(t.locale, { dateStyle: 'long', timeZone: 'UTC' }).format(Date.parse(resetsOn))
        : null
    shown.current = toast.warning({
      title: t('aiQuota.toast.title'),
      message: reset === null ? t('aiQuota.toast.messageNoDate') : t('aiQuota.toast.message', { reset }),
      duration: Infinity,
      showCopy: false,
      ...(credits && {
        actions: [
          {
            label: t('aiQuota.toast.action'),
            effect: 'leaves',
            onClick: () => void toPlace(router, 'settings', credits),
          },
        ],
      }),
      onUserDismiss: () => seen(),
    })
  })
  const isDue = pending && exhausted
  // Clearing the id lets a later notice show a new toast.
  useEffect(() => {
    if (isDue && shown.current === undefined) show()
    if (isDue || shown.current === undefined) return
    toast.dismiss(shown.current)
    shown.current = undefined
  }, [isDue])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: AiQuotaToast } satisfies HostSlot
