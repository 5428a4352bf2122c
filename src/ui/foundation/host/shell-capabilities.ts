import type { PlainMessageKey } from '#contract/messages/english.ts'
import { getHostBridge } from '../host-bridge.ts'

/** What a window can do on the person's own desktop. */
export interface ShellCapabilities {
  editor: boolean
  fileManager: boolean
  terminal: boolean
  /** Show a file where it lies. */
  reveal: boolean
}

const ofThisComputer: ShellCapabilities = { editor: true, fileManager: true, terminal: true, reveal: true }
const ofAnother: ShellCapabilities = { editor: false, fileManager: false, terminal: false, reveal: false }

/** The files are on the back end's computer, which a browser and a window on another machine can't reach. */
export const useShellCapabilities = (): ShellCapabilities =>
  getHostBridge()?.bindingKind === 'local' ? ofThisComputer : ofAnother

/** Each desktop's own name for showing a file in its folder. */
export function revealLabelKey(platform: string = navigator.platform): PlainMessageKey {
  if (/^mac/i.test(platform)) return 'hostOpen.reveal.mac'
  return /^win/i.test(platform) ? 'hostOpen.reveal.windows' : 'hostOpen.reveal.linux'
}
