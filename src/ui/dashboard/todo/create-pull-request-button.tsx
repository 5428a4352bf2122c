/*
 * Draws the button that opens the dialog for a new pull request on one connection. The opener is
 * taken from currentTarget, so a press on the plus sign still hands over the element that listens.
 */
import { Plus } from 'lucide-react'
import { openPullRequestDialog } from '#ui/providers/dialogs/open-dialogs.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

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
