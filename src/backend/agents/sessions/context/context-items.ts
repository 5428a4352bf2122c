import { injectedContextTag, stripInjectedContext } from '#common/prompts/injected-context.ts'
import { contextBlock, escapeContextBlockBody } from './context-block.ts'

/** What a task tells its agents. Items other than notes are told as resources. */
export interface ContextItem {
  id: string
  type: 'markdown' | (string & {})
  /** A number that rises with every change. */
  version: number
  title?: string | null
  content?: string
  /** `launch`: what the task was launched with. `prompt`: the task's own prompt. Everything else is a note. */
  origin?: 'launch' | 'prompt' | 'user' | (string & {})
}

/** `reference`: the agent reads notes through its tools. `inline`: it has no such tools. */
export type NoteDelivery = 'reference' | 'inline'

const maxLaunchBytes = 12_288

const { contextItem: itemTag } = injectedContextTag
const preface = `Each <${itemTag}> block below has an id, type and version. A later block with the same id and a higher version replaces it, and removed="true" withdraws it: disregard its earlier instructions.`
const referencePreface =
  ' A markdown block without a body is a note; read it with task_note_read and its noteId when you need it.'

/** The block that tells an agent of its task's items; empty when there is nothing to say. */
export function renderContextItemsBlock(
  items: readonly ContextItem[],
  removedIds: readonly string[],
  firstTime: boolean,
  delivery: NoteDelivery,
): string {
  const blocks = [
    ...items.filter(({ type }) => type === 'markdown').map((item) => renderItem(item, delivery)),
    ...removedIds.map((id) => contextBlock(itemTag, { id, removed: 'true' })),
  ]
  if (blocks.length === 0) return ''
  if (firstTime) blocks.unshift(preface + (delivery === 'reference' ? referencePreface : ''))
  return blocks.join('\n\n')
}

function renderItem({ id, type, version, title, content = '', origin }: ContextItem, delivery: NoteDelivery): string {
  const attributes = { id, type, version, title: title || undefined }
  const size = Buffer.byteLength(content)
  const hasBody = origin === 'prompt' || (origin === 'launch' && size <= maxLaunchBytes) || delivery === 'inline'
  if (!hasBody) return contextBlock(itemTag, { ...attributes, size })
  const kind = origin === 'prompt' || origin === 'launch' ? origin : undefined
  return contextBlock(itemTag, { ...attributes, kind }, escapeContextBlockBody(kind ? ownWordsOf(content) : content))
}

/** The person's own words of a prompt, without the context that was once sent in front of them. */
export function ownWordsOf(prompt: string): string {
  return stripInjectedContext(prompt).trim()
}
