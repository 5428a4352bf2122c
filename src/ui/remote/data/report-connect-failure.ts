/*
 * Makes a handler for a failed connect that shows the failure as an error toast and passes the
 * cause along.
 */
import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { describeConnectFailure, isGivenUp, type FailedConnection } from './connect-failures.ts'

/** For a connect that no view follows. */
export const reportConnectFailure =
  (connection: FailedConnection) =>
  (cause: unknown): void => {
    // Otherwise a dismissed question would raise a toast.
    if (isGivenUp(cause)) return
    const { headline, detail } = describeConnectFailure(connection, cause, translate)
    toast.error({ title: headline, message: detail, cause })
  }
