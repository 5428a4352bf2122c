import { z } from 'zod'

const name = z.string().min(1)
const count = z.int().min(0)
const positive = z.int().min(1)

const runSchema = z.object({
  runId: name,
  sessionId: name,
  adapterId: name,
  accountId: z.string().nullable(),
  conversationScope: z.string().optional(),
  originalLaunchProof: name,
  mode: z.enum(['apply', 'suppress']).optional(),
  ephemeral: z.boolean().optional(),
  epoch: name,
  tokenDigest: name,
  root: z.object({ pid: positive, startIdentity: name }).optional(),
  orbiterIncarnation: z.string().optional(),
  sealed: z.boolean(),
  suspended: z.boolean().optional(),
  lastSeq: count,
  receipts: z.array(z.object({ seq: positive, digest: name })),
  gaps: z.array(z.object({ from: positive, to: positive })),
  confirmedSeq: count.optional(),
  loss: z.object({ revision: positive, from: positive, to: positive, digest: name }).optional(),
  retiredAt: z.number().optional().catch(undefined),
  discardedGaps: z.number().optional().catch(undefined),
})

/** One launch of a program that sends sealed events, as it is stored. */
export type NativeHookRun = z.infer<typeof runSchema>

export const parseNativeHookRun = (value: unknown) => runSchema.safeParse(value).data

const lossSchema = z
  .object({
    hostPid: positive,
    revision: positive,
    from: positive,
    to: positive,
    seq: positive,
    reason: z.enum(['capacity', 'projection', 'size', 'delivery']),
  })
  .refine(({ from, to, seq }) => from <= to && seq === to)

export const parseLossReport = (value: unknown) => lossSchema.safeParse(value).data

const eventSchema = z.object({
  kind: z.literal('event'),
  seq: positive,
  hostPid: positive,
  event: name,
  hookInput: z.record(z.string(), z.unknown()),
})

export type SealedEvent = z.infer<typeof eventSchema>

export const parseSealedEvent = (value: unknown) => eventSchema.safeParse(value).data

const keptReceipts = 64
const keptGaps = 32

/**
 * Enters an event in the run's numbering. Only a `new` one is acted on: what comes `again` or late would take the session
 * back. A `conflict` is another event under a number that was used.
 */
export function receiveEvent(run: NativeHookRun, seq: number, digest: string): 'new' | 'again' | 'conflict' {
  if (seq <= run.lastSeq) {
    const receipt = run.receipts.find((known) => known.seq === seq)
    return receipt && receipt.digest !== digest ? 'conflict' : 'again'
  }
  const gaps = seq > run.lastSeq + 1 ? [...run.gaps, { from: run.lastSeq + 1, to: seq - 1 }] : run.gaps
  if (gaps.length > keptGaps) run.discardedGaps = (run.discardedGaps ?? 0) + 1
  run.gaps = gaps.slice(-keptGaps)
  run.receipts = [...run.receipts, { seq, digest }].slice(-keptReceipts)
  run.lastSeq = seq
  return 'new'
}

/** Whether events were lost since a turn last began or ended, so that nobody knows what the program does. */
export const isActivityUnconfirmed = ({ loss, gaps, confirmedSeq = 0 }: NativeHookRun) =>
  Math.max(loss?.to ?? 0, gaps.at(-1)?.to ?? 0) > confirmedSeq
