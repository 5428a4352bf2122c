import { isRecord, textOf } from '#common/json/read.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createTerminalChannel } from '../channel/terminal-channel.ts'
import type { TerminalSize, TerminalSurface } from './surface.ts'

export interface LegacyAttach {
  writeInput(text: string, typed: boolean): void
  resized(): void
  dispose(): void
}

/** Whether the back end supports views of terminals, with ordered output and input. */
export function supportsTerminalViewProtocol(client: BackendClient): boolean {
  const offers = <Part extends object>(part: Part, ...methods: (keyof Part)[]) =>
    methods.every((method) => typeof part[method] === 'function')
  return (
    offers(client, 'attachTerminalView', 'sendTerminalAction', 'onTerminalConnectionState') &&
    offers(client.events, 'onTerminalOutputV2') &&
    offers(client.terminal, 'renewView', 'closeView', 'claimGeometry', 'applyAction', 'reconcileAction')
  )
}

/**
 * Shows a terminal of an older back end: its stored output, then what comes. There is no proof that typed input
 * arrives.
 */
export function attachLegacyTerminalView({
  client,
  terminalId,
  surface,
  onPainted,
}: {
  client: BackendClient
  terminalId: string
  surface: TerminalSurface
  onPainted: () => void
}): LegacyAttach {
  const { terminal } = client
  const channel = createTerminalChannel(client, terminalId, {
    binding: undefined,
    onStatusChange() {},
    onInputDropped() {},
  })
  /** Output that came before the stored output was written; null from then on. */
  let early: string[] | null = []
  let size: TerminalSize | undefined
  let snapshot: string | undefined
  let isLive = false
  let isDisposed = false
  let wasLost = false

  const unsubscribe = client.onTerminalOutput(terminalId, (payload) => {
    const data = isRecord(payload) ? (textOf(payload.data) ?? '') : ''
    if (early) early.push(data)
    else surface.write(data, () => {})
  })

  function show(text: string) {
    const unseen = withoutOverlap(text, (early ?? []).join(''))
    early = null
    surface.replay(`\x1bc${text}${unseen}`, () => {
      if (isDisposed || isLive) return
      isLive = true
      onPainted()
    })
  }

  const showWhenFitted = () => {
    if (size && snapshot !== undefined && early) show(snapshot)
  }

  async function read() {
    snapshot = undefined
    early ??= []
    snapshot = await terminal.getBuffer(terminalId).catch(() => '')
    if (!isDisposed) showWhenFitted()
  }

  function resized() {
    const next = surface.measure()
    if (!next || (size?.cols === next.cols && size.rows === next.rows)) return
    size = next
    surface.showSize(next)
    channel.resize(next.cols, next.rows)
    showWhenFitted()
  }

  const stopWatching = client.onTerminalConnectionState((state) => {
    if (state !== 'connected') wasLost = true
    else if (wasLost) {
      wasLost = false
      attach()
    }
  })
  function attach() {
    logFailure('TerminalSessionView.viewAttached', terminal.viewAttached(terminalId))
    void read()
  }
  attach()
  resized()

  return {
    writeInput(text, typed) {
      // Before the first output is shown, nobody can see into what they type.
      if (isLive) channel.writeInput(text, typed)
    },
    resized,
    dispose() {
      isDisposed = true
      unsubscribe()
      stopWatching()
      channel.dispose()
      logFailure('TerminalSessionView.viewDetached', terminal.viewDetached(terminalId))
    },
  }
}

/**
 * Removes the beginning of `next` that `text` ends with: output that came while the stored text was read is in that
 * text already.
 */
export function withoutOverlap(text: string, next: string): string {
  if (next === '') return ''
  // Finds the longest beginning of `next` that `text` ends with, in one walk over both.
  const links = [0]
  const advance = (length: number, character: string | undefined): number => {
    let matched = length
    while (matched > 0 && next[matched] !== character) matched = links[matched - 1]!
    return next[matched] === character ? matched + 1 : matched
  }
  for (let index = 1; index < next.length; index++) links.push(advance(links[index - 1]!, next[index]))
  let matched = 0
  for (const character of text.slice(-next.length).split('')) matched = advance(matched, character)
  return next.slice(matched)
}
