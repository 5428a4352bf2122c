// This order matters: see there.
import { poolSize } from './unpooled-buffers.ts'
import { UnicodeGraphemesAddon } from '@xterm/addon-unicode-graphemes'

Buffer.poolSize = poolSize

export { UnicodeGraphemesAddon }
