import { toolDisplayTitle } from '#common/agents/tool-title.ts'
import { isRecord, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import type { PermissionOption, ToolCallUpdate } from '#common/session/acp.ts'
import type { AttentionItem, ExposedAttention, PermissionAttention } from '#common/session/attention.ts'
import { baseName } from '#common/text/base-name.ts'
import { clipText } from '#common/text/clip-text.ts'

const maxExposed = 5
const maxTitleLength = 300
const maxDescriptionLength = 300
const maxDetailLength = 500
const maxOptionNameLength = 120

/** The open requests of one session, oldest first. */
export class PendingAttention {
  readonly #requests = new Map<string, AttentionItem>()
  #restored: string | null = null

  get size(): number {
    return this.#requests.size
  }

  add(item: AttentionItem): void {
    this.#requests.set(item.requestId, item)
  }

  /** Removes a request. False when there is none of this id. */
  remove(requestId: string): boolean {
    if (this.#restored === requestId) this.#restored = null
    return this.#requests.delete(requestId)
  }

  clear(): void {
    this.#restored = null
    this.#requests.clear()
  }

  markRestored(requestId: string): void {
    this.#restored = requestId
  }

  /** Forgets the restored request unless it is among those that are still open. @uncalled */
  retainRestored(openIds: ReadonlySet<string>): void {
    if (this.#restored !== null && !openIds.has(this.#restored)) this.#restored = null
  }

  /** The requests for the session's record: as many as it carries, and how many there are beyond them. */
  exposed(): { listed: ExposedAttention[]; more: number } {
    const listed = [...this.#requests.values().take(maxExposed)].map((item) => ({
      ...item,
      source: 'acp' as const,
      ...(item.requestId === this.#restored && { restored: true as const }),
    }))
    return { listed, more: this.#requests.size - listed.length }
  }
}

/** Takes a request as the agent sent it, or as the session's log keeps it. */
export function toPermissionAttention(
  requestId: string,
  request: { toolCall: ToolCallUpdate; options: readonly PermissionOption[] },
): PermissionAttention {
  const toolCall: Partial<ToolCallUpdate> = recordOf(request.toolCall) ?? {}
  const detail = toolInputText(toolCall.rawInput).trim()
  const title = honestTitle(toolCall, detail)
  const description = textOf(recordOf(toolCall.rawInput)?.description)?.trim()
  return {
    kind: 'permission',
    requestId,
    toolCallId: toolCall.toolCallId ?? '',
    title: clipText(title, maxTitleLength),
    detail: detail === title || inOneLine(detail) === title ? '' : clipText(detail, maxDetailLength),
    ...(description && { description: clipText(description, maxDescriptionLength) }),
    ...(toolCall.kind && { toolKind: toolCall.kind }),
    options: (Array.isArray(request.options) ? request.options : []).map(({ optionId, name, kind }) => ({
      optionId,
      name: clipText(String(name), maxOptionNameLength),
      kind,
    })),
  }
}

/**
 * The command in one line, with marks for its line breaks and long blanks: a command in two lines is two commands, and
 * many blanks would push its end out of sight.
 */
const inOneLine = (command: string) =>
  command
    .trim()
    .replaceAll(/\s*\n\s*/g, ' ↵ ')
    .replaceAll(/\s+/g, ' ')

/**
 * A title that says what the call really does. An agent can name it as it likes, and where there is room for one line,
 * people decide by that.
 */
function honestTitle({ title, kind, content, locations }: Partial<ToolCallUpdate>, input: string): string {
  const given = toolDisplayTitle(title, kind)
  if (kind === 'execute') return given.includes(inOneLine(input)) ? given : inOneLine(input)
  if (kind !== 'edit' && kind !== 'delete' && kind !== 'move') return given
  const named = [...recordsOf(content).filter(({ type }) => type === 'diff'), ...recordsOf(locations)]
  const files = new Set(named.flatMap(({ path }) => (textOf(path) ? baseName(String(path)) : [])))
  const unnamed = [...files].filter((name) => !given.includes(name))
  return unnamed.length > 0 ? `${given}: ${unnamed.join(', ')}` : given
}

/** A tool's input in words: its command where it has one, otherwise all of it. */
export function toolInputText(input: unknown): string {
  if (typeof input === 'string') return input
  if (input === undefined || input === null) return ''
  if (!isRecord(input)) return JSON.stringify(input)
  const { command } = input
  if (typeof command === 'string') return command
  if (Array.isArray(command) && command.every((word) => typeof word === 'string')) return command.join(' ')
  const parts = Object.entries(input).map(([name, value]) => ({ name, text: textOf(value) ?? JSON.stringify(value) }))
  if (parts.length === 1) return parts[0]!.text
  return parts.map(({ name, text }) => `${name.replaceAll('_', ' ')}: ${text}`).join(' · ')
}
