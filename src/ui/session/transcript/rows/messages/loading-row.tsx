/*
 * Shows the loading status, with its translated label, for a transcript.
 */
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export const LoadingRow = () => <LoadingStatus label={useTranslation()('chat.transcript.loading')} />
