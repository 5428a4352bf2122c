import { useImportSources } from '../import/import-queries.ts'

/** Whether there is anything to bring over from another app; undefined until that is known. */
export function useImportOffer(): boolean | undefined {
  const { sources, counts } = useImportSources()
  // The step itself says of an app that it can't be read, and tries again.
  if (counts.some(({ data, isError }) => isError || (data ?? 0) > 0)) return true
  const isKnown = !sources.isPending && counts.every(({ isPending }) => !isPending)
  return isKnown ? false : undefined
}
