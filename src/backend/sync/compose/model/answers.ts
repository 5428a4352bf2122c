import { z } from 'zod'
import { errorMessage } from '#common/text/error-message.ts'

const id = z.string().min(1)
const hunkIndex = z.int().min(0)
const hunkIndices = z.array(hunkIndex)

export const analysisSchema = z.object({
  title: z.string(),
  summary: z.string(),
  concerns: z.array(z.object({ id, name: z.string(), description: z.string(), hunkIndices })),
  /** Between concerns. */
  dependencies: z.array(z.object({ from: id, to: id, reason: z.string() })).default([]),
  hunkAnnotations: z.array(z.object({ hunkIndex, concernId: id, purpose: z.string() })),
  /** Between hunks: what provides something comes first. */
  orderingConstraints: z
    .array(z.object({ provider: hunkIndex, consumer: hunkIndex, kind: z.string(), reason: z.string() }))
    .default([]),
})
export type Analysis = z.infer<typeof analysisSchema>

export const groupingSchema = z.object({
  branches: z
    .array(
      z.object({
        id,
        name: z.string(),
        title: z.string(),
        description: z.string(),
        commits: z.array(z.object({ id, message: z.string().min(1), explanation: z.string(), hunks: hunkIndices })),
      }),
    )
    .min(1),
})

export const assignmentsSchema = z.object({ assignments: z.array(z.object({ hunkIndex, commitId: id })) })

export const orderSchema = z.object({
  branches: z.array(z.object({ branchId: id, orderedCommitIds: z.array(id) })),
  rationale: z.string().default(''),
})

export const partitionSchema = z.object({
  partitions: z
    .array(z.object({ branchName: z.string(), title: z.string(), description: z.string(), commitIds: z.array(id) }))
    .min(1),
  rationale: z.string().default(''),
})

/** A usable answer, or what is wrong with it and what the model is told next. */
export type AnswerCheck<Result> =
  | { valid: true; result: Result }
  | { valid: false; errors: string[]; repairPrompt: string }

/** The text of the last `output` element. Some models fence what is in it. */
export function extractOutput(answer: string): string | undefined {
  const start = answer.lastIndexOf('<output>')
  if (start < 0) return undefined
  const end = answer.indexOf('</output>', start)
  const text = answer.slice(start + '<output>'.length, end < 0 ? undefined : end).trim()
  return /^```\w*\n([^]*?)\n?```$/.exec(text)?.[1] ?? text
}

export const describeIssues = (error: z.ZodError): string[] =>
  error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)

/** Reads an answer of that shape, and then holds it against what was asked. */
export function readAnswer<Schema extends z.ZodType, Result>(
  answer: string,
  schema: Schema,
  reminder: string,
  check: (data: z.infer<Schema>) => AnswerCheck<Result>,
): AnswerCheck<Result> {
  const refuse = (...errors: string[]) => ({ valid: false, errors, repairPrompt: reminder }) as const
  const text = extractOutput(answer)
  if (text === undefined) return refuse('No <output> tag found in response')
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (err) {
    return refuse(`Failed to parse response as valid JSON: ${errorMessage(err)}`, `Response tail: ${text.slice(-300)}`)
  }
  const read = schema.safeParse(value)
  return read.success ? check(read.data) : refuse(...describeIssues(read.error))
}

export const byNumber = (one: number, other: number): number => one - other
