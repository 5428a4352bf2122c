import { z } from 'zod'
import { invalidRequest } from '#common/server/coded-error.ts'

type Inputs<Schemas> = { [Index in keyof Schemas]: z.input<Schemas[Index]> }
type Outputs<Schemas> = { [Index in keyof Schemas]: z.output<Schemas[Index]> }

const argumentSchemas = new WeakMap<object, readonly z.ZodType[]>()

/**
 * Makes a handler with a schema for each of its arguments. What a page sent is parsed before the handler runs, and the
 * compiler checks that the schemas accept everything that the method's signature allows.
 */
export function checked<const Schemas extends z.ZodType[], Answer>(
  schemas: Schemas,
  handler: (...args: Outputs<Schemas>) => Answer,
): (...args: Inputs<Schemas>) => Answer {
  // A function of its own: a service's method may stand behind several requests, each with its schemas.
  const serve = (...args: unknown[]) => handler(...(args as Outputs<Schemas>))
  argumentSchemas.set(serve, schemas)
  return serve
}

/** Parses the arguments with the schemas of `checked`. A handler without schemas checks them itself. */
export function applyArgumentSchemas(
  handler: (...args: unknown[]) => unknown,
  argumentNames: readonly string[],
): (...args: unknown[]) => unknown {
  const schemas = argumentSchemas.get(handler)
  if (!schemas) return handler
  return (...args) => handler(...schemas.map((schema, at) => parseArgument(schema, args[at], argumentNames[at])))
}

function parseArgument(schema: z.ZodType, value: unknown, name: string | undefined): unknown {
  const { data, error } = schema.safeParse(value)
  if (!error) return data
  if (name && value == null) throw invalidRequest(`${name} is required`)
  const { path, message } = error.issues[0]!
  const place = z.core.toDotPath(name ? [name, ...path] : path)
  throw invalidRequest(`The request is not valid${place && ` in ${place}`}. ${message}.`)
}

/**
 * A text that names something: an id, a path or a branch. It must not contain a NUL, which neither the database nor the
 * disk accepts.
 */
export const id = z
  .string()
  .min(1)
  .refine((text) => !text.includes('\0'), 'It holds a NUL character')

/** An argument that may be left out. JSON has no `undefined`, so over HTTP it arrives as null. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? undefined)

/** An argument whose null means something; one that is left out counts as null. */
export const orNull = <Schema extends z.ZodType>(schema: Schema) => schema.nullish().transform((value) => value ?? null)

/** A text that may be left out. A form or a query sends an empty one for that. */
export const optionalText = z
  .string()
  .nullish()
  .transform((text) => text || undefined)

/** A switch that is off when it is left out. */
export const flag = z.boolean().nullish().transform(Boolean)
