import type { QueryClient } from '@tanstack/react-query'
import type { Translator } from '#contract/messages/translator.ts'
import type { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { NewTaskSeed } from '../composer/staged-resources.ts'

/** What a launch needs of its page. It goes on when the component that started it is gone. */
export interface LaunchDeps extends Pick<BackendClient, 'app' | 'git' | 'provider'> {
  queryClient: QueryClient
  toast: Pick<typeof toast, 'error' | 'warning'>
  translate: Translator
  /** Puts what the person wrote back where they write tasks. False where something newer stands. */
  keepSeed: (seed: NewTaskSeed) => Promise<boolean>
  /** Opens the launcher with its stored draft, or with this seed. Absent where no launcher can open. */
  reopenLaunch?: (seed?: NewTaskSeed) => void
  /** For tests, which don't wait. */
  sleep?: (milliseconds: number) => Promise<void>
}
