import { z } from 'zod'

/** `AgreedLoss`, as pages send it and approvals store it. */
export const agreedLoss = z.object({
  head: z.string().nullable(),
  files: z.record(z.string(), z.string()).nullable(),
})
