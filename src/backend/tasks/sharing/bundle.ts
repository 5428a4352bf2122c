/*
 * Defines what a shared task may contain and checks unknown data against it. `checkBundle` looks
 * at the version first and then runs the schema, which uses the small helpers above it for
 * addresses, file names and byte limits. Most faults refuse the whole bundle, but an unusable
 * remote address or branch name just becomes null.
 */
import { z } from 'zod'
import { recordOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { maxShareFileBytes } from '#common/sharing/task-share.ts'
import { validateEntityName } from '#common/text/entity-name.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import { maxNoteBytes, maxNoteTitleBytes } from '../service/task-context-store.ts'
import { damagedShare } from './share-errors.ts'

/**
 * The schema accepts exactly this number. Raising it alone would make bundles of the previous
 * version fail as damaged.
 */
export const bundleVersion = 1

/** The web address of a remote, without credentials. Undefined for one that names no host. */
export function normalizeRemoteUrl(text: string): string | undefined {
  const scp = !text.includes('://') && /^(?:[^\s@/:]+@)?([a-z\d.-]{2,}):(?!:)\/*(\S+)$/i.exec(text)
  // To the parser `host:path` is an address of the scheme `host`, but only a name with a dot or a user is taken for one.
  const url = URL.parse(scp && (!URL.canParse(text) || scp[1]!.includes('.')) ? `https://${scp[1]}/${scp[2]}` : text)
  if (!url?.hostname) return undefined
  if (url.protocol === 'ssh:' || url.protocol === 'git+ssh:') return `https://${url.hostname}${url.pathname}`
  // Origin and path leave out user, password, query and fragment, but keep a port. Other schemes
  // give undefined.
  return /^https?:$/.test(url.protocol) ? url.origin + url.pathname : undefined
}

export function isShareableLink(address: string): boolean {
  const url = URL.parse(address)
  return url !== null && address.length <= 2048 && /^https?:$/.test(url.protocol) && !url.username && !url.password
}

export const isPortableFileName = (name: string): boolean => validateEntityName(name, []).ok

/**
 * Counts UTF-8 bytes, not characters: 'é' takes two.
 */
const textOfBytes = (most: number) => z.string().refine((text) => Buffer.byteLength(text) <= most)
const label = z.string().min(1).max(2000)

/**
 * `refine` rejects a value and `transform` replaces it, so the output can differ from the input. A
 * file's `sizeBytes` must equal the decoded length of its content: 'aGk=' needs 2.
 */
const bundleSchema = z.object({
  version: z.literal(bundleVersion),
  capturedAt: z.iso.datetime(),
  task: z.object({ name: label, prompt: textOfBytes(maxNoteBytes) }),
  notes: z
    .array(z.object({ title: textOfBytes(maxNoteTitleBytes).nullable(), content: textOfBytes(maxNoteBytes) }))
    .max(500),
  links: z
    .array(z.object({ url: z.string().refine(isShareableLink), title: z.string().max(2000).nullable() }))
    .max(500),
  repositories: z
    .array(
      z.object({
        key: label,
        name: label,
        // Pages clone from it.
        remoteUrl: z
          .string()
          .nullable()
          .transform((url) => (url && normalizeRemoteUrl(url)) || null),
        branch: z
          .string()
          .nullable()
          .transform((name) => (name && isValidRefName(name) ? name : null)),
      }),
    )
    .max(50),
  files: z
    .array(
      z
        .object({
          name: z.string().refine(isPortableFileName),
          mimeType: z.string().regex(/^[\w.+-]{1,100}\/[\w.+-]{1,100}$/),
          sizeBytes: z.int().max(maxShareFileBytes),
          base64: z.string(),
        })
        .refine(({ base64, sizeBytes }) => Buffer.byteLength(base64, 'base64') === sizeBytes),
    )
    .max(500),
  conversations: z.array(z.object({ label, content: z.string() })).max(200),
})

/** The content of a shared task. */
export type TaskShareBundle = z.output<typeof bundleSchema>

/** Checks a bundle. `refuse` is called with the path of the first fault. */
export function checkBundle(value: unknown, refuse = refuseDamaged): TaskShareBundle {
  // Has to precede the schema, whose literal version would report a newer bundle as damaged. A
  // missing version gives NaN, which isn't greater, and is left to the schema.
  if (Number(recordOf(value)?.version) > bundleVersion) {
    const message = 'This task was shared from a newer version of Orvane. Update Orvane to import it.'
    throw new CodedError('newer-version', message, { kind: 'invalid' })
  }
  const { data, error } = bundleSchema.safeParse(value)
  // `refuse` must return the error, which is thrown here. Its path looks like `files[0].name`.
  if (error) throw refuse(z.core.toDotPath(error.issues[0]!.path))
  return data
}

/**
 * The path is empty when the value as a whole is wrong, and then the message names no place.
 */
const refuseDamaged = (place: string): Error =>
  damagedShare(`The shared task is damaged${place && ` in ${place}`}. Ask the sender for a new link.`)
