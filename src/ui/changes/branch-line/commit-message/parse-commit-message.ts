/**
 * Turns the text of a commit message into blocks to show. The lines are first cut into groups at
 * blank lines, fences and indented code; then the groups of plain lines become paragraphs and
 * nested lists, while code passes through as it is. A last group made of trailer lines alone is
 * held back and added again as the last block. Lists are built by filling objects that already
 * stand in the result.
 */
export interface MessageList {
  ordered: boolean
  items: MessageItem[]
}

export interface MessageItem {
  text: string
  children?: MessageList
}

export type MessageBlock =
  | { kind: 'paragraph'; text: string }
  | ({ kind: 'list' } & MessageList)
  | { kind: 'code'; text: string }
  /** Who signed it off, what it mends. */
  | { kind: 'trailers'; lines: string[] }

type Group = { kind: 'lines'; lines: string[] } | Extract<MessageBlock, { kind: 'code' }>

const fence = /^ {0,3}(`{3,}|~{3,})/
const bullet = /^\s*[-*+•]\s+(.*)$/
const numbered = /^\s*\d{1,9}[.)]\s+(.*)$/
/**
 * Needs a key without spaces, a colon, a space and then text: "Signed-off-by: Ada" matches, "See
 * also: this" doesn't.
 */
const trailer = /^[A-Za-z][A-Za-z\d-]*: \S/

const nestingStep = 2
/**
 * An item indented further still joins the third list as a sibling.
 */
const deepestList = 3

const isItem = (line: string) => bullet.test(line) || numbered.test(line)
const isIndentedCode = (line: string) => /^(?: {4}|\t)/.test(line) && !isItem(line)

/** Commit messages have paragraphs, lists and code; anything else in them is text. */
export function parseCommitMessage(message: string): MessageBlock[] {
  // Trimming the ends turns lines of mere whitespace into empty ones, the only kind that
  // splitGroups takes for a break.
  const groups = splitGroups(message.split(/\r?\n/).map((line) => line.trimEnd()))
  const last = groups.at(-1)
  // A subject alone may look like one, such as "Fix: the cart".
  const isSubject = groups.length === 1 && last?.kind === 'lines' && last.lines.length === 1
  const endsWithTrailers = last?.kind === 'lines' && !isSubject && last.lines.every((line) => trailer.test(line))
  const text = endsWithTrailers ? groups.slice(0, -1) : groups
  const blocks = text.flatMap((group) => (group.kind === 'code' ? group : parseLines(group.lines)))
  return endsWithTrailers ? [...blocks, { kind: 'trailers', lines: last.lines }] : blocks
}

function splitGroups(lines: readonly string[]): Group[] {
  const groups: Group[] = []
  let pending: string[] = []
  const closePending = () => {
    if (pending.length > 0) groups.push({ kind: 'lines', lines: pending })
    pending = []
  }
  const addCode = (code: readonly string[]) => {
    if (code.some((line) => line !== '')) groups.push({ kind: 'code', text: code.join('\n') })
  }

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const opening = fence.exec(line)?.[1]
    if (opening) {
      closePending()
      const closes = (other: string) => other.trim().length >= opening.length && isOnly(other.trim(), opening[0]!)
      // Without a closing fence, the code runs to the end of the message.
      const end = lines.findIndex((other, index) => index > at && closes(other))
      addCode(lines.slice(at + 1, end < 0 ? undefined : end))
      at = end < 0 ? lines.length : end
    } else if (line === '') closePending()
    else if (pending.length === 0 && isIndentedCode(line)) {
      let end = at
      // Blank lines inside the code stay, but end marks the last line with text, so blank ones
      // after it are left out.
      for (let next = at; next < lines.length && (lines[next] === '' || isIndentedCode(lines[next]!)); next++) {
        if (lines[next] !== '') end = next
      }
      addCode(lines.slice(at, end + 1))
      at = end
    } else pending.push(line)
  }
  closePending()
  return groups
}

const isOnly = (text: string, character: string) => text !== '' && text.replaceAll(character, '') === ''

interface OpenList {
  list: MessageList
  indent: number
}

function parseLines(lines: readonly string[]): MessageBlock[] {
  const blocks: MessageBlock[] = []
  let paragraph: Extract<MessageBlock, { kind: 'paragraph' }> | undefined
  let item: MessageItem | undefined
  let itemIndent = 0
  let open: OpenList[] = []

  const openTopList = (ordered: boolean, indent: number) => {
    const list = { kind: 'list' as const, ordered, items: [] }
    blocks.push(list)
    open = [{ list, indent }]
  }

  for (const line of lines) {
    const bulleted = bullet.exec(line)
    const match = bulleted ?? numbered.exec(line)
    if (!match) {
      const text = line.trim()
      // Text below an item belongs to that item, however it is indented, until the group ends.
      const target = item ?? paragraph
      if (target) target.text += ` ${text}`
      else blocks.push((paragraph = { kind: 'paragraph', text }))
      continue
    }
    const ordered = !bulleted
    const indent = line.length - line.trimStart().length
    if (!item) openTopList(ordered, indent)
    else if (indent >= itemIndent + nestingStep && open.length < deepestList) {
      const list = { ordered, items: [] }
      item.children = list
      open.push({ list, indent })
    } else {
      // Indents of 0, 2 and 0 open a list below the first item and then close it again. The top
      // list is never closed here: a change between bullets and numbers there starts a new block,
      // while a nested list keeps the kind of its first item.
      while (open.length > 1 && indent < open.at(-1)!.indent) open.pop()
      if (open.length === 1 && open[0]!.list.ordered !== ordered) openTopList(ordered, indent)
    }
    item = { text: match[1]!.trim() }
    itemIndent = indent
    open.at(-1)!.list.items.push(item)
  }
  return blocks
}
