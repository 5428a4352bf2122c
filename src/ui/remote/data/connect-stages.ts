import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** What a connect does just now, and how much of an upload is done. */
export function describeConnectStage({ stage, bytesDone, bytesTotal }: StageProgress, t: Translator): string {
  const label = t(`remote.connect.stage.${stage}`)
  if (!bytesTotal || bytesDone === undefined) return label
  return t('remote.connect.percent', { label, percent: Math.floor(Math.min(1, bytesDone / bytesTotal) * 100) })
}
