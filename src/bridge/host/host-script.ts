import type { BridgeSide } from '../page-channels.ts'
import { exposeHost } from './expose-host.ts'

/** Bundled as the text of a classic script, which every document of a window runs before its own code. */
declare const bridge: BridgeSide

exposeHost(bridge)
