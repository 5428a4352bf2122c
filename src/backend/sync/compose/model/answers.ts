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

export type ReadOutput<Data> =
  | { is: 'read'; data: Data }
  | { is: 'absent' }
  | { is: 'malformed'; text: string; reason: string }
  | { is: 'misshapen'; issues: string[] }

/**
 * Reads the last `output` element that holds an answer of that shape. Commit messages may speak of such elements, so any
 * two tags may belong together.
 */
export function readOutput<Schema extends z.ZodType>(answer: string, schema: Schema): ReadOutput<z.infer<Schema>> {
  const starts = [...answer.matchAll(/<output>/g)].map(({ index }) => index + '<output>'.length)
  const ends = [...answer.matchAll(/<\/output>/g)].map(({ index }) => index)
  let failure: ReadOutput<never> | undefined
  for (const start of starts.toReversed()) {
    for (const end of [...ends.filter((at) => at >= start), answer.length]) {
      const text = unfence(answer.slice(start, end).trim())
      // Most pairs of tags hold no whole object, and are not worth reading.
      if (failure && !(text.startsWith('{') && text.endsWith('}'))) continue
      const read = parseOutput(text, schema)
      if (read.is === 'read') return read
      if (failure?.is !== 'misshapen' && (!failure || read.is === 'misshapen')) failure = read
    }
  }
  return failure ?? { is: 'absent' }
}

/** Some models fence what is in the element. */
const unfence = (text: string) => /^```\w*\n([^]*?)\n?```$/.exec(text)?.[1]?.trim() ?? text

function parseOutput<Schema extends z.ZodType>(text: string, schema: Schema): ReadOutput<z.infer<Schema>> {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (err) {
    return { is: 'malformed', text, reason: errorMessage(err) }
  }
  const read = schema.safeParse(value)
  return read.success ? { is: 'read', data: read.data } : { is: 'misshapen', issues: describeIssues(read.error) }
}

const describeIssues = (error: z.ZodError): string[] =>
  error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)

/** Reads an answer of that shape, and then holds it against what was asked. */
export function readAnswer<Schema extends z.ZodType, Result>(
  answer: string,
  schema: Schema,
  reminder: string,
  check: (data: z.infer<Schema>) => AnswerCheck<Result>,
): AnswerCheck<Result> {
  const refuse = (...errors: string[]) => ({ valid: false, errors, repairPrompt: reminder }) as const
  const read = readOutput(answer, schema)
  if (read.is === 'read') return check(read.data)
  if (read.is === 'misshapen') return refuse(...read.issues)
  if (read.is === 'absent') return refuse('No <output> tag found in response')
  return refuse(`Failed to parse response as valid JSON: ${read.reason}`, `Response tail: ${read.text.slice(-300)}`)
}

export const byNumber = (one: number, other: number): number => one - other
