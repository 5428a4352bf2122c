import { createPageValue } from '#ui/foundation/page-value.ts'
import type { LinkedSession } from '../frame/flows.ts'

/** The new sessions that links ask for. The person is shown one after the other, and starts or drops each. */
export const linkedSessions = createPageValue<readonly (LinkedSession & { id: string })[]>([])
