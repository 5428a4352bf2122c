import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'

/** For pushes of a worktree that no view around them reports. */
export const reportPushFailure =
  (path: string) =>
  (cause: unknown): void =>
    void toast.error({ title: translate('dashboard.preview.worktree.pushFailed'), cause, context: { repo: path } })
