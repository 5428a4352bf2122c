import type { ReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { Translator } from '#contract/messages/translator.ts'

interface ListRead {
  error: Error | null
  data: ReadCoverage | undefined
}

/** Why these lists of a provider may lack something: a read has failed, or that of one of its connections. */
export function listError(t: Translator, providerId: ProviderId, ...reads: readonly ListRead[]): Error | null {
  const failed = reads.find(({ error }) => error !== null)
  if (failed) return failed.error
  if (!reads.some(({ data }) => data?.fetchFailed)) return null
  return new Error(t('taskDetail.addDialog.provider.partial', { providers: providerNames[providerId] }))
}
