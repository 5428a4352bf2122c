import { z } from 'zod'
import { nothingAgreed } from '#common/git/agreed-loss.ts'

/** `AgreedLoss`, as pages send it and approvals store it. */
export const agreedLoss = z.object({
  head: z.string().nullable(),
  files: z.record(z.string(), z.string()).nullable(),
})

/** An approval of an earlier version says only how much was lost, and not what: whoever has something to lose is asked anew. */
export const storedAgreement = agreedLoss.default(nothingAgreed)
