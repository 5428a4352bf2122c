/*
 * Shows that a commit is running and lets the person ask the backend to cancel it. One flag drives
 * both the text and the state of the button. It is set before the request goes out and taken back
 * only when that request fails, so after a success the cancelling text stays until the component
 * unmounts.
 */
import { useState } from 'react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { gitErrorText } from '#ui/work/git/git-error-text.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './commit.module.css'

/** Shown while a commit runs. Once it is cancelled, a hook has some seconds to end. */
export function CommitProgress({ repoPath }: { repoPath: string }) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const [isCancelling, setIsCancelling] = useState(false)

  async function cancel() {
    setIsCancelling(true)
    announceText(t('changesOverlay.cancellingCommit'))
    try {
      await git.cancelCommit(repoPath)
    } catch (error) {
      // The commit was not cancelled as far as is known here, so the button offers it again.
      setIsCancelling(false)
      toast.error({ title: gitErrorText(t, error), message: null, cause: error })
    }
  }

  return (
    <>
      <span className={styles.block}>
        {t(isCancelling ? 'changesOverlay.cancellingCommit' : 'changesOverlay.committing')}
      </span>
      <Button size="sm" variant="ghost" aria-disabled={isCancelling} onClick={() => void cancel()}>
        {t('changesOverlay.cancelCommit')}
      </Button>
    </>
  )
}
