/*
 * Reads the ids that agents pass as arguments and writes ids in the `kind:raw` form. Parsing
 * splits the text into kind and id first, then holds the kind against those the argument takes,
 * and checks the id itself last. The refusals raised here carry the code `badId` and name the
 * forms to pass.
 */
import { looksLikeLink, parseEntityLink } from '#common/links/entity-link.ts'
import { clipText } from '#common/text/clip-text.ts'
import { ToolError } from '../tool-error.ts'

const toolIdKinds = [
  'task',
  'session',
  'approval',
  'group',
  'command',
  'repo',
  'worktree',
  'folder',
  'note',
  'file',
  'comment',
  'terminal',
  'request',
  'account',
  'automation',
  'view',
] as const
export type ToolIdKind = (typeof toolIdKinds)[number]

/** An id as answers write it. */
export const typedId = (kind: ToolIdKind, raw: string): string => `${kind}:${raw}`

const uuid = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
/**
 * Needs at least one character, so `task:` with nothing behind it is refused by this pattern.
 */
const bareId = /^[^\s\p{Cc}]{1,512}$/u
const maxShownLength = 120

/** Reads an id argument: a typed id, a link of the application, or a bare id where only one kind is taken. */
export function parseToolId<Kind extends ToolIdKind>(
  value: string,
  kinds: Kind | readonly Kind[],
  argName: string,
): { kind: Kind; raw: string } {
  const accepted: readonly Kind[] = typeof kinds === 'string' ? [kinds] : kinds
  const text = value.trim()
  const shown = JSON.stringify(clipText(text, maxShownLength))
  const forms = accepted.map((kind) => `${kind}:…`).join(' or ')
  const badId = () => new ToolError(`${shown} is not an id that ${argName} takes. Pass ${forms}.`, 'badId')

  const named = looksLikeLink(text) ? parseEntityLink(text) : splitTypedId(text)
  if (!named) throw badId()
  if (!named.kind && accepted.length !== 1) throw badId()
  // An id without a kind is compared with the candidate itself and so gets the first one. The
  // check above has made sure that there is just one.
  const kind = accepted.find((candidate) => candidate === (named.kind ?? candidate))
  if (!kind) {
    throw new ToolError(
      `${shown} is a ${named.kind} id, but ${argName} takes a ${accepted.join(' or ')} id. Pass ${forms}.`,
      'badId',
    )
  }
  if (!bareId.test(named.id)) throw badId()
  // Only UUIDs are lowered; any other id keeps its case.
  return { kind, raw: uuid.test(named.id) ? named.id.toLowerCase() : named.id }
}

/**
 * An unknown prefix isn't split off: `foo:1` comes back whole and without a kind.
 */
function splitTypedId(text: string): { kind?: ToolIdKind; id: string } {
  const kind = toolIdKinds.find((known) => text.startsWith(`${known}:`))
  return kind ? { kind, id: text.slice(kind.length + 1) } : { id: text }
}
