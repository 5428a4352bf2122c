import type { IBufferRange } from '@xterm/xterm'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { WidgetHyperlink } from '../widget/core.ts'
import type { FileLink } from './file-links.ts'
import type { ResolvedFile } from './link-handler.ts'
import { rangeHolds } from './logical-line.ts'

export interface LinksOfRow {
  /** The hyperlinks that the program has set on the row. */
  hyperlinks: readonly WidgetHyperlink[]
  addresses: readonly { range: IBufferRange; text: string }[]
  files: readonly FileLink[]
  issues: readonly { range: IBufferRange; resource: LinkResource }[]
}

export interface LinkOpeners {
  address: (text: string) => Promise<(() => void) | null>
  file: (file: ResolvedFile) => void
  resource: (resource: LinkResource) => void
}

export interface LinkHere {
  range: IBufferRange
  open: () => void
}

/**
 * The link at a position of the buffer. Where several overlap, hyperlinks and addresses come first, then files, then
 * pull requests and issues.
 */
export async function linkAtPosition(
  position: { x: number; y: number },
  { hyperlinks, addresses, files, issues }: LinksOfRow,
  openers: LinkOpeners,
): Promise<LinkHere | null> {
  const isHere = ({ range }: { range: IBufferRange }) => rangeHolds(range, position)
  const texts = [
    ...hyperlinks.filter(isHere).map(({ range, uri }) => ({ range, text: uri })),
    ...addresses.filter(isHere),
  ]
  for (const { range, text } of texts) {
    const open = await openers.address(text)
    if (open) return { range, open }
  }
  const file = files.find(isHere)
  if (file) return { range: file.range, open: () => openers.file(file.file) }
  const issue = issues.find(isHere)
  return issue ? { range: issue.range, open: () => openers.resource(issue.resource) } : null
}
