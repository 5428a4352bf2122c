import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenTargetWindow } from '../data/actions.ts'
import { isGivenUp, presentConnectFailure } from '../data/connect-failures.ts'

/** Opens a window on a host, and says why that failed. `password` was typed for it before. */
export function useOpenHostWindow(config: ConnectionConfig, password?: string) {
  const t = useTranslation()
  const { mutate, isPending } = useOpenTargetWindow()
  return {
    isOpening: isPending,
    open() {
      mutate(
        { config, prompts: { mayAsk: true }, ...(password && { credentials: { password } }) },
        {
          onError(err) {
            if (isGivenUp(err)) return
            const { headline, detail, diagnostic } = presentConnectFailure(config, err, t)
            toast.error({ title: headline, message: detail ?? diagnostic, cause: err })
          },
        },
      )
    },
  }
}
