import * as serialize from '@xterm/addon-serialize'
import * as headless from '@xterm/headless'

/** Node sees such a package as one default export, a bundler by its names. */
const named = <T extends object>(module: T) => ('default' in module ? module.default : module) as T

export const { Terminal } = named(headless)
export const { SerializeAddon } = named(serialize)
export type Emulator = headless.Terminal
export type ScreenBuffer = headless.IBuffer
export type ScreenCell = headless.IBufferCell
export type Marker = headless.IMarker
