import { createContext, use, type ComponentType, type ReactNode } from 'react'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'
import type { DirectoryPickerProps } from '#ui/components/directory-picker/picker-opener.ts'
import type { SettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { filesByName } from '#ui/foundation/slots/found-files.ts'
import { trackLazyResidency, type LazyModule } from '#ui/foundation/start/lazy-module.tsx'

interface Closes {
  onClose: () => void
}

/** A new session that a link asks for. The ids of repository and worktree are empty for a task's own folder. */
export interface LinkedSession {
  taskId: string
  repoId: string
  worktreeId: string
  worktreePath: string
  prompt: string
  start: boolean
}

/**
 * What the frame shows and another folder owns, with the properties that it gets. Each is the default export of a file
 * `NAME.flow.tsx`, loaded when it is first shown. Without the file, no command, button or prompt leads there.
 */
export interface FlowProps {
  'account-choice': { request: ConnectionPrompt; onAnswer: (answer: unknown) => void }
  'add-profile': Closes & { via: 'command'; state: unknown }
  /** Stays mounted once it was open. */
  assistant: object
  /** The segments of the dashboard, which draws them itself. */
  'agent-graph': { viewOptions?: ReactNode }
  automations: object
  insights: object
  'dashboard-tab-strip': { orientation: 'horizontal' | 'vertical'; onNavigate?: () => void }
  'directory-picker': DirectoryPickerProps
  feedback: Closes & { initialType: string | undefined }
  'go-to-palette': Closes & { mode: 'files' | 'tasks'; typed: string }
  'import-shared-task': Closes & { initialUrl: string | undefined }
  'linked-session': Closes & { session: LinkedSession }
  'open-file': Closes
  'open-folder': Closes
  'pending-reconnect': { pending: PendingReconnect; onLeave: () => void }
  /** What stands beside the page in a wide window. */
  'phone-drawer': { onNavigate: () => void }
  /** Over the page that the window shows, which stays as it is. */
  'settings-overlay': { openAt: SettingsPlace }
  'ssh-prompt': { request: ConnectionPrompt; onReply: (reply: unknown) => void; onExpired: () => void }
}

export type Flows = { readonly [Name in keyof FlowProps]?: LazyModule<FlowProps[Name]> }

export function collectFlows(files: Record<string, () => Promise<{ default: unknown }>>): Flows {
  const flows = [...filesByName(files)].map(([name, load]) => [
    name,
    trackLazyResidency(load as () => Promise<{ default: ComponentType }>, 'default', name),
  ])
  return Object.fromEntries(flows) as Flows
}

export const FlowsContext = createContext(collectFlows(import.meta.glob<{ default: unknown }>('../../**/*.flow.tsx')))

export const useFlows = (): Flows => use(FlowsContext)
