import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** What waits for the person on the machine that this window shows; missing until it is known. */
export const waiting = createPageValue<NeedsYouReport | undefined>(undefined)
