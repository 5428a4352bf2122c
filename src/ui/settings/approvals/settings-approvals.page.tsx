/*
 * Lists the standing approvals and lets each be revoked. The page reads them with a query under
 * `queryKeys.approvalGrants()`, and every row has its own mutation, which invalidates that same
 * key on success. The list is thus never edited locally: a revoked grant goes away when the new
 * read no longer contains it.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { AlwaysGrant } from '#common/approvals/approval.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { ButtonRow } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { approvalKindName } from '#ui/session/transcript/requests/approvals/kind-names.ts'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { FailedRead } from '../frame/failed-read.tsx'
import { EmptyRow } from '#ui/components/settings/open-rows.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'

/** What agents may do without asking, because the person has said "always" to a request of that kind. */
export default function ApprovalsSettingsPage() {
  const t = useTranslation()
  const section = useSettingsSections()
  const { agent } = useBackendClient()
  const {
    data: grants,
    error,
    refetch,
  } = useQuery({
    queryKey: queryKeys.approvalGrants(),
    queryFn: () => agent.listApprovalGrants(),
  })
  // The loading status needs both no data and no error, so it never stands beside the failure. The
  // empty row needs a list that has arrived with length 0, since `undefined` would mean that
  // nothing is known yet. If a later read fails, the grants read before stay listed under the
  // error.
  return (
    <SettingAnchor settingId="agents.approvals">
      <SettingsSection {...section('approvals')}>
        {error && <FailedRead error={error} retry={refetch} />}
        {!grants && !error && <LoadingStatus label={t('common.loading')} />}
        {grants?.length === 0 && <EmptyRow>{t('settings.approvals.none')}</EmptyRow>}
        {grants?.map((grant) => (
          <GrantRow key={grant.id} grant={grant} />
        ))}
      </SettingsSection>
    </SettingAnchor>
  )
}

function GrantRow({ grant }: { grant: AlwaysGrant }) {
  const t = useTranslation()
  const now = useNow()
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  // `onSuccess` returns the promise of the invalidation, so `isPending` lasts until the list has
  // been read again and the button keeps its loading state meanwhile. On failure the row stays as
  // it was, and a toast gives the cause.
  const { isPending, mutate } = useMutation({
    mutationFn: () => agent.revokeApprovalGrant(grant.id),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.approvalGrants() }),
    onError: (cause) => toast.error({ title: t('settings.approvals.revokeFailed'), cause }),
  })
  const { createdFrom, lastUsedAt, severity, useCount } = grant
  const name = approvalKindName(t, grant.kind)
  // Joins whichever of the two names exist. Without `createdFrom`, or with both names empty, the
  // result is falsy and the fact about the origin is dropped.
  const origin = createdFrom && [createdFrom.taskName, createdFrom.sessionLabel].filter(Boolean).join(', ')
  // Each entry is either a text or something falsy, which is filtered out before joining. A grant
  // with `useCount` 0, no `lastUsedAt` and only the task name "Build" yields just the text about
  // its origin. If nothing is left, the empty string becomes `undefined`, so the row gets no help
  // text.
  const facts = [
    useCount > 0 && t('settings.approvals.used', { count: useCount }),
    lastUsedAt && t('settings.approvals.lastUsed', { when: messageAgeText(t, lastUsedAt, now) ?? '' }),
    origin && t('settings.approvals.givenIn', { place: origin }),
  ]
  return (
    <ButtonRow
      label={name}
      help={facts.filter(Boolean).join(' · ') || undefined}
      status={severity === 'destructive' && <Badge variant="danger">{t('settings.approvals.destructive')}</Badge>}
    >
      <Button size="sm" loading={isPending} onClick={() => mutate()}>
        {t('settings.approvals.revoke')}
      </Button>
    </ButtonRow>
  )
}
