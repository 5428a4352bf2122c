import { Plus } from 'lucide-react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { openPullRequestDialog } from '#ui/changes/dialogs/github/open-dialogs.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** The account that opens pull requests unless the person chooses another; nothing where none can. */
export function findPullRequestConnection(connected: readonly ProviderSummary[]): string | undefined {
  const { connections = [], readTokenId } = connected.find(({ id }) => id === 'github') ?? {}
  const usable = connections.filter(({ status = 'ok' }) => status === 'ok')
  const chosen = usable.find(({ tokenId }) => tokenId === readTokenId) ?? usable.find(({ primary }) => primary)
  return (chosen ?? usable[0])?.tokenId
}

export function CreatePullRequestButton({ connectionId }: { connectionId: string }) {
  const t = useTranslation()
  return (
    <Button
      variant="quiet"
      size="sm"
      onClick={({ currentTarget: opener }) => openPullRequestDialog({ kind: 'create', connectionId, opener })}
    >
      <Plus aria-hidden />
      {t('githubPullRequests.create')}
    </Button>
  )
}
