/*
 * Tells the person why nothing can be cleaned up on the host at the moment, from the flags that
 * computeCleanupGating works out. A running check hides the other two reasons, and with no reason
 * left nothing is rendered.
 */
import { TriangleAlert } from 'lucide-react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { canAnswerSsh } from '#ui/remote/data/connect-failures.ts'
import type { CleanupGating } from './cleanup-gating.ts'

type Gates = Pick<CleanupGating, 'remoteCleanupProbing' | 'remoteCleanupBlocked' | 'remoteCleanupGated'>

/** Why the host can't be cleaned up now. */
export function CleanupGateNotices({ remoteCleanupProbing, remoteCleanupBlocked, remoteCleanupGated }: Gates) {
  const t = useTranslation()
  if (remoteCleanupProbing) return <LoadingStatus label={t('remote.cleanup.checkingConnection')} />
  // Blocked goes before gated, since another password doesn't help with a host that can't be
  // reached. The word chosen here also becomes part of the translation keys below.
  const gate = remoteCleanupBlocked ? 'blocked' : remoteCleanupGated ? 'gated' : undefined
  if (!gate) return null
  return (
    <NoticeCard tone="warning" icon={TriangleAlert} title={t(`remote.cleanup.${gate}Title`)}>
      <p>
        {t(gate === 'gated' && !canAnswerSsh() ? 'remote.connect.refusedFromWindows' : `remote.cleanup.${gate}Body`)}
      </p>
    </NoticeCard>
  )
}
