/*
 * Places the command center in the middle of the top bar. The small wrapper is there to call the
 * `useWindowEntries` hook and pass its result on as a prop.
 */
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { useWindowEntries } from '#ui/remote/switch/use-window-entries.ts'
import { voiceActivity } from '#ui/voice/voice-activity.ts'

const CommandCenter = trackLazyResidency(() => import('#ui/shell/attention/command-center.tsx'), 'CommandCenter')

const TopBarCommandCenter = () => <CommandCenter voice={voiceActivity} windows={useWindowEntries()} />

export default { side: 'center', order: 10, Component: TopBarCommandCenter } satisfies TopBarSlot
