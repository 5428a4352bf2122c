import { parseEntityLink } from '#common/links/entity-link.ts'
import { findAppLinksInText } from '#ui/foundation/links/links-in-text.ts'
import { openAppLink } from '#ui/foundation/links/open-app-link.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import type { TextSpan } from './find-terminal-links.ts'
import { parseFileLinkUrl, type FileTarget } from './file-link-url.ts'
import type { ProbePaths } from './path-probes.ts'

/** A file that exists. */
export interface ResolvedFile extends FileTarget {
  kind: string
}

export interface AppLinkHandling {
  /** The target of a link to something in Orvane; null for every other link. */
  ownTarget: (text: string) => { url: string } | null
  open: (url: string) => void
  find: (text: string) => readonly TextSpan[]
}

const ownLinks: AppLinkHandling = {
  ownTarget: (text) => (parseEntityLink(text) ? { url: text } : null),
  open: openAppLink,
  find: (text) => findAppLinksInText(text).filter(({ scheme }) => scheme !== null),
}

export interface TerminalLinkActions {
  showAddress: (event: MouseEvent, text: string) => void
  clearHover: () => void
  openExternally?: (url: string) => void
  probe?: ProbePaths
  openFile?: (event: MouseEvent, file: ResolvedFile) => void
  showFile?: (event: MouseEvent, file: ResolvedFile) => void
  appLinks?: AppLinkHandling
  /** Null when this click opens no links. */
  gate: (event: MouseEvent) => unknown
  onFollow: (event: MouseEvent) => void
}

export interface TerminalLinkHandler {
  activate: (event: MouseEvent, text: string) => void
  hover: (event: MouseEvent, text: string) => void
  leave: () => void
  findOrvaneLinks: AppLinkHandling['find']
  /** Answers a function that opens the link; null for a link that leads nowhere. */
  opener: (text: string, openFile: (file: ResolvedFile) => void) => Promise<(() => void) | null>
}

/**
 * Opens the links of a terminal. Only web and mail addresses are passed to other applications: a program can print any
 * address, and others could start something on the person's computer.
 */
export function createTerminalLinkHandler({
  showAddress,
  clearHover,
  openExternally = openExternalAddress,
  probe = async () => [],
  openFile = () => {},
  showFile = () => {},
  appLinks = ownLinks,
  gate,
  onFollow,
}: TerminalLinkActions): TerminalLinkHandler {
  /** Grows with each move of the pointer, so that a late answer about an earlier link is ignored. */
  let hovered = 0

  async function resolve({ path, line, column }: FileTarget): Promise<ResolvedFile | undefined> {
    const [found] = await probe([path])
    if (!found?.exists) return undefined
    const place = { ...(line !== undefined && { line }), ...(column !== undefined && { column }) }
    return { path: found.resolvedPath ?? path, kind: found.kind ?? 'other', ...place }
  }

  function actionOf(text: string): (() => void) | null {
    const own = appLinks.ownTarget(text)
    if (own) return () => appLinks.open(own.url)
    const address = safeLink(text)
    return address ? () => openExternally(address) : null
  }

  return {
    findOrvaneLinks: appLinks.find,
    activate(event, text) {
      if (gate(event) === null) return
      const file = parseFileLinkUrl(text)
      if (file) {
        event.preventDefault()
        void resolve(file).then(
          (found) => {
            if (!found) return
            clearHover()
            openFile(event, found)
          },
          () => {},
        )
        return
      }
      const action = actionOf(text)
      if (!action) return
      event.preventDefault()
      clearHover()
      onFollow(event)
      action()
    },
    hover(event, text) {
      const current = ++hovered
      const file = parseFileLinkUrl(text)
      if (!file) {
        if (actionOf(text)) showAddress(event, text)
        return
      }
      void resolve(file).then(
        (found) => {
          if (found && current === hovered) showFile(event, found)
        },
        () => {},
      )
    },
    leave() {
      hovered++
      clearHover()
    },
    async opener(text, open) {
      const file = parseFileLinkUrl(text)
      if (!file) return actionOf(text)
      const found = await resolve(file).catch(() => undefined)
      return found ? () => open(found) : null
    },
  }
}
