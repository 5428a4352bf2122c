/*
 * Turns a refused start into a card that asks for trust. findMissingTrust reads the locations from
 * the code and data of the refusal, and TrustNotice sends the whole list to the backend in one
 * call when the button is pressed. onTrusted runs only once that call has succeeded. If it fails,
 * the card shows the error's message and the button can be pressed again.
 */
import { useMutation } from '@tanstack/react-query'
import { ShieldQuestion } from 'lucide-react'
import type { ReactNode } from 'react'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import { recordOf } from '#common/json/read.ts'
import { showHidden } from '#common/text/hidden-characters.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { findForks, ForkQuestion } from './fork-question.tsx'

/** What the person can trust so that a refused start goes through. */
export function findMissingTrust({ code, data }: { code?: string; data?: unknown }): UntrustedLocation[] {
  // The fallback to an empty object lets the destructuring work when recordOf gives nothing, and
  // locations is then undefined.
  const { locations } = recordOf(data) ?? {}
  // Another code, or locations that are no array, gives an empty list rather than an error.
  return code === 'REPO_UNTRUSTED' && Array.isArray(locations) ? (locations as UntrustedLocation[]) : []
}

interface TrustNoticeProps {
  locations: readonly UntrustedLocation[]
  /** Starts what was refused. */
  onTrusted: () => void
  /** What the person can do in place of trusting. */
  otherActions?: ReactNode
}

/** Asks for the trust without which no agent starts. */
export function TrustNotice({ locations, onTrusted, otherActions }: TrustNoticeProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const trust = useMutation({ mutationFn: () => app.trustLocations(locations), onSuccess: onTrusted })
  const [stranger] = findForks(locations)
  // A fork goes before an outside path in the title, and only the first of each is looked at. With
  // neither, name stays undefined and the general title is used. When there is a fork, the body
  // paragraph is left out, since ForkQuestion has its own.
  const outside = locations.find(({ kind }) => kind === 'path')
  const name = stranger?.fork ?? outside?.id
  return (
    <NoticeCard
      tone="warning"
      icon={ShieldQuestion}
      title={
        name === undefined
          ? t('taskComposer.start.trustTitle')
          : t('taskComposer.trust.title', { names: showHidden(name) })
      }
      actions={
        <>
          {otherActions}
          <Button variant="primary" size="sm" loading={trust.isPending} onClick={() => trust.mutate()}>
            {t('taskComposer.trust.action')}
          </Button>
        </>
      }
    >
      <ForkQuestion locations={locations} />
      {!stranger && <p>{t(outside ? 'taskComposer.trust.bodyOutside' : 'taskComposer.trust.body')}</p>}
      {trust.error && <p>{trust.error.message}</p>}
    </NoticeCard>
  )
}
