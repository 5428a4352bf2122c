import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'

interface PublishChoice {
  branch: string
  replaceUpstream: boolean
}

/** Pushes a worktree's branch, and asks for what it needs. */
export type UseWorktreePush = (
  path: string,
  options: { publish?: PublishChoice; onError: (message: string | undefined) => void },
) => { pushClick: () => void; dialog: ReactNode }

const reportFailure = (path: string) => (message: string | undefined) => {
  if (message)
    toast.error({ title: translate('dashboard.preview.worktree.pushFailed'), message, context: { repo: path } })
}

/** The dialog that publishes a branch under a name that is chosen already. */
export const usePublishBranchDialog = (usePush: UseWorktreePush, path: string, publish: PublishChoice): ReactNode =>
  usePush(path, { publish, onError: reportFailure(path) }).dialog

/** Pushes once, as soon as it is shown. */
export function AutoPushOnMount({ usePush, path }: { usePush: UseWorktreePush; path: string }) {
  const { pushClick, dialog } = usePush(path, { onError: reportFailure(path) })
  const hasBegun = useRef(false)
  const begin = useEffectEvent(pushClick)
  useEffect(() => {
    if (hasBegun.current) return
    hasBegun.current = true
    begin()
  }, [])
  return dialog
}
