/*
 * Follows the connecting that the window reports and shows its stage, a button to give up and,
 * when the size is known, a bar. It draws nothing unless the record belongs to the given host.
 */
import { useMutation } from '@tanstack/react-query'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { describeConnectStage } from '#ui/remote/data/connect-stages.ts'
import { remoteMember } from '#ui/work/machines/remote-member.ts'
import { useConnectProgress } from '#ui/remote/data/window-values.ts'
import styles from '../remote-settings.module.css'

/** How far the window is that opens on the host, and the way to give that up. */
export function ConnectProgress({ configId }: { configId: string }) {
  const t = useTranslation()
  const record = useConnectProgress()
  // As a mutation, the call keeps the button in its loading state until it has settled.
  const cancel = useMutation({ mutationFn: async () => remoteMember('cancelConnect')() })
  if (record?.configId !== configId) return null
  // With 5 of 20 bytes the bar stands at 25. Without a total, or with 0, there is no bar, which
  // also avoids dividing by zero.
  const { stage, bytesDone = 0, bytesTotal } = record.progress
  const label = describeConnectStage({ stage }, t)
  return (
    <div className={styles.progress}>
      <p role="status">
        <Spinner size="sm" />
        {label}
      </p>
      <Button size="sm" loading={cancel.isPending} onClick={() => cancel.mutate()}>
        {t('common.cancel')}
      </Button>
      {!!bytesTotal && <ProgressBar label={label} percent={(bytesDone / bytesTotal) * 100} />}
    </div>
  )
}
