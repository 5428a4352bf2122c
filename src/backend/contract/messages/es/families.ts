export { changesOverlay } from './changes-overlay.ts'
export { common } from './common.ts'
export { hotkey } from './hotkey.ts'
