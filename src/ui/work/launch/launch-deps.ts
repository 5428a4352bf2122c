import type { QueryClient } from '@tanstack/react-query'
import type { Translator } from '#contract/messages/translator.ts'
import type { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { NewTaskSeed } from '../composer/staged-resources.ts'

/** What a launch needs of the page. The launch goes on when the component that started it is gone. */
export interface LaunchDeps extends Pick<BackendClient, 'app' | 'git' | 'provider'> {
  queryClient: QueryClient
  toast: Pick<typeof toast, 'error' | 'warning'>
  translate: Translator
  /** Puts the written prompt back into the launcher. Answers false when something newer is there. */
  keepSeed: (seed: NewTaskSeed) => Promise<boolean>
  /** Opens the launcher with its stored draft, or with this seed. Absent in windows without a launcher. */
  reopenLaunch?: (seed?: NewTaskSeed) => void
  /** Replaced by tests, which don't wait. */
  sleep?: (milliseconds: number) => Promise<void>
}
