import { isMacPlatform } from './key-combo.ts'

/** The primary modifier, for a sentence such as "Ctrl-click to select several". */
export const modifierKeyLabel = isMacPlatform() ? 'Cmd' : 'Ctrl'
