import type { ILink, ILinkProvider } from '@xterm/xterm'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { rangeTouchesRow, type LogicalLine } from './logical-line.ts'

/** The task's pull requests and issues by number, for references such as `#12`. */
export type IssueLinkMap = ReadonlyMap<string, LinkResource>

const noLinks: IssueLinkMap = new Map()
/** Whether an address is a page for creating a pull request, which has no number yet. */
const isUnmade = (url: string) => /\/(?:compare|pull\/new|merge_requests\/new|pull-requests\/new)\b/.test(url)
const numberOf = ({ identifier }: LinkResource) => /(?:^|#)(\d+)$/.exec(identifier ?? '')?.[1]

/** Makes the map. A number that two items of the task share is left out. */
export function buildIssueLinkMap(
  resources: readonly TaskResourceRecord[] | undefined,
  repoId: string | null,
): IssueLinkMap {
  if (!resources) return noLinks
  const links = new Map<string, LinkResource | null>()
  for (const resource of resources) {
    if (resource.kind !== 'link' || resource.bindingState !== 'live') continue
    const { linkKind, url, scope } = resource
    if (linkKind !== 'issue' && linkKind !== 'pr') continue
    if (linkKind === 'pr' && isUnmade(url)) continue
    if (repoId && scope && scope.repoId !== repoId) continue
    const number = numberOf(resource)
    if (!number) continue
    const known = links.get(number)
    if (known === undefined) links.set(number, resource)
    else if (known?.url !== url) links.set(number, null)
  }
  const clear = [...links].filter((entry): entry is [string, LinkResource] => entry[1] !== null)
  return clear.length > 0 ? new Map(clear) : noLinks
}

interface IssueRefOptions {
  /** Reads the line that contains a row. Rows count from 0. */
  readLine: (row: number) => LogicalLine | null
  links: () => IssueLinkMap
  activate: (resource: LinkResource, event: MouseEvent) => void
  hover: (event: MouseEvent, resource: LinkResource) => void
  leave: () => void
  /** Whether this click opens links. */
  gate: (event: MouseEvent) => boolean
}

/** Links references such as `#12` to the task's pull request or issue with that number. */
export class IssueRefLinkProvider implements ILinkProvider {
  readonly #options: IssueRefOptions

  constructor(options: IssueRefOptions) {
    this.#options = options
  }

  /** The links on a row. Rows count from 1. */
  resolvedLinks(row: number): { range: ILink['range']; resource: LinkResource }[] {
    const links = this.#options.links()
    const line = links.size > 0 ? this.#options.readLine(row - 1) : null
    if (!line) return []
    return [...line.text.matchAll(/(?<![\w&/#])#(\d+)(?![\w-])/g)].flatMap(({ 0: text, 1: number, index }) => {
      const resource = links.get(number!)
      const range = line.rangeOf(index, index + text.length)
      return resource && rangeTouchesRow(range, row) ? [{ range, resource }] : []
    })
  }

  provideLinks(row: number, callback: (links: ILink[] | undefined) => void): void {
    const { activate, hover, leave, gate } = this.#options
    const links = this.resolvedLinks(row).map(({ range, resource }) => ({
      range,
      text: resource.url,
      activate: (event: MouseEvent) => {
        if (gate(event)) activate(resource, event)
      },
      hover: (event: MouseEvent) => hover(event, resource),
      leave,
    }))
    callback(links.length > 0 ? links : undefined)
  }
}
