/*
 * Turns addresses, file paths and issue references in a terminal's output into links that open on
 * a click or a tap. A mouse goes through the providers registered with the terminal: they answer
 * for one row at a time, and their links are gated by `follows`. A finger goes through `tap`,
 * which collects the links of the touched row itself and opens the one at that position. Both read
 * the options when the event comes, so a changed setting counts without installing the links
 * again.
 */
import type { ILink } from '@xterm/xterm'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { hyperlinksOnRow } from '../widget/core.ts'
import type { TerminalWidget } from '../widget/create-widget.ts'
import { findFileLinks } from './file-links.ts'
import { findTerminalLinks } from './find-terminal-links.ts'
import { hideLinkHoverTip, showLinkHoverTip } from './hover-tip.ts'
import { IssueRefLinkProvider, type IssueLinkMap } from './issue-links.ts'
import { createTerminalLinkHandler, type ResolvedFile } from './link-handler.ts'
import { linkAtPosition } from './link-at-position.ts'
import { rangeTouchesRow, readLogicalLine } from './logical-line.ts'
import type { ProbePaths } from './path-probes.ts'

export interface TerminalLinkOptions {
  /** Whether a click without a modifier key opens links. */
  plainClick: boolean
  /** Says how to open a link. */
  hint: string
  /** Null where files can't be opened. */
  openFile: ((file: ResolvedFile, click?: MouseEvent) => void) | null
  /**
   * Asked only while `openFile` is set, since a path that can't be opened needn't be checked.
   */
  probe: ProbePaths
  issues: IssueLinkMap
  /** Called when the person has opened a link. */
  onFollow: (event: MouseEvent) => void
}

/**
 * How long after the start of a touch a click still counts as part of it. For a touch at 5000 ms,
 * a click at 5999 ms is a tap and one at 6000 ms isn't.
 */
const tapMs = 1000

const hasModifier = ({ ctrlKey, metaKey }: MouseEvent): boolean => ctrlKey || metaKey

/** Makes links in a terminal's output work. The options are read for each event, so they may change. */
export function installTerminalLinks(widget: TerminalWidget, read: () => TerminalLinkOptions): { dispose(): void } {
  const { terminal } = widget
  // With -Infinity no click counts as a tap before the first touch. A 0 would refuse mouse clicks
  // during the first second of the page.
  let touchedAt = -Infinity
  /** Whether a click comes from a tap. Browsers send both, and `tap` has opened the link already. */
  const isTap = () => performance.now() - touchedAt < tapMs
  // A click within `tapMs` of a touch is refused here even with a modifier key, because `tap`
  // handles it.
  const follows = (event: MouseEvent) => !isTap() && (read().plainClick || hasModifier(event))
  const showTip = (event: MouseEvent, address?: string) =>
    showLinkHoverTip(event, { hint: read().hint, ...(address && { address }) })
  const openFile = (file: ResolvedFile, click?: MouseEvent) => read().openFile?.(file, click)
  const openResource = ({ url }: LinkResource) => void openAddress(url)

  const handler = createTerminalLinkHandler({
    showAddress: showTip,
    clearHover: hideLinkHoverTip,
    probe: (paths) => (read().openFile ? read().probe(paths) : Promise.resolve([])),
    openFile: (event, file) => openFile(file, event),
    showFile: (event, { path }) => showTip(event, path),
    gate: (event) => (follows(event) ? event : null),
    onFollow: (event) => read().onFollow(event),
  })
  async function openAddress(address: string) {
    const open = await handler.opener(address, openFile)
    open?.()
  }
  const { activate, hover, leave } = handler
  widget.linkHandler = { activate, hover, leave }

  const issueLinks = new IssueRefLinkProvider({
    readLine: (row) => readLogicalLine(terminal, row),
    links: () => read().issues,
    activate(resource, event) {
      read().onFollow(event)
      openResource(resource)
    },
    hover: (event, { title, url }) => showTip(event, title ?? url),
    leave: hideLinkHoverTip,
    gate: follows,
  })

  // Finds the addresses that touch a row, which is counted from 1 as in xterm.js. The search
  // covers the whole logical line, so that an address that wraps is found complete; the filter
  // then drops those that lie only on other rows of that line.
  function addressesOn(row: number) {
    const line = readLogicalLine(terminal, row - 1, { joinsFullRows: true })
    if (!line) return []
    // The end of a range is exclusive here: an address of 11 characters at index 4 becomes
    // `rangeOf(4, 15)`.
    return findTerminalLinks(line.text, (text) => handler.findOrvaneLinks(text))
      .map(({ text, index }) => ({ text, range: line.rangeOf(index, index + text.length) }))
      .filter(({ range }) => rangeTouchesRow(range, row))
  }

  // The order matters: where links overlap, xterm.js prefers the provider that was registered
  // first, and later ones wait for its answer. So each provider has to call back even when it
  // finds nothing or its search fails.
  const providers = [
    terminal.registerLinkProvider({
      provideLinks(row, callback) {
        const links = addressesOn(row).map(({ text, range }): ILink => ({ text, range, activate, hover, leave }))
        callback(links.length > 0 ? links : undefined)
      },
    }),
    terminal.registerLinkProvider({
      provideLinks(row, callback) {
        if (!read().openFile) return callback(undefined)
        findFileLinks(terminal, row, read().probe).then(
          (links) =>
            callback(
              links.map(({ range, file }) => ({
                range,
                text: file.path,
                activate(event) {
                  if (!follows(event)) return
                  read().onFollow(event)
                  openFile(file, event)
                },
                hover: (event) => showTip(event, file.path),
                leave: hideLinkHoverTip,
              })),
            ),
          () => callback(undefined),
        )
      },
    }),
    terminal.registerLinkProvider(issueLinks),
  ]

  /**
   * Opens the link under a finger. The widget knows only links under a hovering pointer, and a finger doesn't hover.
   */
  async function tap(event: MouseEvent) {
    const screen = terminal.element?.querySelector('.xterm-screen')?.getBoundingClientRect()
    if (!(event instanceof PointerEvent) || event.pointerType !== 'touch' || !screen || terminal.hasSelection()) return
    // Columns count from 1. A tap 200 px into a screen of 800 px and 80 columns gives 20, and so
    // column 21.
    const column = Math.floor(((event.clientX - screen.left) / screen.width) * terminal.cols) + 1
    const onScreen = Math.floor(((event.clientY - screen.top) / screen.height) * terminal.rows)
    // Adds the scroll position, because links are placed by their row in the whole buffer. With
    // `viewportY` 100, the third row on screen (`onScreen` 2) is row 103.
    const row = terminal.buffer.active.viewportY + onScreen + 1
    const links = {
      hyperlinks: hyperlinksOnRow(terminal, row),
      addresses: addressesOn(row),
      files: read().openFile ? await findFileLinks(terminal, row, read().probe).catch(() => []) : [],
      issues: issueLinks.resolvedLinks(row),
    }
    // These don't go through `follows`, which would refuse the click because the touch has just
    // set `touchedAt`.
    const openers = {
      address: (text: string) => handler.opener(text, openFile),
      file: openFile,
      resource: openResource,
    }
    const link = await linkAtPosition({ x: column, y: row }, links, openers)
    link?.open()
  }
  const listening = new AbortController()
  const { signal } = listening
  terminal.element?.addEventListener('click', (event) => void tap(event), { signal })
  terminal.element?.addEventListener('touchstart', () => (touchedAt = performance.now()), { passive: true, signal })

  return {
    dispose() {
      listening.abort()
      for (const provider of providers) provider.dispose()
      widget.linkHandler = null
      hideLinkHoverTip()
    },
  }
}
