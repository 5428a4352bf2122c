import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { useWindowEntries } from '#ui/remote/switch/use-window-entries.ts'
import { noVoiceActivity } from '#ui/stand-ins.ts'

const CommandCenter = trackLazyResidency(() => import('#ui/shell/attention/command-center.tsx'), 'CommandCenter')

const TopBarCommandCenter = () => <CommandCenter voice={noVoiceActivity} windows={useWindowEntries()} />

export default { side: 'center', order: 10, Component: TopBarCommandCenter } satisfies TopBarSlot
