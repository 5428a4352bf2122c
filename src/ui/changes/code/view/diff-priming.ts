import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** Finds the colours of a diff before it is drawn. `sourceKey` is the one that the viewer builds it with. */
export type PrimeDiff = (file: ChangedFileDiff, sourceKey: string) => Promise<void>

/** Null while no viewer is there. Lists of files use it, which must not load the renderer. */
export const diffPriming = createPageValue<PrimeDiff | null>(null)
