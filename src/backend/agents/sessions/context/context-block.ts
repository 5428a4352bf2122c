import { injectedContextTag } from '#common/prompts/injected-context.ts'

type ContextTag = (typeof injectedContextTag)[keyof typeof injectedContextTag]

/** A block of context for an agent. Without a body it is one tag that closes itself; attributes may be left undefined. */
export function contextBlock(
  tag: ContextTag,
  attributes: Record<string, string | number | undefined>,
  body?: string,
): string {
  const head = [
    tag,
    ...Object.entries(attributes)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}="${escapeContextAttribute(String(value))}"`),
  ].join(' ')
  return body === undefined ? `<${head}/>` : `<${head}>\n${body}\n</${tag}>`
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/** Escapes a text for an attribute, so that it stays on one line, and can't end the value or its tag. */
export function escapeContextAttribute(value: string): string {
  return value.replace(/\s+/g, ' ').replace(/[&<>"]/g, (character) => entities[character]!)
}

/**
 * Keeps what others wrote from passing as Orvane's own words: no tag in it opens or closes a block. All else stays as
 * it is, since agents read code and markup in notes.
 */
export function escapeContextBlockBody(text: string): string {
  return text.replace(/<(?=[\s/]*orvane-)/gi, '&lt;')
}
